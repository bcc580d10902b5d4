/*
 * Lists the statements that took a server the most time, for one of two periods, and lets the
 * reader choose one or open it. The component holds no state besides a generated id: the period
 * and the chosen statement come in as props, and clicks and keys go out through the callbacks, so
 * the table only changes once the caller passes new values in. The choice is a statement's id
 * rather than a row index, and its position is looked up again at each key press.
 */
import { useId, type KeyboardEvent, type ReactNode } from "react";
import type { DearStatement, DearStatements, PerformanceNews } from "../../backend/performance-dashboard/requests.ts";
import { shownDuration } from "../pieces/shownTimes.ts";
import type { PerformanceState } from "./performanceTab.tsx";
import { dayOrClock } from "./values.ts";

/**
 * The infinite steps of Home and End become the first and last index when press clamps them. A key
 * without an entry gives undefined and keeps its normal effect in the browser.
 */
const steps: Partial<Record<string, number>> = { ArrowUp: -1, ArrowDown: 1, PageUp: -10, PageDown: 10, Home: -Infinity, End: Infinity };
const inOneLine = (text: string): string => text.replace(/\s+/g, " ").trim();
/**
 * Average time of one run; a count of 0 is treated as 1 to avoid dividing by zero. Times below 1
 * ms keep one significant digit and those below 10 ms two: 0.0345 becomes "0.03 ms" and 3.456
 * becomes "3.5 ms".
 */
const each = ({ ms, runs }: DearStatement): string => {
    const time = ms / Math.max(1, runs);
    return time < 10 ? `${time.toPrecision(time < 1 ? 1 : 2)} ms` : shownDuration(time);
};

interface Props {
    dearest: NonNullable<PerformanceNews["dearest"]>;
    period: PerformanceState["period"];
    setPeriod: (period: PerformanceState["period"]) => void;
    /**
     * An id that isn't in the list of the shown period is allowed: it just marks no row.
     */
    chosen: string | undefined;
    choose: (id: string) => void;
    open: (statement: DearStatement) => void;
}

export function StatementTable({ dearest, period, setPeriod, chosen, choose, open }: Props): ReactNode {
    // Radio buttons exclude one another by their shared name, so the name must differ from that of
    // any other group on the page.
    const group = useId();
    // Undefined means that this period has no reading yet, which the empty view tells apart from a
    // reading without statements.
    const shown: DearStatements | undefined = dearest[period];
    const statements = shown?.statements ?? [];
    const press = (event: KeyboardEvent): void => {
        const step = steps[event.key];
        // Gives -1 if nothing in this list is chosen. ArrowDown then leads to row 0 and PageDown
        // to row 9, if there are that many.
        const at = statements.findIndex(({ id }) => id === chosen);
        // With an empty list, next would be 0 and statements[0] undefined, so reading its id would
        // throw.
        if (event.ctrlKey || event.altKey || event.metaKey || statements.length === 0) {
            return;
        }
        if (step !== undefined) {
            // Otherwise the browser would also scroll by itself on these keys.
            event.preventDefault();
            // Stops at both ends instead of wrapping around: PageDown on row 20 of 25 gives 30,
            // which becomes 24.
            const next = Math.max(0, Math.min(statements.length - 1, at + step));
            choose(statements[next]!.id);
            // Rows are rendered in the order of statements, so the same index finds the row. With
            // "nearest", a row that is already visible doesn't move.
            event.currentTarget.querySelectorAll("tbody tr")[next]?.scrollIntoView({ block: "nearest" });
        } else if (event.key === "Enter" && at >= 0) {
            open(statements[at]!);
        }
    };
    const periods: [PerformanceState["period"], string][] = [
        ["everSince", dearest.everSince ? `Since ${dayOrClock(dearest.everSince.since)}` : "Since the start"],
        ["lately", "Last hour"],
    ];
    // A share is a fraction: 0.256 gives a bar of 25.6 % and the text "26 %", while values below
    // 0.01 read "< 1 %" instead of "0 %". Statements are cut to 300 characters before their white
    // space is collapsed, so very long ones aren't searched in full at each rendering.
    return (
        <section>
            <header className="list-head">
                <h2>Statements that took the most time</h2>
                <div className="segments" role="radiogroup" aria-label="Counted since">
                    {periods.map(([each, label]) => (
                        <label key={each}>
                            <input type="radio" name={group} checked={each === period} onChange={() => setPeriod(each)} />
                            {label}
                        </label>
                    ))}
                </div>
                {period === "lately" && shown && <small>read since {dayOrClock(shown.since)}</small>}
            </header>
            {statements.length === 0 ? (
                <p className="list-empty muted">{shown ? "No statements have run." : "This needs two readings, a minute apart."}</p>
            ) : (
                <table
                    className="performance-table"
                    role="grid"
                    aria-label="Statements that took the most time"
                    tabIndex={0}
                    onKeyDown={press}
                >
                    <thead>
                        <tr>
                            <th data-hint="Its share of the time of all statements">Time</th>
                            <th className="fills">Statement</th>
                            <th className="number">Runs</th>
                            <th className="number" data-hint="How long one run takes on average">
                                Each
                            </th>
                            <th className="number" data-hint="Rows returned or changed by one run on average">
                                Rows
                            </th>
                        </tr>
                    </thead>
                    <tbody>
                        {statements.map((statement) => (
                            <tr
                                key={statement.id}
                                aria-selected={statement.id === chosen}
                                onClick={() => choose(statement.id)}
                                onDoubleClick={() => open(statement)}
                            >
                                <td>
                                    <span className="share">
                                        <span className="track">
                                            <i style={{ width: `${statement.share * 100}%` }} />
                                        </span>
                                        {statement.share < 0.01 ? "< 1" : Math.round(statement.share * 100)} %
                                    </span>
                                </td>
                                <td className="fills">
                                    <code>{inOneLine(statement.text.slice(0, 300))}</code>
                                </td>
                                <td className="number">{statement.runs.toLocaleString("en")}</td>
                                <td className="number">{each(statement)}</td>
                                <td className="number">{Math.round(statement.rows / Math.max(1, statement.runs)).toLocaleString("en")}</td>
                            </tr>
                        ))}
                    </tbody>
                </table>
            )}
        </section>
    );
}
