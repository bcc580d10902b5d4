import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterEach, beforeEach, expect, test } from "vitest";
import { openWatchedSessions, type WatchedSessions } from "../../tools/sessionTest.ts";

let folder: string;
let watched: WatchedSessions;
beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "pelquin-sessions-"));
    const database = new DatabaseSync(join(folder, "shop.db"));
    database.exec("create table product(id integer primary key, name text); insert into product values(1, 'Cup'), (2, null)");
    database.close();
    watched = openWatchedSessions(folder, { shop: { engine: "sqlite", file: join(folder, "shop.db") } });
});
afterEach(async () => {
    await watched.end();
    expect(readdirSync(join(folder, "results"))).toEqual([]);
    rmSync(folder, { recursive: true });
});

test("a script leaves its results, counts and messages in their order, and its session stays", async () => {
    const { handlers, run, rows } = watched;
    await handlers.connect("tab", "shop");
    const { state, entries } = await run(
        "tab",
        "create temp table basket(product)",
        "insert into basket values(1), (2)",
        "select name, count(*) from basket join product on id = product group by 1",
        "selec",
    );
    expect(entries).toMatchObject([
        { statement: 0, kind: "done" },
        { statement: 1, kind: "changed", rows: 2 },
        { statement: 2, kind: "result", rows: 2, state: "complete" },
        { statement: 3, kind: "message", severity: "error", text: 'near "selec": syntax error', place: { from: 0, to: 5 } },
    ]);
    expect(rows(entries[2])).toEqual([
        [null, "1"],
        ["Cup", "1"],
    ]);
    expect(state).toMatchObject({ phase: "idle", transaction: "none", run: { statement: 3, failed: true } });
    expect((await run("tab", "select * from basket")).entries).toMatchObject([{ kind: "result", rows: 2 }]);
});

test("a run goes on behind a failure where it may, and messages stand between the results", async () => {
    const { handlers, run } = watched;
    await handlers.connect("tab", "shop");
    const { state, entries } = await run(
        "tab",
        { text: "selec", goesOn: true, times: 3 },
        { text: "", message: { severity: "info", text: "Now the products" } },
        "select * from product",
        { text: "", message: { severity: "error", text: "Not here" } },
        "select 2",
    );
    expect(entries.map((entry) => (entry.kind === "message" ? entry.text : entry.kind))).toEqual([
        'near "selec": syntax error',
        "Now the products",
        "result",
        "Not here",
    ]);
    expect(state.run).toMatchObject({ failed: true, statement: 3 });
});
