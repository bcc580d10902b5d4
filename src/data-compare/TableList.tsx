/*
 * Lets the user tick the tables to compare, out of those found in both databases, and pick the one
 * whose columns are shown. The tables come from two calls of useRowSets; until both places are
 * chosen and read, or if one fails, a message stands in for the list. No choice is kept here:
 * ticks pass a new ChosenTables to change, and a click on a name passes its pair to choose.
 */
import type { ReactNode } from "react";
import { Ring } from "../pieces/Signs.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { ALL_TABLES, rowsName, type ChosenPair, type ChosenTables, type DataCompareState } from "./compareState.ts";
import { useRowSets } from "./RowsChooser.tsx";
import { commonTables, isTaken } from "./wholeTables.ts";

interface Props {
    state: DataCompareState;
    /** The pair whose columns are shown. */
    chosen: ChosenPair | undefined;
    choose: (pair: ChosenPair) => void;
    change: (tables: ChosenTables) => void;
}

/** The tables that both databases have. The ticked ones are compared. */
export function TableList({ state: { target, source, tables = ALL_TABLES }, chosen, choose, change }: Props): ReactNode {
    // Both hooks run before the first return, because React needs the same hooks in the same order
    // at each render. They accept a place that isn't chosen yet.
    const own = useRowSets(target);
    const theirs = useRowSets(source);
    if (!target || !source) {
        return <p className="muted">The tables of both databases appear here once both are chosen.</p>;
    }
    // If both sides have failed, only the failure of the target is shown.
    const failure = own.failure ?? theirs.failure;
    if (failure !== undefined) {
        return <p className="failed">{failure}</p>;
    }
    if (own.isReading || theirs.isReading) {
        return (
            <p className="muted" role="status">
                <Ring /> Reading the tables
            </p>
        );
    }
    const common = commonTables(own.tables, theirs.tables);
    const count = common.filter((pair) => isTaken(tables, pair)).length;
    // Each common table is in both lists and so is subtracted twice. With 5 and 4 tables, of which
    // 3 are common, 5 + 4 - 6 leaves 3 that only one side has.
    const left = own.tables.length + theirs.tables.length - 2 * common.length;
    // The names in except are those that differ from all: unticked ones if all is true, ticked
    // ones if it is false. Adding or removing a name therefore flips a table in both cases. The
    // checkbox above the list starts over with no exceptions.
    const toggle = (name: string): void =>
        change({
            ...tables,
            except: tables.except.includes(name) ? tables.except.filter((other) => other !== name) : [...tables.except, name],
        });
    return (
        <>
            <label className="check">
                <input
                    type="checkbox"
                    checked={count === common.length && common.length > 0}
                    ref={(box) => {
                        // Partly ticked, for example 2 of 3 tables. This can only be set on the
                        // element, not as an attribute.
                        if (box) {
                            box.indeterminate = count > 0 && count < common.length;
                        }
                    }}
                    onChange={({ target: { checked } }) => change({ all: checked, except: [] })}
                />
                {common.length === 0
                    ? "The two databases have no tables with the same name."
                    : `All ${counted(common.length, "table")} that both have`}
            </label>
            <ul className="table-list">
                {common.map((pair) => {
                    const name = rowsName(pair.target);
                    return (
                        <li key={name} data-chosen={chosen !== undefined && name === rowsName(chosen.target)}>
                            <input
                                type="checkbox"
                                aria-label={`Compare ${name}`}
                                checked={isTaken(tables, pair)}
                                onChange={() => toggle(name)}
                            />
                            <button type="button" onClick={() => choose(pair)}>
                                {name}
                            </button>
                        </li>
                    );
                })}
            </ul>
            {left > 0 && <p className="muted">{counted(left, "table")} that only one of them has can't be compared.</p>}
        </>
    );
}
