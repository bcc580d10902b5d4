/*
 * Builds a small SQLite database on disk and checks that reading its structure brings back what
 * its CREATE statements say. The script is run by a plain database object, which is closed before
 * a session opens the same file for the readers. Each table is then also read by itself and
 * compared with the complete reading, and finally the objects are checked one after another.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { expect, test } from "vitest";
import { openSqliteSession } from "../query-engine-adapters/sqliteSession.ts";
import { askSession } from "./askSession.ts";
import { readSqliteSchema } from "./sqliteSchemaReader.ts";
import { readTable } from "./tableReader.ts";

const script = `
create table customers (id integer primary key autoincrement, name text collate nocase not null unique on conflict replace, "odd ]name" text default 'it''s, (so)' not null on conflict ignore);
create table orders (id int, customer integer constraint "to c" references Customers (ID) on delete cascade deferrable initially deferred, -- a comment, with a comma
    net real check (net >= 0), gross real generated always as (net * 1.2) stored, primary key (id desc), unique (Customer, net) on conflict replace, constraint big check (net < 1e9)) strict, without rowid;
create index by_net on orders (lower(net) desc, customer collate nocase) where net > 0 and net <> "no number";
create view totals as select id, gross from orders;
create view broken as select * from nowhere;
create trigger touch after insert on orders begin select 1; end;`;

test("the structure of a SQLite database", async () => {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
    const file = join(folder, "structures.db");
    // The index `by_net` compares with `"no number"`, which names no column. SQLite only accepts
    // that in a new index if double-quoted strings are enabled.
    const database = new DatabaseSync(file, { enableDoubleQuotedStringLiterals: true });
    // Only the first match is replaced, so `orders` is created without `strict` but keeps `without
    // rowid`.
    database.exec(script.replace("strict, without", "without"));
    database.close();
    const session = await openSqliteSession({ connection: { id: "s", engine: "sqlite", name: "s", file }, secrets: {} }, () => {});
    const { objects } = await readSqliteSchema(askSession(session));
    // Reading one table takes other queries than reading the whole file, so both ways must give
    // equal results.
    for (const table of objects.filter(({ kind }) => kind === "table")) {
        expect(await readTable("sqlite", askSession(session), table)).toEqual(table);
    }
    // The session has to let go of the file before the folder is deleted, because Windows refuses
    // to delete open files. Doing both before the checks below leaves no folder behind if one of
    // those fails.
    await session.close();
    rmSync(folder, { recursive: true });

    // Triggers follow the tables and views, whatever their names are.
    expect(objects.map(({ kind, name }) => `${kind} ${name}`)).toEqual([
        "view broken",
        "table customers",
        "table orders",
        "view totals",
        "trigger touch",
    ]);
    const [broken, customers, orders, totals, touch] = objects;
    // Asking for the columns of this view fails, since `nowhere` doesn't exist. The view must
    // still be listed, with no columns.
    expect(broken).toMatchObject({ columns: [], definition: "CREATE VIEW broken as select * from nowhere" });
    // The default is a single token, so its comma and parentheses don't split the definition. The
    // primary key comes first because it is added with the columns, before the real indexes.
    expect(customers).toMatchObject({
        columns: [
            { name: "id", value: { from: "identity", options: { autoincrement: "" } } },
            { name: "name", options: { collate: "nocase" } },
            {
                name: "odd ]name",
                nullable: false,
                value: { from: "default", expression: "'it''s, (so)'" },
                options: { "on conflict": "ignore" },
            },
        ],
        indexes: [
            { role: "primary key", parts: [{ column: "id" }] },
            { role: "unique key", named: false, parts: [{ column: "name", options: {} }], options: { "on conflict": "replace" } },
        ],
    });
    // `unique (Customer, net)` must find its conflict action although the column is declared as
    // `customer`. The double-quoted text in the index's condition comes back in single quotes.
    expect(orders).toMatchObject({
        options: { "without rowid": "" },
        columns: [
            { name: "id" },
            { name: "customer" },
            { name: "net" },
            { name: "gross", type: "REAL", value: { from: "expression", expression: "net * 1.2", stored: true } },
        ],
        indexes: [
            { role: "unique key", parts: [{ column: "customer" }, { column: "net" }], options: { "on conflict": "replace" } },
            { role: "primary key", parts: [{ column: "id", descending: true }] },
            {
                name: "by_net",
                options: { where: "net > 0 and net <> 'no number'" },
                parts: [
                    { column: "lower(net)", isExpression: true, descending: true },
                    { column: "customer", options: { collate: "nocase" } },
                ],
            },
        ],
        foreignKeys: [
            { columns: ["customer"], targetTable: "customers", onDelete: "cascade", options: { deferrable: "initially deferred" } },
        ],
        checks: [
            { named: false, expression: "net >= 0" },
            { name: "big", expression: "net < 1e9" },
        ],
    });
    expect(totals).toMatchObject({ columns: [{ name: "id" }, { name: "gross" }] });
    expect(touch).toMatchObject({ table: "orders" });
});
