/*
 * Takes results through their whole life with real files: rows are written, registered with the
 * store, arranged, searched, read back and removed. All tests share one temporary folder and one
 * store, and they depend on their order. The "people" result of the first test is searched by the
 * second and removed by the one about the latest arrangement, which then expects nothing left in
 * the folder. Tests before that one must therefore delete whatever else they create.
 */
import { existsSync, mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { processProgram } from "../../tools/sessionTest.ts";
import { leftIn, remove } from "../../tools/systems.ts";
import { createProcesses, type Processes } from "../processes/processes.ts";
import type { Cell, ValueKind } from "../sessions/engineSession.ts";
import type { Filter, Order } from "../sessions/requests.ts";
import { arrangeRows } from "./arrangement.ts";
import { createResultStore, type ResultStore } from "./resultStore.ts";
import { findRow } from "./rowSearch.ts";
import { createResultWriter, createTempSqliteReadPath } from "./tempSqliteCore.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-store-"));
let processes: Processes;
let store: ResultStore;
beforeAll(() => {
    processes = createProcesses(processProgram);
    store = createResultStore(processes, () => folder);
});
// Sources are closed and processes ended before the folder is removed, because Windows refuses to
// delete files that are still open.
afterAll(async () => {
    store.close();
    await processes.end();
    remove(folder);
});

/**
 * For writers that aren't expected to fail: an error is thrown instead of being ignored.
 */
const failed = (error: Error): never => {
    throw error;
};

/**
 * Writes the rows to the path that the store derives from the id, then reports them as complete.
 * `add` must come before `grow`, which throws for an unknown id. Without a first window, `grow`
 * keeps no rows in memory.
 */
function keep(id: string, kinds: ValueKind[], rows: Cell[][]): void {
    const columns = kinds.map((kind, at) => ({ name: `column ${at}`, type: "", kind }));
    store.add(id, "pgsql", columns);
    const writer = createResultWriter(join(folder, id), columns.length, { firstLook: 200, committed: () => {}, failed });
    rows.forEach((row) => writer.add(row));
    store.grow(id, writer.close(), "complete");
}

/**
 * Longer than the 500 characters that a window returns. Two names differ only after this prefix,
 * so sorting and searching must use the complete values.
 */
const long = "z".repeat(600);
/**
 * The two largest numbers would both become 2^64 as doubles, so only an exact comparison tells
 * them apart. The offsets matter too: 10:00+01 is 09:00 UTC and comes before 09:30+00.
 */
const people: Cell[][] = [
    ["10", "Zoë", "2024-03-01 10:00:00+01", null],
    ["9", "anna  ", "2024-03-01 09:30:00+00", Buffer.from("00ff", "hex")],
    ["18446744073709551615", "Ärne", null, Buffer.from("ff", "hex")],
    ["18446744073709551614", "Bert 100%", "0044-03-15 BC", Buffer.alloc(0)],
    [null, `${long}b`, "2024-03-01 09:15:00+00", null],
    ["-1", `${long}a`, "infinity", null],
];

