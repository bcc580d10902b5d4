import { decodeShape, shapeWkt } from "../../backend/exportTransforms/index.ts";
import { tableOf } from "./cellSelection.ts";
import { changedRows } from "./changedRows.ts";
import type { GridModel } from "./gridModel.ts";
import { hexadecimal } from "./hexadecimal.ts";
import { selectedText } from "./selectedText.ts";
import { shapeValue } from "./shapeText.ts";

async function partsOf(model: GridModel, withNames: boolean, signal: AbortSignal, say: (what: string) => void): Promise<string[]> {
    const { columns, selection, source, rowCount } = model;
    const table = tableOf(selection.meant, rowCount, columns.count);
    if (!table) {
        throw new Error("The chosen cells don't form a table. Choose the same columns in every row.");
    }
    const wanted = { rows: table.rows, columns: table.columns.map((place) => columns.order[place]!) };
    const count = wanted.rows.reduce((sum, { from, to }) => sum + to - from, 0);
    if (count === 1 && wanted.columns.length === 1 && !withNames) {
        const value = await model.wholeValue(wanted.rows[0]!.from, wanted.columns[0]!);
        return [value instanceof Uint8Array ? hexadecimal(value) : (value ?? "")];
    }
    const parts: string[] = [];
    let length = 0;
    const take = (part: string): void => {
        parts.push(part);
        length += part.length;
        say(`Copying ${count.toLocaleString("en")} rows, ${Math.ceil(length / 1e6)} million characters`);
    };
    const rows = changedRows(model);
    await (rows.text
        ? rows.text(wanted, withNames, take, signal)
        : selectedText(rows, withNames ? source.columns.map(({ name }) => name) : undefined, wanted, take, signal));
    return parts;
}

async function copy(model: GridModel, parts: (signal: AbortSignal, say: (what: string) => void) => Promise<string[]>): Promise<void> {
    const copied = model.work("Copying", parts);
    const text = copied.then((parts) => new Blob(parts, { type: "text/plain" }));
    try {
        // The clipboard must be asked while the user's key or click still counts, and waits for the text.
        const given = copied.then((parts) => (parts ? text : Promise.reject(new Error("There is no text."))));
        await navigator.clipboard.write([new ClipboardItem({ "text/plain": given })]);
    } catch (error) {
        // Without a text the reason has been told.
        if (await copied) {
            model.problem = `The clipboard didn't take the text: ${(error as Error).message}`;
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
