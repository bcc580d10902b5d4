import { changedRows } from "./changedRows.ts";
import type { GridModel } from "./gridModel.ts";

const cellsAtOnce = 50_000;

/** Parts of the rows in the order in which they are searched: from one row to the end, and round to that row again. */
function* partsFrom(row: number, rowCount: number, atOnce: number, backwards: boolean): Generator<{ first: number; count: number }> {
    const ways = backwards ? [[0, row + 1] as const, [row, rowCount] as const] : [[row, rowCount] as const, [0, row + 1] as const];
    for (const [from, end] of ways) {
        for (let done = 0; done < end - from; done += atOnce) {
            const count = Math.min(atOnce, end - from - done);
            yield { first: backwards ? end - done - count : from + done, count };
        }
    }
}

/** Goes to the next cell that holds the text looked for, in any column and in all rows; answers whether there is one. */
export async function findNext(model: GridModel, backwards: boolean): Promise<boolean> {
    const wanted = model.search.toLowerCase();
    const { columns, selection, rowCount } = model;
    const { active } = selection;
    if (wanted === "" || rowCount === 0) {
        return false;
    }
    const rows = changedRows(model);
    const places = [...columns.order.keys()];
    const holds = (value: string | null): boolean => value !== null && value.toLowerCase().includes(wanted);
    const found = await model.work("Searching", async (signal, say) => {
        let visits = 0;
        let searched = 0;
        const atOnce = Math.max(1, Math.floor(cellsAtOnce / columns.count));
        for (const { first, count } of partsFrom(active.row, rowCount, atOnce, backwards)) {
            const { rows: read, cut } = await rows.rows(first, count, 0, columns.count);
            signal.throwIfAborted();
            const isCut = new Set(cut.map(([row, column]) => row * columns.count + column));
            for (let at = 0; at < read.length; at++) {
                const inPart = backwards ? read.length - 1 - at : at;
                const row = first + inPart;
                visits += row === active.row ? 1 : 0;
                for (const place of backwards ? places.toReversed() : places) {
                    const isBehind = backwards ? place < active.column : place > active.column;
                    if (row === active.row && isBehind !== (visits === 1)) {
                        continue;
                    }
                    const column = columns.order[place]!;
                    const value = read[inPart]![column]!;
                    if (holds(value)) {
                        return { row, column: place };
                    }
                    if (isCut.has(inPart * columns.count + column)) {
                        const whole = await rows.value(row, column);
                        signal.throwIfAborted();
                        if (typeof whole === "string" && holds(whole)) {
                            return { row, column: place };
                        }
                    }
                }
            }
            searched += count;
            say(`Searching, ${searched.toLocaleString("en")} of ${rowCount.toLocaleString("en")} rows`);
        }
        return undefined;
    });
    if (found) {
        model.choose(found, "cell", "new");
    }
    return found !== undefined;
}
