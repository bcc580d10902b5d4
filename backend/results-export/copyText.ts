import type { KeptResult } from "../result-cache/resultStore.ts";
import type { Selection, TextForm } from "../sessions/requests.ts";
import { csvText, plainText, tabbedText } from "./delimitedText.ts";
import { insertStatements } from "./insertStatements.ts";
import { jsonText } from "./jsonText.ts";
import type { TextResult, TextWriter } from "./textWriter.ts";

/** In UTF-16 units. Browsers have trouble copying longer texts to the clipboard. */
const mostText = 200_000_000;
/** In UTF-16 units. A part of this size is read so quickly that other requests don't have to wait. */
const part = 100_000;
const rowsAtOnce = 200;

const writers = {
    tabs: tabbedText,
    csv: csvText,
    json: jsonText,
    sql: (result) => insertStatements(result, "table_name"),
} as const satisfies Record<TextForm, (result: TextResult) => TextWriter>;

/** Sends the selected cells as text, in parts. Returns the number of rows. */
export async function copyText(
    { source, engine, columns, rows: count }: KeptResult,
    { rows, columns: selected }: Selection,
    form: TextForm,
    withNames: boolean,
    send: (text: string) => Promise<void>,
    signal: AbortSignal,
): Promise<number> {
    const ranges = rows.map(({ from, to }) => ({ from, to: Math.min(to, count) }));
    const all = ranges.reduce((sum, { from, to }) => sum + to - from, 0);
    const chosen = selected.map((column) => columns[column]!);
    if (all === 1 && selected.length === 1 && form === "tabs" && !withNames) {
        // A single value is copied as plain text.
        await send(plainText(engine, chosen[0]!, source.value(ranges.find(({ from, to }) => to > from)!.from, selected[0]!)) ?? "");
        return 1;
    }
    const writer = writers[form]({ columns: chosen, engine, withNames });
    let text = writer.begin;
    let length = 0;
    let written = 0;
    const sendPart = async (): Promise<void> => {
        length += text.length;
        if (length > mostText) {
            throw new Error(
                `The selection has more than ${mostText / 1e6} million characters, which is too much to copy. Export it to a file.`,
            );
        }
        await send(text);
        text = "";
        signal.throwIfAborted();
    };
    for (const { from, to } of ranges) {
        for (let at = from; at < to; at += rowsAtOnce) {
            for (const row of source.rows(at, Math.min(to, at + rowsAtOnce), selected)) {
                text += writer.row(row, written);
                written++;
                if (text.length > part) {
                    await sendPart();
                }
            }
        }
    }
    text += writer.end(written);
    await sendPart();
    return written;
}
