import { decodeShape, shapeWkt } from "../../backend/exportTransforms/index.ts";
import { tableOf } from "./cellSelection.ts";
import { changedRows } from "./changedRows.ts";
import { copyCell } from "./copiedText.ts";
import { fill } from "./editing.ts";
import type { GridModel } from "./gridModel.ts";
import { hexadecimal } from "./hexadecimal.ts";
import { meantRanges } from "./meantRanges.ts";
import { selectedText } from "./selectedText.ts";
import { shapeValue } from "./shapeText.ts";
import { REPLACED, Stopped } from "./works.ts";

function checkEdition(model: GridModel, edition: number): void {
    if (edition !== model.edition) {
        // The rows have been replaced or reordered.
        throw new Error("Nothing was copied, because the rows had just been replaced. Select them again.");
    }
}

async function partsOf(model: GridModel, withNames: boolean, signal: AbortSignal, say: (what: string) => void): Promise<string[]> {
    const { columns, source } = model;
    const order = [...columns.order];
    // The copy uses the changes as they are now. Later edits don't affect it.
    const { rows: changes, added } = model.changes;
    const ranges = await meantRanges(model, signal);
    const { edition, shownRows } = model;
    const table = tableOf(ranges, model.rowCount, order.length);
    if (!table) {
        model.refuse("The selected cells don't form a table. Select the same columns in every row.");
        throw new Stopped();
    }
    const wanted = { rows: table.rows, columns: table.columns.map((place) => order[place]!) };
    const count = wanted.rows.reduce((sum, { from, to }) => sum + to - from, 0);
    if (count === 1 && wanted.columns.length === 1 && !withNames) {
        const value = await model.wholeValue(wanted.rows[0]!.from, wanted.columns[0]!);
        return [copyCell(value instanceof Uint8Array ? hexadecimal(value) : value)];
    }
    copyCell(null);
    const parts: string[] = [];
    let length = 0;
    const take = (part: string): void => {
        parts.push(part);
        length += part.length;
        say(`Copying ${count.toLocaleString("en")} rows, ${Math.ceil(length / 1e6)} million characters`);
    };
    const rows = changedRows(model, { rows: changes, added });
    await (rows.text
        ? rows.text(wanted, withNames, take, signal)
        : selectedText(rows, withNames ? source.columns.map(({ name }) => name) : undefined, wanted, source, take, signal));
    // After sorting, `shownRows` is another object, and the previous one keeps its rows.
    if (shownRows === model.shownRows) {
        checkEdition(model, edition);
    }
    if (parts.findLast(Boolean)?.endsWith("\n")) {
        // The last line contains only a NULL. Without a line end of its own, it wouldn't be pasted.
        parts.push("\n");
    }
    return parts;
}

/** The latest copy, until the clipboard contains it. `parts` is missing while cells are still being read. */
let latest: { parts?: string[] | undefined } | undefined;

/** The text that the user wants to paste, which the clipboard may not contain yet. Undefined while it is still being read. */
export const textToPaste = (clipboard: string): string | undefined => (latest ? latest.parts?.join("") : clipboard);

/** Returns whether the clipboard contains the text. */
async function copy(model: GridModel, parts: (signal: AbortSignal, say: (what: string) => void) => Promise<string[]>): Promise<boolean> {
    let given: AbortSignal | undefined;
    const { edition } = model;
    const own: typeof latest = {};
    latest = own;
    const copied = model.work(
        "Copying",
        async (signal, say) => {
            given = signal;
            checkEdition(model, edition);
            own.parts = await parts(signal, say);
            return own.parts;
        },
        "reads",
    );
    const text = copied.then((parts) => new Blob(parts, { type: "text/plain" }));
    try {
        // The browser only allows clipboard access in direct response to a key or click, so it is requested now and waits for the text.
        const given = copied.then((parts) => (parts ? text : Promise.reject(new Error("The clipboard has no text."))));
        await navigator.clipboard.write([new ClipboardItem({ "text/plain": given })]);
        return true;
    } catch (error) {
        // If there is no text, the user has cancelled or has already been told the reason.
        const isThere = (await copied) !== undefined;
        if (isThere || given?.reason === REPLACED) {
            model.problem = isThere
                ? `The text could not be copied: ${(error as Error).message}`
                : "Nothing was copied, because other rows were requested in the meantime.";
            model.changed(0, 0);
        }
        return false;
    } finally {
        latest = latest === own ? undefined : latest;
    }
}

/** Copies the selection, including rows that aren't loaded yet. A single cell is copied as its plain value. */
export const copySelection = (model: GridModel, withNames: boolean): Promise<boolean> =>
    copy(model, (signal, say) => partsOf(model, withNames, signal, say));

/** Copies the selection and then empties it. */
export const cutSelection = (model: GridModel): Promise<void> => fill(model, null, copySelection(model, false));

/** Copies the shape in the active cell as well-known text. */
export const copyShape = (model: GridModel): Promise<boolean> =>
    copy(model, async () => {
        const { row, column: place } = model.selection.active;
        const column = model.columns.order[place]!;
        const value = await model.wholeValue(row, column);
        const { engine, columns } = model.source;
        const { type, kind } = columns[column]!;
        return [
            value === null ? "" : shapeWkt(decodeShape(engine!, type, typeof value === "string" ? shapeValue({ kind }, value) : value)),
        ];
    });
