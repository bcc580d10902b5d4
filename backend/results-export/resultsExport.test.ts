/*
 * Runs exports against a real SQLite session and checks the files they leave behind. One result of
 * 200,000 rows is created up front and shared, so the order of the tests matters. The first one
 * expects a folder without other exports, and the last one gives up the shared result by running
 * another statement in its tab.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, beforeAll, expect, test } from "vitest";
import { openWatchedSessions, type WatchedSessions } from "../../tools/sessionTest.ts";
import { leftIn } from "../../tools/systems.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-export-"));
/**
 * Exports get a folder of their own, so that a listing shows any unfinished file left next to
 * them.
 */
const files = join(folder, "files");
let watched: WatchedSessions;
let result: string;
beforeAll(async () => {
    mkdirSync(files);
    new DatabaseSync(join(folder, "a.db")).close();
    watched = openWatchedSessions(folder, { a: { file: join(folder, "a.db") } });
    await watched.handlers.connect("tab", "a");
    // A second tab, so that the statement with the blobs doesn't replace the shared result.
    await watched.handlers.connect("bytes", "a");
    // Progress is reported only when more than 100 ms have passed since the last report, so the
    // export must take longer than that. Three columns make steps of 1666 rows, about 121 in all.
    const count = "with recursive n(i) as (select 1 union all select i + 1 from n where i < 200000)";
    const { entries } = await watched.run("tab", `${count} select i, 'text ' || i as t, i % 7 as rest from n`);
    result = (entries[0] as { id: string }).id;
});
afterAll(async () => {
    await watched.end();
    rmSync(folder, { recursive: true });
});

test("an existing file is only replaced on request, and only by a complete one", async () => {
    const file = join(files, "a.csv");
    writeFileSync(file, "precious");
    const { exports } = watched;
    const cancelled = new AbortController();
    const write = (replace: boolean, signal = new AbortController().signal, send: (part: unknown) => Promise<void> = async () => {}) =>
        exports.write.lasting({ signal, send }, result, file, { form: "csv", withNames: true }, replace);
    await expect(write(false)).rejects.toMatchObject({ kind: "exists" });
    const progress: unknown[] = [];
    // Cancels at the first progress report, when some rows are written but the file isn't
    // complete.
    const stop = async (part: unknown): Promise<void> => {
        progress.push(part);
        cancelled.abort(new Error("Enough"));
    };
    await expect(write(true, cancelled.signal, stop)).rejects.toThrow("Enough");
    expect(progress[0]).toMatchObject({ of: 200_000 });
    expect(readdirSync(files)).toEqual(["a.csv"]);
    expect(readFileSync(file, "utf8")).toBe("precious");
    expect(await write(true)).toEqual({ file, rows: 200_000, notes: [] });
    expect(readFileSync(file, "utf8").split("\r\n").slice(0, 2)).toEqual(["i,t,rest", "1,text 1,1"]);
    await expect(watched.write(result, join(files, "nowhere/a.csv"), { form: "json" })).rejects.toThrow(
        `${join(files, "nowhere")} doesn't exist.`,
    );
});

test("rows and columns are written as filtered and ordered", async () => {
    const call = { signal: new AbortController().signal, send: async () => {} };
    const filter = { column: 2, is: "equal", value: "3" } as const;
    const { id, rows } = await watched.handlers.arrange.lasting(call, result, [{ column: 0, descending: true }], [filter]);
    const { file } = await watched.exports.write.lasting(call, id, join(files, "b.json"), { form: "json" }, false, [2, 0]);
    const written = JSON.parse(readFileSync(file, "utf8")) as { i: number }[];
    expect(written).toHaveLength(rows);
    // Column 2 was requested before column 0. Entries are compared because toEqual ignores the
    // order of an object's keys. 200,000 and 199,993 are the highest numbers that leave 3 when
    // divided by 7.
    expect(written.slice(0, 2).map(Object.entries)).toEqual([200_000, 199_993].map((i) => Object.entries({ rest: 3, i })));
});

test("a workbook tells how many values were cut off, also if their bytes would fit", async () => {
    // As hexadecimal text, the blobs have 40,000 and 20,000 characters. Excel's limit is 32,767,
    // so only the first is cut, although its 20,000 bytes are fewer than that.
    const { entries } = await watched.run("bytes", "select zeroblob(20000), zeroblob(10000)");
    const { notes } = await watched.write((entries[0] as { id: string }).id, join(files, "d.xlsx"), { form: "xlsx" });
    expect(notes).toEqual([expect.stringContaining("a longer value was cut off")]);
});

test("an export finishes completely, even if the next run removes its result", async () => {
    let next: ReturnType<WatchedSessions["run"]> | undefined;
    const call = {
        signal: new AbortController().signal,
        // Starts one run at the first report and doesn't wait for it, so the export goes on while
        // its result is being removed. Without any report, `next` stays undefined and the check of
        // its entries fails.
        send: async () => {
            next ??= watched.run("tab", "select 1");
        },
    };
    const { file } = await watched.exports.write.lasting(call, result, join(files, "c.csv"), { form: "csv", withNames: true }, false);
    expect((await next)?.entries).toHaveLength(1);
    // The last row proves that the export reached the end. The final line break is trimmed, or the
    // last piece would be empty.
    expect(readFileSync(file, "utf8").trimEnd().split("\r\n").at(-1)).toBe("200000,text 200000,3");
    // Nothing remains on the disk.
    await expect.poll(() => leftIn(join(folder, "results")).filter((name) => name.includes(result))).toEqual([]);
});
