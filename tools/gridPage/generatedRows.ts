/*
 * Computes table content from row and column numbers instead of storing it, so millions of rows
 * cost no memory until they are sorted or filtered. Every answer waits for the given delay first.
 * Reading goes through one function that prefers a changed value to the generated one. Arranging
 * produces a list of row numbers, and the same reading code then translates positions through that
 * list.
 */
import type { Filter, Order } from "../../backend/sessions/requests.ts";
import type { ValueKind } from "../../backend/sessions/engineSession.ts";
import type { GridRows, GridSource } from "../../src/grid/gridSource.ts";

type Value = string | null;

const kinds: [name: string, kind: ValueKind, valueOf: (row: number) => Value][] = [
    ["id", "integer", (row) => String(row + 1)],
    ["name", "text", (row) => (row % 7 === 3 ? null : row % 7 === 4 ? "" : `Customer ${(row * 7919) % 100_003}`)],
    ["total", "number", (row) => `${(row * 104_729) % 1_000_000}.${String(row % 100).padStart(2, "0")}`],
    ["ordered_at", "timestamp", (row) => new Date(1_700_000_000_000 + row * 60_000).toISOString().slice(0, 19).replace("T", " ")],
    ["note", "text", (row) => (row % 11 === 5 ? "Two\nlines" : `Left at the side door ${"and further on ".repeat(row % 5)}`)],
    ["big", "number", (row) => `9007199254740993${String(row % 1000).padStart(3, "0")}`],
    ["document", "json", (row) => `{"id":${row},"price":12.10,"tags":["a","b"]}`],
    ["picture", "binary", (row) => `89504e47${row.toString(16).padStart(8, "0")}`],
    ["open", "boolean", (row) => String(row % 3 === 0)],
    ["city", "text", (row) => ["Kiel", "Łódź", "東京", "القاهرة", "São Paulo"][row % 5]!],
];
/**
 * In characters. Generated values stay far below this, a note having at most 82, so only entries
 * in `changed` can be cut.
 */
const longest = 300;

const wait = (ms: number): Promise<void> => new Promise((resolve) => setTimeout(resolve, ms));

/**
 * Compares runs of digits as numbers, so "9" comes before "10".
 */
const compare = new Intl.Collator("en", { numeric: true }).compare;

function passes(value: Value, { is, not = false, value: wanted = "" }: Filter): boolean {
    const holds = {
        null: value === null,
        contained: value?.toLowerCase().includes(wanted.toLowerCase()) ?? false,
        equal: value !== null && compare(value, wanted) === 0,
        less: value !== null && compare(value, wanted) < 0,
        more: value !== null && compare(value, wanted) > 0,
    };
    // `not` reverses the result, also for null: a null value fails `equal` and therefore passes
    // `not equal`, unlike in SQL.
    return holds[is] !== not;
}

export interface Generated {
    columnCount: number;
    /** Of all answers, in milliseconds. */
    delay: number;
    rowCount: () => number;
    /** Values that differ from the generated ones, by row and column. */
    changed: Map<string, Value>;
    key?: number[];
}

/** Rows that are made when they are asked for, as late as a back end would answer. */
export function generatedRows({ columnCount, delay, rowCount, changed, key }: Generated): GridSource {
    const columns = Array.from({ length: columnCount }, (_, at) => {
        const [name, kind] = kinds[at % kinds.length]!;
        return { name: at < kinds.length ? name : `${name}_${at}`, type: kind, kind };
    });
    // Changes are looked up by the generated row's number, not by its position after sorting, so
    // they move along with their row.
    const valueOf = (row: number, column: number): Value => changed.get(`${row} ${column}`) ?? kinds[column % kinds.length]![2](row);
    const rowsOf = (numbers?: number[]): GridRows => ({
        async rows(first, count, firstColumn, endColumn) {
            await wait(delay);
            const cut: [number, number, number][] = [];
            const rows = Array.from({ length: count }, (_, down) =>
                Array.from({ length: endColumn - firstColumn }, (_, right) => {
                    // With `numbers` being `[4, 2]`, position 1 shows row 2. Without a list, the
                    // position is the row.
                    const value = valueOf(numbers?.[first + down] ?? first + down, firstColumn + right);
                    if (value !== null && value.length > longest) {
                        // The position counts from the corner of the requested block, and the
                        // length is that of the whole value.
                        cut.push([down, right, value.length]);
                    }
                    return value?.slice(0, longest) ?? null;
                }),
            );
            return { rows, cut };
        },
        async value(row, column) {
            await wait(delay);
            const value = valueOf(numbers?.[row] ?? row, column);
            // Two hexadecimal digits make one byte, so a generated picture of 16 digits becomes 8
            // bytes.
            return columns[column]!.kind === "binary" && value !== null
                ? Uint8Array.from({ length: value.length / 2 }, (_, at) => Number.parseInt(value.slice(at * 2, at * 2 + 2), 16))
                : value;
        },
    });
    return {
        columns,
        key,
        ...rowsOf(),
        async arrange(order: Order[], filters: Filter[], signal) {
            await wait(delay);
            // Checked after the delay, so a request that was cancelled meanwhile rejects before
            // the costly part.
            signal.throwIfAborted();
            const numbers = Array.from({ length: rowCount() }, (_, row) => row).filter((row) =>
                filters.every((filter) => passes(valueOf(row, filter.column!), filter)),
            );
            numbers.sort((one, other) => {
                for (const { column, descending } of order) {
                    const difference = compare(valueOf(one, column) ?? "", valueOf(other, column) ?? "");
                    if (difference !== 0) {
                        return descending ? -difference : difference;
                    }
                }
                // Rows that are equal in all sorted columns keep their original order, even when
                // sorting is descending.
                return one - other;
            });
            return { rowCount: numbers.length, rows: rowsOf(numbers) };
        },
    };
}
