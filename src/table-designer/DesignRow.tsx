import { memo, type ReactNode } from "react";
import type { Column } from "../../backend/metaInfo/schemaModel.ts";
import { Icon } from "../pieces/Icon.tsx";
import type { ChangeKind } from "./designDraft.ts";
import type { Cell, Entry, Surroundings } from "./sections.ts";

const signs = { new: "+", deleted: "−", changed: "~" } as const;

/** Longer texts may be cut off. The complete text is shown when the pointer rests on them. */
const hinted = 45;

interface RowProps {
    /** From 1. */
    number: number;
    entry: Entry;
    cells: readonly Cell[];
    around: Surroundings;
    change: ChangeKind | undefined;
    /** Whether the row is a column of the primary key. */
    isKey: boolean;
    /** The number of the active cell, if it is in this row. */
    active: number | undefined;
    field: ReactNode;
    id: string;
}

/**
 * Whether a row depends on nothing but itself. A table may have a thousand columns, and few are computed from others. In MySQL, a default may
 * also use other columns, unless it is a text or a number.
 */
function showsOnlyItself({ list, row }: Entry): boolean {
    if (list !== "columns") {
        return false;
    }
    const { value, options } = row.now as Column;
    const isPlain = value.from === "default" ? /^['\d-]/.test(value.expression) : value.from !== "expression";
    return isPlain && !("check" in options);
}

export const DesignRow = memo(
    function DesignRow({ number, entry, cells, around, change, isKey, active, field, id }: RowProps): ReactNode {
        const { row } = entry;
        return (
            <tr data-row={row.id} data-change={change}>
                <th scope="row" aria-label={change}>
                    {change ? signs[change] : number}
                </th>
                {cells.map((cell, at) => {
                    const now = cell.read(row.now, around);
                    const before = row.before && change === "changed" ? cell.read(row.before, around) : now;
                    const looks = {
                        changed: before !== now,
                        active: active === at,
                        noted: cell.title === "Default" && now.startsWith("counts up"),
                    };
                    return (
                        <td
                            key={cell.title}
                            id={active === at ? id : undefined}
                            data-cell={at}
                            className={Object.entries(looks)
                                .flatMap(([name, isSo]) => (isSo ? name : []))
                                .join(" ")}
                        >
                            <span data-hint={now.length > hinted ? now : undefined}>
                                {before !== now && before !== "" && <del>{before}</del>}
                                {now}
                            </span>
                            {at === 0 && isKey && <Icon name="key" label="Key" />}
                            {active === at && field}
                        </td>
                    );
                })}
            </tr>
        );
    },
    (one, other) =>
        one.entry.row === other.entry.row
        && one.number === other.number
        && one.active === other.active
        && one.field === other.field
        && one.change === other.change
        && one.isKey === other.isKey
        && one.cells.length === other.cells.length
        && (one.around === other.around || showsOnlyItself(one.entry)),
);