test("rows are sorted and filtered by the meaning of their values", async () => {
    const kinds: ValueKind[] = ["number", "text", "instant", "binary"];
    keep("people", kinds, people);
    let arrangements = 0;
    // Each call gets its own file, since `arrangeRows` creates a table there, which fails if the
    // table already exists.
    const newArrangement = (): string => join(folder, `arranged${++arrangements}`);
    // Arranges the rows and reads the names back as rows, as a window and one by one, which must
    // all agree. The long prefix and trailing spaces are cut off, so the two long names appear as
    // "b" and "a".
    const names = (order: Order[], ...filters: Filter[]): string[] => {
        const arrangement = newArrangement();
        const rows = arrangeRows({ result: join(folder, "people"), arrangement, kinds, order, filters });
        const source = createTempSqliteReadPath(join(folder, "people"), arrangement);
        const found = [...source.rows(0, rows, [1])].map(([name]) => name as string);
        expect(source.window(0, 10, 1, 1).rows).toEqual(found.map((name) => [name.slice(0, 500)]));
        expect(found.map((_, row) => source.value(row, 1))).toEqual(found);
        // A search returns the row's position in this order.
        const first = found.findIndex((name) => name.startsWith(long));
        // Only the two long names contain "zz" in any case. The search must find whichever comes
        // first in this order, or nothing if the filters dropped both.
        const search = { result: join(folder, "people"), arrangement, kinds, text: "ZZ", from: 0, backwards: false };
        expect(findRow(search)).toEqual(first < 0 ? null : { row: first, columns: [1] });
        source.close();
        remove(arrangement);
        return found.map((name) => name.replace(long, "").trimEnd());
    };
    // The row without a number, "b", comes first in ascending order and last in descending order.
    expect(names([{ column: 0 }])).toEqual(["b", "a", "anna", "Zoë", "Bert 100%", "Ärne"]);
    expect(names([{ column: 0, descending: true }])).toEqual(["Ärne", "Bert 100%", "Zoë", "anna", "a", "b"]);
    // Accents and case don't move a letter: "Ärne" belongs between "anna" and "Bert".
    expect(names([{ column: 1 }])).toEqual(["anna", "Ärne", "Bert 100%", "Zoë", "a", "b"]);
    expect(names([{ column: 2 }])).toEqual(["Ärne", "Bert 100%", "Zoë", "b", "anna", "a"]);
    // Bytes are compared from the left, so ff is above 00ff, and the empty value is below both.
    // The three nulls tie and are ordered by name.
    expect(names([{ column: 3, descending: true }, { column: 1 }])).toEqual(["Ärne", "anna", "Bert 100%", "Zoë", "a", "b"]);
    // Without an order, the expected names keep the order of `people`. A shortened date stands for
    // its whole span: "2024-03" equals three of the instants, and only infinity is more than
    // "2024".
    const filters: [Filter, string[]][] = [
        [{ column: 0, is: "null" }, ["b"]],
        [{ column: 0, is: "null", not: true }, ["Zoë", "anna", "Ärne", "Bert 100%", "a"]],
        [{ column: 0, is: "more", value: "18446744073709551614" }, ["Ärne"]],
        [{ column: 0, is: "equal", value: "9.0" }, ["anna"]],
        [{ column: 1, is: "equal", value: "zoe" }, ["Zoë"]],
        [{ column: 1, is: "equal", value: "Anna" }, ["anna"]],
        [{ column: 1, is: "equal", value: "anna " }, []],
        [{ column: 1, is: "more", value: "ANNA" }, ["Zoë", "Ärne", "Bert 100%", "b", "a"]],
        [{ column: 1, is: "contained", value: "0%" }, ["Bert 100%"]],
        [{ column: 1, is: "contained", value: "ÄR" }, ["Ärne"]],
        [{ column: 1, is: "contained", value: "zb" }, ["b"]],
        [{ column: 1, is: "contained", value: "zo" }, ["Zoë"]],
        [{ column: 1, is: "contained", value: "ar" }, ["Ärne"]],
        [{ column: 2, is: "less", value: "2024-03-01 09:10:00Z" }, ["Zoë", "Bert 100%"]],
        // Without an offset, the time is the one that the user sees.
        [{ column: 2, is: "more", value: "2024-03-01 09:45" }, ["Zoë", "a"]],
        [{ column: 2, is: "equal", value: "2024-03-01 10:00:00" }, ["Zoë"]],
        [{ column: 2, is: "equal", value: "2024-03" }, ["Zoë", "anna", "b"]],
        [{ column: 2, is: "less", value: "1.3.2024" }, ["Bert 100%"]],
        [{ column: 2, is: "more", value: "2024" }, ["a"]],
        [{ column: 3, is: "contained", value: "FF" }, ["anna", "Ärne"]],
        [{ column: 3, is: "more", value: "0x00" }, ["anna", "Ärne"]],
        [{ column: 3, is: "equal", value: "00 ff" }, ["anna"]],
        [{ column: 3, is: "less", value: "ff" }, ["anna", "Bert 100%"]],
        [{ is: "contained", value: "ff" }, ["anna", "Ärne"]],
        [{ is: "contained", value: "'; drop table r0; --" }, []],
    ];
    for (const [filter, expected] of filters) {
        expect(names([], filter), JSON.stringify(filter)).toEqual(expected);
    }
    // All filters must hold: four rows have a number above 0, but only two of their names contain
    // an "n". Those are then sorted by number.
    expect(names([{ column: 0 }], { column: 0, is: "more", value: "0" }, { column: 1, is: "contained", value: "n" })).toEqual([
        "anna",
        "Ärne",
    ]);
    // SQLite can contain times in both formats.
    const times = ["2024-01-01 09:00", "2024-01-01T10:00", "2024-01-01 11:00"];
    // The rows are stored latest first, so an unsorted result can't pass. As plain texts, "T"
    // would sort after the space and put 10:00 behind 11:00.
    keep(
        "times",
        ["timestamp"],
        times.toReversed().map((time) => [time]),
    );
    const arrangement = newArrangement();
    arrangeRows({ result: join(folder, "times"), arrangement, kinds: ["timestamp"], order: [{ column: 0 }], filters: [] });
    const ordered = createTempSqliteReadPath(join(folder, "times"), arrangement);
    expect([...ordered.rows(0, 3, [0])].flat()).toEqual(times);
    ordered.close();
    remove(arrangement);
    await store.remove(["times"]);
});

