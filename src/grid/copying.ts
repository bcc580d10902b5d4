import { decodeShape, shapeWkt } from "../../backend/exportTransforms/index.ts";
import { tableOf } from "./cellSelection.ts";
import { changedRows } from "./changedRows.ts";
import { copyCell } from "./copiedText.ts";
import type { GridModel } from "./gridModel.ts";
import { hexadecimal } from "./hexadecimal.ts";
import { meantRanges } from "./meantRanges.ts";
import { selectedText } from "./selectedText.ts";
import { shapeValue } from "./shapeText.ts";
import { REPLACED } from "./works.ts";

async function partsOf(model: GridModel, withNames: boolean, signal: AbortSignal, say: (what: string) => void): Promise<string[]> {
    const { columns, source } = model;
    const order = [...columns.order];
    // Cells that are changed while they are copied are copied as they were.
    const { rows: changes, added } = model.changes;
    const ranges = await meantRanges(model, signal);
    const table = tableOf(ranges, model.rowCount, order.length);
    if (!table) {
        throw new Error("The chosen cells don't form a table. Choose the same columns in every row.");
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
    return parts;
}

async function copy(model: GridModel, parts: (signal: AbortSignal, say: (what: string) => void) => Promise<string[]>): Promise<void> {
    let given: AbortSignal | undefined;
    const { edition } = model;
    const copied = model.work("Copying", async (signal, say) => {
        given = signal;
        if (edition !== model.edition) {
            // The chosen rows are in other places now.
            throw new Error("Nothing was copied: the rows had just been changed for others. Choose them again.");
        }
        return parts(signal, say);
    });
    const text = copied.then((parts) => new Blob(parts, { type: "text/plain" }));
    try {
        // The clipboard must be asked while the user's key or click still counts, and waits for the text.
        const given = copied.then((parts) => (parts ? text : Promise.reject(new Error("The clipboard has no text."))));
        await navigator.clipboard.write([new ClipboardItem({ "text/plain": given })]);
    } catch (error) {
        // Without a text the reason has been told, or the user has stopped it.
        const isThere = (await copied) !== undefined;
        if (isThere || given?.reason === REPLACED) {
            model.problem = isThere
                ? `The text could not be copied: ${(error as Error).message}`
                : "Nothing was copied: other rows were asked for meanwhile.";
            model.changed(0, 0);
        }
    }
}

/** Copies what is chosen, with rows that aren't here. A single cell is copied as its value and nothing else. */
export const copySelection = (model: GridModel, withNames: boolean): Promise<void> =>
    copy(model, (signal, say) => partsOf(model, withNames, signal, say));

/** Copies the shape in the active cell as well-known text. */
export const copyShape = (model: GridModel): Promise<void> =>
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
