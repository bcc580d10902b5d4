import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { DatabaseSync } from "@photostructure/sqlite";
import { expect, test } from "vitest";
import { iterateRows } from "./sqliteDriver.ts";

test("rows can still be read after the garbage collector has run", async () => {
    setFlagsFromString("--expose-gc");
    const collect = runInNewContext("gc") as () => void;
    const database = new DatabaseSync(":memory:", { returnArrays: true });
    database.exec("create table t (a); insert into t values (1), (2), (3)");
    const begun = (): IterableIterator<[number]> => iterateRows(database.prepare("select a from t"));
    const rows = begun();
    const found = [rows.next().value];
    for (let round = 0; round < 3; round++) {
        collect();
        await new Promise(setImmediate);
        // Other statements reuse the freed memory.
        Array.from({ length: 500 }, (_, at) => database.prepare(`select ${at}`).get());
    }
    expect([...found, ...rows]).toEqual([[1], [2], [3]]);
    database.close();
});
