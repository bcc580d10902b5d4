/*
 * Shows the details of the chosen operator, followed by what concerns the whole statement:
 * suggested indexes, warnings, facts and text. The facts come as pairs of a name and a value,
 * either composed here from the operator's numbers or taken as they are from the plan, and both
 * kinds are drawn by the same list. Parts without content are left out. The only action is to put
 * a suggested index into a new script.
 */
import type { ReactNode } from "react";
import { engines } from "../../language/engines.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { Icon } from "../pieces/Icon.tsx";
import { openTab, writeTabText } from "../stores/workspaceStore.ts";
import type { ScriptState } from "../tabs/script/scriptTab.tsx";
import { isMisjudged, shownCount, shownShare, shownTime } from "./findings.ts";
import { titleOf } from "./operatorKinds.ts";
import type { Detail, Operator, StatementPlan, WishedIndex } from "./plan.ts";

/**
 * Composes the facts in the order in which they are shown. Time or cost appears depending on what
 * the plan measures, and neither if it measures nothing. A single run isn't worth a line, so runs
 * are listed only if there were none or several.
 */
function factsOf({ own, share, expectedRows, rows, runs, index, name }: Operator, { measure, total }: StatementPlan): Detail[] {
    // Added to the time or cost in parentheses, or left out if the share is unknown.
    const part = share === undefined ? "" : ` (${shownShare(share)})`;
    // A fact that doesn't apply becomes `false` here and is filtered out below. `own` and `total`
    // are read without a check, so a plan with a `measure` must have both.
    const all: (Detail | false)[] = [
        measure === "time" && ["Time", `${shownTime(own!)} of ${shownTime(total!)}${part}`],
        measure === "cost" && [
            "Cost",
            `${own!.toLocaleString("en", { maximumFractionDigits: 2 })} of ${total!.toLocaleString("en", { maximumFractionDigits: 2 })}${part}`,
        ],
        expectedRows !== undefined && ["Rows, expected", shownCount(expectedRows)],
        rows !== undefined && ["Rows, real", shownCount(rows)],
        runs !== undefined && runs !== 1 && ["Runs", runs === 0 ? "never needed" : runs.toLocaleString("en")],
        index !== undefined && ["Index", index],
        ["Name on the server", name],
    ];
    return all.filter((fact) => fact !== false);
}

/**
 * The position serves as the key, since nothing here rules out two facts with the same name.
 */
function Facts({ facts }: { facts: Detail[] }): ReactNode {
    return (
        <dl className="facts">
            {facts.map(([name, value], at) => (
                <div key={at}>
                    <dt>{name}</dt>
                    <dd>{value}</dd>
                </div>
            ))}
        </dl>
    );
}

function Wish({ wish, connection }: { wish: WishedIndex; connection: string | undefined }): ReactNode {
    // Undefined if the connection isn't known. The script then gets the language "tsql".
    const on = connectionOf(connection);
    // Opens the statement in a script on the plan's connection, but doesn't run it. The tab has to
    // be opened first, because its id is needed to write the text.
    const put = (): void => {
        const state: ScriptState = { language: on ? engines[on.engine].language : "tsql", connection };
        const id = openTab("script", "Script", state);
        // The function ignores the text it could be given, so the statement becomes the whole
        // text.
        writeTabText(id, () => `${wish.sql}\n`);
    };
    return (
        <div>
            <h3>An index that the server suggests</h3>
            <p>
                According to the server, the index would make the statement {shownShare(wish.gain)} cheaper. The server ignores the indexes
                that {wish.table} already has.
            </p>
            <pre className="sql-box">{wish.sql}</pre>
            <button type="button" className="plain-button" onClick={put}>
                Open in a script
            </button>
        </div>
    );
}

interface Props {
    operator: Operator;
    plan: StatementPlan;
    /**
     * Passed on to the script that is opened for a suggested index.
     */
    connection: string | undefined;
}

/** Everything that is known about the selected operator, and about the statement. */
export function OperatorPanel({ operator, plan, connection }: Props): ReactNode {
    const { on, warnings, details } = operator;
    // The server's own warnings come first, then the one derived from comparing the expected and
    // real rows. The text is also the key, so the same warning mustn't occur twice in an operator.
    const marks = [
        ...warnings,
        ...(isMisjudged(operator)
            ? ["The server expected a different number of rows, and may have chosen this step because of that."]
            : []),
    ];
    // With -1, the section can get the focus from code but is skipped by Tab. The details inside
    // it are a stop of their own, so that they can be scrolled with the keys.
    return (
        <section className="operator-panel" aria-label="Selected step" data-region="panel" tabIndex={-1}>
            <div className="panel-head">
                <h2>{titleOf(operator)}</h2>
                <small>{on}</small>
            </div>
            <div className="details" tabIndex={0}>
                <div>
                    <h3>{plan.isReal ? "What it did" : "What it would do"}</h3>
                    <Facts facts={factsOf(operator, plan)} />
                    {marks.map((text) => (
                        <p key={text} className="operator-mark">
                            <Icon name="warning" label="Warning" />
                            <span>{text}</span>
                        </p>
                    ))}
                </div>
                {plan.wishes.map((wish) => (
                    <Wish key={wish.sql} wish={wish} connection={connection} />
                ))}
                {details.length > 0 && (
                    <div>
                        <h3>What the server says about it</h3>
                        <Facts facts={details} />
                    </div>
                )}
                {(plan.details.length > 0 || plan.warnings.length > 0) && (
                    <div>
                        <h3>The whole statement</h3>
                        {plan.warnings.map((text) => (
                            <p key={text} className="operator-mark">
                                <Icon name="warning" label="Warning" />
                                <span>{text}</span>
                            </p>
                        ))}
                        <Facts facts={plan.details} />
                    </div>
                )}
                {plan.text !== undefined && (
                    <div>
                        <h3>The statement's text</h3>
                        <pre className="sql-box">{plan.text}</pre>
                    </div>
                )}
            </div>
        </section>
    );
}
