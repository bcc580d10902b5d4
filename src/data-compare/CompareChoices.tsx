/*
 * Lets the user edit what is compared and what counts as equal. Each edit goes through `change`,
 * which stores the new state and renames the tab to suit. There are two modes: if `tables` is
 * undefined, the first entry of `pairs` is the one pair that is compared; if it is set, `pairs`
 * has only the tables whose column matches were changed. The pair chosen here is handed to the
 * match table, whose changes come back through `changePair`.
 */
import { useState, type ReactNode } from "react";
import type { CompareOptions, RowSet } from "../../backend/data-compare/compareTypes.ts";
import { setTabSubject } from "../stores/workspaceStore.ts";
import type { TabProps } from "../tabs/tabKind.ts";
import { ALL_TABLES, comparedName, NO_ROWS, rowsName, type ChosenPair, type DataCompareState } from "./compareState.ts";
import { lacksEmptyText } from "./compareStore.ts";
import { MatchTable } from "./MatchTable.tsx";
import { RowsChooser } from "./RowsChooser.tsx";
import { TableList } from "./TableList.tsx";
import { useFirstFocus } from "../workspace/useFirstFocus.ts";
import { withColumns } from "./wholeTables.ts";

/**
 * The checkboxes are made from these entries, in this order, and the type demands a label for each
 * option. `emptyIsNull` is a special case: while `lacksEmptyText` holds for the state, it's shown
 * as ticked and can't be changed, whatever the stored option says.
 */
const optionNames: Record<keyof CompareOptions, string> = {
    numbersByValue: "Numbers are equal if they mean the same: 1.0 and 1",
    timesToCommonDigits: "Times are compared to the precision that both columns have",
    ignoresCase: "Upper and lower case are the same",
    ignoresBlanks: "Spaces at the end of a text don't count",
    emptyIsNull: "An empty text is the same as NULL",
};

/** The choices: what to compare, and what counts as equal. */
export function CompareChoices({ id, state, setState }: TabProps<DataCompareState>): ReactNode {
    const { tables, pairs, options, target, source } = state;
    const own = useFirstFocus<HTMLDivElement>();
    // Used only for whole tables. It lives in this component and not in the tab's state, so the
    // selection is gone once the choices are closed, while changed matches stay in `pairs`.
    const [chosen, setChosen] = useState<ChosenPair>();
    // For whole tables, `chosen` says which table is meant, and `pairs` is passed along for the
    // matches stored so far. Until a table is chosen, there is no pair.
    const pair = tables ? chosen && withColumns([chosen], pairs)[0] : pairs[0];
    // The tab's name is made from `now`, since `state` still has the old values until the next
    // render.
    const change = (changes: Partial<DataCompareState>): void => {
        const now = { ...state, ...changes };
        setState(now);
        setTabSubject(id, comparedName(now));
    };
    // Needs a pair. Its callers, the row choosers and the match table, are rendered only if there
    // is one.
    const changePair = (changes: Partial<ChosenPair>): void => {
        const now = { ...pair!, ...changes };
        // For tables, only changed matches are stored.
        const others = tables ? pairs.filter((other) => other !== pair) : [];
        // With whole tables, a pair whose columns are undefined needs no entry, because it's
        // matched by names again. With two row sets, `others` is empty, so the list is always
        // exactly the one new pair, with or without columns.
        change({ pairs: tables && !now.columns ? others : [...others, now] });
    };
    // Returns the handler for one side. The column matches are reset with each choice, since they
    // name columns of the former rows.
    const rows = (side: "target" | "source") => (now: RowSet) => {
        // The other side is filled in only while it's still unchosen, which is either the shared
        // NO_ROWS object or a set with an empty name.
        const other = side === "target" ? "source" : "target";
        // The other side most likely has a table of the same name.
        const isFirst = pair![other] === NO_ROWS || ("name" in pair![other] && pair![other].name === "");
        // Copies the choice only if it's a name and both places are known. Choosing the table
        // Orders as target sets Orders as source too; choosing another source afterwards leaves
        // the target alone. A query is never copied. `columns` comes last, so that no earlier part
        // can bring it back.
        changePair({ [side]: now, ...(isFirst && "name" in now && target && source && { [other]: now }), columns: undefined });
    };
    // Switching the mode replaces `pairs`, so the row sets or changed matches of the former mode
    // are lost. The key of the match table consists of both row sets: another table or query gives
    // it a fresh start, while a changed match doesn't.
    return (
        <div className="compare-choices" data-region="content" ref={own}>
            <section>
                <h2>Rows</h2>
                <div className="segments" role="radiogroup" aria-label="What is compared">
                    {[false, true].map((whole) => (
                        <label key={String(whole)}>
                            <input
                                type="radio"
                                name={`whole-${id}`}
                                checked={(tables !== undefined) === whole}
                                data-focus={(tables !== undefined) === whole || undefined}
                                onChange={() =>
                                    change({
                                        tables: whole ? ALL_TABLES : undefined,
                                        pairs: whole ? [] : [{ target: NO_ROWS, source: NO_ROWS }],
                                    })
                                }
                            />
                            {whole ? "All tables" : "Two tables, views or queries"}
                        </label>
                    ))}
                </div>
                {tables ? (
                    <TableList state={state} chosen={chosen} choose={setChosen} change={(now) => change({ tables: now })} />
                ) : (
                    pair && (
                        <div className="form">
                            <div className="form-row">
                                <span className="form-label">Make</span>
                                <RowsChooser label="Rows that may be changed" place={target} rows={pair.target} choose={rows("target")} />
                            </div>
                            <div className="form-row">
                                <span className="form-label">like</span>
                                <RowsChooser label="Rows that stay as they are" place={source} rows={pair.source} choose={rows("source")} />
                            </div>
                        </div>
                    )
                )}
                <h2>What counts as equal</h2>
                {Object.entries(optionNames).map(([name, label]) => (
                    <label key={name} className="check">
                        <input
                            type="checkbox"
                            checked={options[name as keyof CompareOptions] || (name === "emptyIsNull" && lacksEmptyText(state))}
                            disabled={name === "emptyIsNull" && lacksEmptyText(state)}
                            onChange={({ target: { checked } }) => change({ options: { ...options, [name]: checked } })}
                        />
                        {label}
                    </label>
                ))}
            </section>
            <section>
                <h2>{tables && pair ? `Columns of ${rowsName(pair.target)}` : "Columns"}</h2>
                {tables && !pair && (
                    <p className="muted">They are matched by their names. Choose a table to see how, or to match them yourself.</p>
                )}
                {pair && (
                    <MatchTable
                        key={JSON.stringify([pair.target, pair.source])}
                        target={target}
                        source={source}
                        pair={pair}
                        change={(columns) => changePair({ columns })}
                    />
                )}
            </section>
        </div>
    );
}
