import { useEffect, type ReactNode } from "react";
import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import { Ring } from "../pieces/Signs.tsx";
import { counted } from "../results/shownTimes.ts";
import { rowsName, type ChosenPair, type DataCompareState } from "./compareState.ts";
import { useRowSets } from "./RowsChooser.tsx";

const isSameTable = (one: ChosenPair, other: ChosenPair): boolean => rowsName(one.target) === rowsName(other.target);

/** Tables whose names both sides have. Where only one has a schema, or each another one, the name alone decides. */
export function commonTables(target: readonly ObjectName[], source: readonly ObjectName[]): ChosenPair[] {
    return target.flatMap(({ schema, name }) => {
        const namesakes = source.filter((other) => other.name.toLowerCase() === name.toLowerCase());
        const other = namesakes.find((table) => table.schema === schema) ?? (namesakes.length === 1 ? namesakes[0] : undefined);
        return other ? { target: { schema, name }, source: { schema: other.schema, name: other.name } } : [];
    });
}

interface Props {
    state: DataCompareState;
    /** The one whose columns are shown. */
    chosen: number;
    choose: (pair: number) => void;
    change: (pairs: ChosenPair[]) => void;
}

/** The tables that both databases have; those that are ticked are compared. */
export function TableList({ state, chosen, choose, change }: Props): ReactNode {
    const { target, source, pairs } = state;
    const own = useRowSets(target);
    const theirs = useRowSets(source);
    const common = commonTables(own.tables, theirs.tables);
    const isKnown = target !== undefined && source !== undefined && common.length > 0;
    useEffect(() => {
        if (isKnown && pairs.length === 0) {
            change(common);
        }
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- they are taken over once, when both sides are known
    }, [isKnown]);
    if (!target || !source) {
        return <p className="muted">The tables of both databases stand here once both are chosen.</p>;
    }
    if (own.isReading || theirs.isReading) {
        return (
            <p className="muted" role="status">
                <Ring /> Reading the tables
            </p>
        );
    }
    const left = own.tables.length + theirs.tables.length - 2 * common.length;
    const listed = common.map((pair) => pairs.find((other) => isSameTable(pair, other)) ?? pair);
    return (
        <>
            <label className="check">
                <input
                    type="checkbox"
                    checked={pairs.length === common.length && common.length > 0}
                    ref={(box) => {
                        if (box) {
                            box.indeterminate = pairs.length > 0 && pairs.length < common.length;
                        }
                    }}
                    onChange={({ target: { checked } }) => change(checked ? listed : [])}
                />
                {common.length === 0 ? "The two have no table of the same name." : `All ${counted(common.length, "table")} that both have`}
            </label>
            <ul className="table-list">
                {listed.map((pair) => {
                    const at = pairs.findIndex((other) => isSameTable(pair, other));
                    const name = rowsName(pair.target);
                    return (
                        <li key={name} data-chosen={at >= 0 && at === chosen}>
                            <input
                                type="checkbox"
                                aria-label={`Compare ${name}`}
                                checked={at >= 0}
                                onChange={({ target: { checked } }) =>
                                    change(listed.filter((other) => (other === pair ? checked : pairs.includes(other))))
                                }
                            />
                            <button type="button" disabled={at < 0} onClick={() => choose(at)}>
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