test("a text is found in any column, searching forwards or backwards from a row", () => {
    const kinds: ValueKind[] = ["number", "text", "instant", "binary"];
    // Without an arrangement, rows are counted in the order in which they were written. The first
    // test must have stored "people" already.
    const find = (text: string, from: number, backwards = false) =>
        findRow({ result: join(folder, "people"), kinds, text, from, backwards });
    // The starting row itself is searched too, and all its matching columns are returned: "10" is
    // in the number and in the time.
    expect(find("10", 0)).toEqual({ row: 0, columns: [0, 2] });
    expect(find("10", 1)).toEqual({ row: 3, columns: [1] });
    // The search ends at the last row and doesn't start over from the top.
    expect(find("10", 4)).toBeNull();
    expect(find("10", 2, true)).toEqual({ row: 0, columns: [0, 2] });
    expect(find("zzzA", 0)).toEqual({ row: 5, columns: [1] });
});

test("many long values are sorted and searched quickly", { timeout: 10_000 }, async () => {
    const kinds: ValueKind[] = ["text"];
    // All texts share their first 600 characters, so comparing two of them has to go to the end.
    // The test's time limit is what checks the speed.
    keep(
        "long",
        kinds,
        Array.from({ length: 20_000 }, (_, row) => [`${long}${row}`]),
    );
    const result = join(folder, "long");
    const arrangement = join(folder, "arrangedLong");
    expect(arrangeRows({ result, arrangement, kinds, order: [{ column: 0 }], filters: [] })).toBe(20_000);
    // The match is in the last row, the worst case for a forward search.
    expect(findRow({ result, kinds, text: "z19999", from: 0, backwards: false })).toEqual({ row: 19_999, columns: [0] });
    remove(arrangement);
    await store.remove(["long"]);
});

test("only the latest arrangement is kept, and it is removed with the result", async () => {
    const arrange = (order: Order[], filters: Filter[] = []): Promise<{ id: string; rows: number }> =>
        store.arrange("people", order, filters, new AbortController().signal);
    const first = await arrange([{ column: 0 }]);
    // Arranging an arrangement starts from the original result again, so the earlier order is gone
    // and the first arrangement is removed.
    const second = await store.arrange(first.id, [], [{ column: 0, is: "null" }], new AbortController().signal);
    expect(second.rows).toBe(1);
    expect(() => store.get(first.id)).toThrow("no longer available");
    // All rows would match if these were compared as texts or numbers.
    for (const [column, value] of [
        [0, "1,5"],
        [2, "03/01/2024"],
        [2, "10:30"],
    ] as const) {
        await expect(arrange([], [{ column, is: "less", value }])).rejects.toThrow("in the same format");
        await expect(arrange([], [{ column, is: "equal", not: true, value }])).rejects.toThrow("in the same format");
    }
    // With neither order nor filters, the store returns the original id and removes the former
    // arrangement.
    expect(await arrange([])).toEqual({ id: "people", rows: people.length });
    // Creates another arrangement, so that removing the result has to delete its file as well.
    await arrange([{ column: 1 }]);
    await store.remove(["people"]);
    expect(leftIn(folder)).toEqual([]);
});

