/*
 * Checks the driver workarounds against real databases, without mocks. One test reads rows through
 * an iterator while memory is being reclaimed, and the other sends a text with a zero character
 * through a whole session and back.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { DatabaseSync } from "@photostructure/sqlite";
import { expect, test } from "vitest";
import { recordRun } from "../../tools/recordRun.ts";
import { remove } from "../../tools/systems.ts";
import { iterateRows, uncut } from "./sqliteDriver.ts";
import { openSqliteSession } from "./sqliteSession.ts";

test("rows can still be read after the garbage collector has run", async () => {
    setFlagsFromString("--expose-gc");
    const collect = runInNewContext("gc") as () => void;
    const database = new DatabaseSync(":memory:", { returnArrays: true });
    database.exec("create table t (a); insert into t values (1), (2), (3)");
    // The statement is prepared inside a function so that no variable here refers to it. Otherwise
    // it would survive the collection and the test would prove nothing.
    const begun = (): IterableIterator<[number]> => iterateRows(database.prepare("select a from t"));
    const rows = begun();
    const found = [rows.next().value];
    for (let round = 0; round < 3; round++) {
        collect();
        // Finalizers may run only after the current task, so each round yields once.
        await new Promise(setImmediate);
        // Other statements reuse the freed memory.
        Array.from({ length: 500 }, (_, at) => database.prepare(`select ${at}`).get());
    }
    expect([...found, ...rows]).toEqual([[1], [2], [3]]);
    database.close();
});

test("texts with a zero character are written and read in full", async () => {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-driver-"));
    const file = join(folder, "a.db");
    const database = new DatabaseSync(file);
    database.exec("create table t (a text, b)");
    database.close();
    const session = await openSqliteSession({ connection: { id: "a", name: "A", engine: "sqlite", file }, secrets: {} }, () => {});
    expect(session.runForRows("insert into t (a, b)", [["a\0b", 1]])).toEqual([]);
    const [result] = (await recordRun(session, `select hex(a), ${uncut("a")}, b from t`)).told;
    // The hex digits 61 00 62 show that all three characters were stored, independently of how
    // `uncut` reads them.
    expect(result).toMatchObject({ rows: [["610062", "a\0b", "1"]], columns: [{ kind: "text" }, { kind: "text" }, { kind: "number" }] });
    // Closing comes first, since the session holds the file open.
    await session.close();
    remove(folder);
});
