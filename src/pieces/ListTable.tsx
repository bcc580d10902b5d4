/*
 * Shows rows as a table whose selection belongs to the parent. The position of the selected row
 * comes in as chosen; clicks and keys only report a row through choose, and the highlight moves
 * once the parent passes a new position. The surrounding region, not the rows, takes the focus and
 * handles the keys. After each change of chosen, an effect scrolls the selected row into view.
 */
import { useEffect, useRef, type MouseEvent, type ReactNode } from "react";
import { focusTabInFront } from "../workspace/focus.ts";
import { rowByKey } from "./rowByKey.ts";
import "./listTable.css";

export interface ListColumn<Row> {
    /**
     * Also the key of the column's cells, so it has to be unique within a table.
     */
    title: string;
    /** "fills" takes the remaining width. So does "whole", which also shows long texts in full. */
    is?: "number" | "fills" | "whole";
    /** Hidden where there is little room. */
    isRare?: boolean;
    show: (row: Row) => ReactNode;
}

interface Props<Row> {
    label: string;
    columns: readonly ListColumn<Row>[];
    /**
     * Rows are keyed by position. After an insertion at the top, state held inside a cell stays at
     * its position and doesn't follow its row.
     */
    rows: readonly Row[];
    /** -1 for none. */
    chosen: number;
    /**
     * Gets the row itself, so the parent has to work out its position for chosen.
     */
    choose: (row: Row) => void;
    /** Called for a double click and Enter. */
    open?: (row: Row) => void;
    /** Called for a right click. */
    offer?: (event: MouseEvent, row: Row) => void;
    /** Called for the Delete key. */
    remove?: (row: Row) => void;
    /**
     * Reaches the style sheet as the custom property --level, 0 if missing.
     */
    level?: (row: Row) => number;
    /** Returns a row's unsaved change. */
    change?: (row: Row) => "new" | "changed" | undefined;
    /** Whether the table gets the focus when the tab is shown. */
    isFirst?: boolean;
}

/** A short list with one selected row. */
export function ListTable<Row>(props: Props<Row>): ReactNode {
    const { label, columns, rows, chosen, choose, open, offer, remove, level, change, isFirst } = props;
    const region = useRef<HTMLDivElement>(null);
    // Runs after the rows are updated, so the query finds the newly selected one, or nothing for
    // -1. New rows under an unchanged position don't scroll.
    useEffect(() => {
        region.current!.querySelector('[aria-selected="true"]')?.scrollIntoView({ block: "nearest" });
    }, [chosen]);
    useEffect(() => {
        // The rows may arrive long after the tab was opened.
        if (isFirst) {
            focusTabInFront();
        }
    }, [isFirst]);
    // The head and the cells of a column share these classes, for example "number rare", so that
    // both are styled and hidden together.
    const look = ({ is, isRare }: ListColumn<Row>): string => `${is ?? ""} ${isRare ? "rare" : ""}`;
    return (
        <div
            ref={region}
            className="list-table"
            tabIndex={0}
            role="region"
            aria-label={label}
            {...(isFirst && { "data-focus": true })}
            onKeyDown={(event) => {
                // A position means that the key moves the selection, and it must lie within rows.
                // For undefined, Enter and Delete are tried; with chosen at -1, rows[chosen] is
                // undefined and they do nothing.
                const next = rowByKey(event, chosen, rows.length);
                if (next !== undefined) {
                    choose(rows[next]!);
                } else if (event.key === "Enter" && rows[chosen]) {
                    event.preventDefault();
                    open?.(rows[chosen]);
                } else if (event.key === "Delete" && rows[chosen]) {
                    remove?.(rows[chosen]);
                }
            }}
        >
            <table role="grid" aria-label={label}>
                <thead>
                    <tr>
                        {columns.map((column) => (
                            <th key={column.title} className={look(column)}>
                                {column.title}
                            </th>
                        ))}
                    </tr>
                </thead>
                <tbody>
                    {rows.map((row, at) => (
                        <tr
                            key={at}
                            aria-selected={at === chosen}
                            data-change={change?.(row)}
                            style={{ "--level": level?.(row) ?? 0 } as object}
                            onClick={() => choose(row)}
                            onDoubleClick={() => open?.(row)}
                            onContextMenu={
                                offer
                                && ((event) => {
                                    // Replaces the browser's own menu. Without offer there is no
                                    // handler, so that menu still appears and the selection stays.
                                    event.preventDefault();
                                    // Selects the row first, so that the selection and the row
                                    // passed to offer are the same.
                                    choose(row);
                                    offer(event, row);
                                })
                            }
                        >
                            {columns.map((column) => (
                                <td key={column.title} className={look(column)}>
                                    {column.show(row)}
                                </td>
                            ))}
                        </tr>
                    ))}
                </tbody>
            </table>
        </div>
    );
}
