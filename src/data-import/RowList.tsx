/*
 * Shows rows that were left out or don't fit, each with its line, column, value and reason, and
 * copies the same four fields as tab-separated text. The preparation and the running import both
 * use the table and the copy button. Both take the rows they are given, so a shortened list is
 * also copied in its shortened form.
 */
import { memo, type ReactNode } from "react";
import type { FileForm, LeftOutRow } from "../../backend/data-import/importTypes.ts";
import { IconButton } from "../pieces/buttons.tsx";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { rowPlaces } from "./importPlan.ts";

/**
 * Tabs and line breaks inside a value would split it over several cells or rows when pasted, so
 * each run of white space becomes one space: "a\tb\n\nc" turns into "a b c". A missing value
 * becomes an empty cell, which keeps the later ones in their columns.
 */
const cell = (text: string | number = ""): string => String(text).replaceAll(/\s+/g, " ");

/** Copies the list to the clipboard in a form that spreadsheets accept. */
async function copyRows(rows: readonly LeftOutRow[], place: string): Promise<void> {
    // The order has to match the header below. The cells are cleaned before they are joined,
    // because afterwards the separating tabs couldn't be told from those in the values.
    const lines = rows.map(({ line, column, value, why }) => [line, column, value, why].map(cell).join("\t"));
    // Waits for the clipboard, so that the message about the copied rows appears only if writing
    // succeeded.
    await navigator.clipboard.writeText([`${place}\tColumn\tValue\tWhy`, ...lines].join("\n"));
    tell(`${counted(rows.length)} copied.`);
}

export const CopyRows = ({ rows, kind }: { rows: readonly LeftOutRow[]; kind: FileForm["kind"] }): ReactNode => (
    <IconButton icon="copy" label="Copy the list" onClick={() => void copyRows(rows, rowPlaces[kind])} />
);

/** Lists the rows that aren't in the table, with the reasons. During an import the list seldom changes, so it is memoized. */
export const RowList = memo(function RowList({ rows, kind }: { rows: readonly LeftOutRow[]; kind: FileForm["kind"] }): ReactNode {
    // memo compares the props by identity: new rows have to come in a new array, as an array that
    // is changed in place wouldn't be drawn again. The position serves as the key, which suits a
    // list that grows at its end.
    return (
        <div className="scroll selectable">
            <table className="import-table" aria-label="Rows that don't fit">
                <thead>
                    <tr>
                        <th className="number">{rowPlaces[kind]}</th>
                        <th>Column</th>
                        <th>Value</th>
                        <th className="fills">Why</th>
                    </tr>
                </thead>
                <tbody>
                    {rows.map(({ line, column, value, why }, at) => (
                        <tr key={at}>
                            <td className="number">{line.toLocaleString("en")}</td>
                            <td>{column}</td>
                            <td>{value}</td>
                            <td className="fills">{why}</td>
                        </tr>
                    ))}
                </tbody>
            </table>
        </div>
    );
});