test("an arrangement can be cancelled", async () => {
    // Multiplying modulo 1,000,003 scatters the numbers without repeating any: rows 1 and 127 get
    // 7919 and 5710. This gives the sort enough work to still be running when it is cancelled.
    keep(
        "many",
        ["text"],
        Array.from({ length: 300_000 }, (_, row) => [`é${(row * 7919) % 1_000_003}`]),
    );
    const cancelled = new AbortController();
    setTimeout(() => cancelled.abort(new Error("Enough")), 10);
    // `arrange` checks the signal again after its job, so an abort that comes just too late for
    // the job still ends in this error.
    await expect(store.arrange("many", [{ column: 0 }], [], cancelled.signal)).rejects.toThrow("Enough");
    await store.remove(["many"]);
    // The file of the cancelled arrangement must be gone too, not only the result.
    expect(leftIn(folder)).toEqual([]);
});

test("a result can have more columns than an SQLite table, or none", async () => {
    // Each cell contains its column's number. In the reversed row, column 4000 contains 4095 -
    // 4000 = 95.
    const row = Array.from({ length: 4096 }, (_, column) => String(column));
    keep("wide", Array(4096).fill("integer"), [row, row.toReversed()]);
    expect(store.get("wide").source.window(0, 2, 995, 1005).rows).toEqual([row.slice(995, 1006), row.toReversed().slice(995, 1006)]);
    // Columns are returned in the requested order, not in the order of the result.
    expect([...store.get("wide").source.rows(1, 2, [4095, 0])]).toEqual([["0", "4095"]]);
    // Both rows contain 2000, though in different columns, so the filter keeps both. As numbers,
    // 95 comes before 4000; as texts it would be the other way round.
    const { id } = await store.arrange("wide", [{ column: 4000 }], [{ is: "equal", value: "2000" }], new AbortController().signal);
    expect(store.get(id).source.window(0, 2, 4000, 4000).rows).toEqual([["95"], ["4000"]]);
    // Rows without columns still count. The last column is inclusive, so -1 requests none.
    keep("bare", [], [[], [], []]);
    expect(store.get("bare").source.window(0, 3, 0, -1).rows).toEqual([[], [], []]);
});

test("the file of a small result is closed at once, since a loop may return thousands of them", () => {
    const path = join(folder, "small");
    const writer = createResultWriter(path, 2, { firstLook: 200, committed: () => {}, failed });
    writer.add(["it's", Buffer.from([1, 2])]);
    writer.add([null, ""]);
    expect(writer.close()).toBe(2);
    // SQLite deletes this file when it closes the other one.
    expect(existsSync(`${path}-wal`)).toBe(false);
    const source = createTempSqliteReadPath(path);
    // Bytes are returned as hexadecimal digits, and null stays distinct from an empty text.
    expect(source.window(0, 2, 0, 1).rows).toEqual([
        ["it's", "0102"],
        [null, ""],
    ]);
    source.close();
});

test("if no more rows can be stored, the earlier ones can still be read", async () => {
    const path = join(folder, "full");
    // Replaces the throwing callback of the other tests, since a failure is expected here.
    const failed = vi.fn<(error: Error) => void>();
    const writer = createResultWriter(path, 1, { firstLook: 2, committed: () => {}, failed });
    writer.add(["one"]);
    writer.add(["two"]);
    // A lock makes the next row fail, as a full disk would.
    const other = new DatabaseSync(path);
    // This takes the write lock, which is only possible while the writer has no write transaction
    // open. The first two rows must be committed by now.
    other.exec("begin immediate");
    writer.add(["three"]);
    writer.add(["four"]);
    // Counts the stored rows, not the added ones. The failure is reported once, although two rows
    // were lost.
    expect(writer.close()).toBe(2);
    expect(failed).toHaveBeenCalledOnce();
    other.close();
    // `grow` is never called, so the store still counts 0 rows. The window finds the two rows in
    // the file regardless.
    store.add("full", "pgsql", [{ name: "a", type: "text", kind: "text" }]);
    expect(store.get("full").source.window(0, 10, 0, 0).rows).toEqual([["one"], ["two"]]);
});
