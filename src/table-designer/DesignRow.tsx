import { memo, type ReactNode } from "react";
import { Icon } from "../pieces/Icon.tsx";
import { changeOf } from "./designDraft.ts";
import { isInKey } from "./editing.ts";
import type { Cell, Entry, Surroundings } from "./sections.ts";

const signs = { new: "+", deleted: "−", changed: "~" } as const;

interface RowProps {
    /** Counted from 1. */
    number: number;
    entry: Entry;
    cells: readonly Cell[];
    around: Surroundings;
    /** The number of the active cell, if it is in this row. */
    active: number | undefined;
    field: ReactNode;
    id: string;
}

export const DesignRow = memo(
    function DesignRow({ number, entry, cells, around, active, field, id }: RowProps): ReactNode {
        const { list, row } = entry;
        const change = changeOf(around.draft, list, row);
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
                            <span>
                                {before !== now && before !== "" && <del>{before}</del>}
                                {now}
                            </span>
                            {at === 0 && isInKey(around.draft, entry) && <Icon name="key" label="Key" />}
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
        && one.around === other.around,
);
