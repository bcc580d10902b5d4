/*
 * Runs a script of DDL on a real PostgreSQL server, reads the resulting database with
 * `readPgsqlSchema` and compares the objects with what the script created. The setup needs two
 * connections: one to the `postgres` database to create `structures`, and one to `structures` for
 * the rest of the run. The tests share that second session, its `ask` function and one `schema`
 * read after the script, so a test that changed the structure would disturb the others. Without a
 * server the suite is skipped.
 */
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { askCatalog, type AskRows } from "../catalogQuery.ts";
import { pgsqlQueries, pgsqlTableIndexesSql } from "../pgsqlQueries.ts";
import { openPgsqlSession } from "../query-engine-adapters/pgsqlSession.ts";
import { StatementError } from "../sessions/backendSession.ts";
import type { EngineSession } from "../sessions/engineSession.ts";
import { askSession } from "./askSession.ts";
import { readCurrentText } from "./currentText.ts";
import { readPgsqlSchema } from "./pgsqlSchemaReader.ts";
import type { DatabaseSchema } from "./schemaModel.ts";
import { readTable, readTables } from "./tableReader.ts";

/**
 * Awaited at the top level because `describe.runIf` needs the answer while the tests are being
 * collected, before any `beforeAll` could run.
 */
const server = await databaseServer("postgresql");

/**
 * The setup splits this text at line breaks and sends each line as one request, so a statement
 * must not span two lines, though one line may hold several statements. The first line has to stay
 * `create database` alone, since it runs on another connection. Later lines build on earlier ones.
 * The doubled backslash in the table comment reaches the server as `\n` inside an `E''` string and
 * becomes a real line break there.
 */
const script = `
create database structures
create schema app; comment on schema app is 'it''s here'
create collation app.nocase (provider = icu, locale = 'und-u-ks-level2', deterministic = false)
create type app.mood as enum ('sad', 'it''s ok')
create type app.place as (x double precision, "Y y" numeric(8,3))
create domain app.email as varchar(200) default 'a@b' not null constraint has_at check (value like '%@%')
create type app.span as range (subtype = numeric)
create sequence app.free start 100 increment -5 minvalue -1000 maxvalue 100 cache 7 cycle
create function app.tax(amount numeric, rate numeric default 0.2) returns numeric language sql immutable as 'select amount * rate'
create domain shade as text; create function app.tax(shade) returns integer language sql as 'select 1'
create procedure app.nothing(inout n integer) language plpgsql as $$ begin n := n + 1; end $$
create aggregate app.total(numeric) (sfunc = numeric_add, stype = numeric, initcond = '0')
create table app.customers (id integer generated always as identity (start with 10) primary key, "Größe" text collate app.nocase unique, mood app.mood default 'sad', mail app.email)
create table app.orders (id serial primary key, customer integer references app.customers on delete cascade deferrable initially deferred, net numeric(12,2) not null default 0, gross numeric generated always as (net * 1.2) stored, made timestamptz(3) default now(), code varchar(10), constraint positive check (net >= 0)) with (fillfactor = 70)
comment on table app.orders is E'two\\nlines'; comment on column app.orders.net is 'before tax'
create index on app.orders (lower(code) desc nulls last, made) where net > 0
create unique index by_code on app.orders (code text_pattern_ops) include (net)
create table app.parts (day date not null, amount int) partition by range (day)
create table app.parts_24 partition of app.parts for values from ('2024-01-01') to ('2025-01-01')
create view app.z_first as select id, app.tax(net) as tax from app.orders
create view app.a_second as select * from app.z_first
create materialized view app.sums as select code, count(*) as n from app.orders group by code
create function app.touch() returns trigger language plpgsql as $$ begin return new; end $$
create trigger touch before update of net on app.orders for each row execute function app.touch()
create policy mine on app.orders for select using (id > 0)
create extension hstore; create table app.of_hstore (id integer primary key); create trigger of_hstore before insert on app.of_hstore for each row execute function app.touch()
create policy of_hstore on app.of_hstore; create rule of_hstore as on delete to app.of_hstore do instead nothing; alter extension hstore add table app.of_hstore`;

/**
 * The assertion on `server` holds because the calls to this function are inside the suite that
 * runs only with a server.
 */
const open = (database: string) =>
    openPgsqlSession(
        {
            connection: {
                id: "p",
                engine: "pgsql",
                name: "p",
                host: "127.0.0.1",
                port: server!.port,
                user: "postgres",
                database,
                tls: "off",
            },
            secrets: {},
        },
        () => {},
    );

describe.runIf(server)("the structure of a PostgreSQL database", () => {
    // These three are assigned in `beforeAll`, so they can be used inside tests and hooks but not
    // in the body of `describe`.
    let session: EngineSession;
    let ask: AskRows;
    let schema: DatabaseSchema;
    // Gives the first match by kind and name and ignores schema and signature. The script has two
    // functions called `tax`, and the test below relies on the one with numeric parameters coming
    // first.
    const find = (kind: string, name: string) => schema.objects.find((object) => object.kind === kind && object.name === name);

    beforeAll(async () => {
        // Separates the `create database` line from the statements that must run inside the new
        // database.
        const [create = "", ...statements] = script.trim().split("\n");
        // `structures` doesn't exist yet, so the first connection goes to the `postgres` database.
        const first = await open("postgres");
        await askSession(first)({ text: create });
        await first.close();
        session = await open("structures");
        ask = askSession(session);
        // One after another, because later statements use the types, tables and functions of
        // earlier ones.
        for (const text of statements) {
            await ask({ text });
        }
        // Read once, after the last statement. The tests compare this snapshot and don't read the
        // whole schema again.
        schema = await readPgsqlSchema(ask);
    });
    afterAll(() => session.close());

    test("the current text of an object is the one that was read, as long as nobody changes it", async () => {
        const objects = schema.objects.filter(({ kind }) => ["function", "procedure"].includes(kind));
        // Keeps the loop below from passing without having compared anything. The script alone
        // creates four such objects: two functions `tax`, the procedure `nothing` and the trigger
        // function `touch`.
        expect(objects.length).toBeGreaterThan(2);
        for (const object of objects) {
            // An object without a `definition` yields false here, which equals no text, so the
            // test fails instead of passing over it.
            expect(await readCurrentText("pgsql", ask, object)).toBe("definition" in object && object.definition);
        }
    });

    test("tables with columns, keys and indexes", () => {
        // `toMatchObject` ignores properties that aren't listed, but arrays must have the same
        // length and order. So the table must have exactly these six columns and three indexes,
        // with `by_code` first and the primary key last. An option with an empty text, such as
        // `include`, is a switch that is present without a value.
        expect(find("table", "orders")).toMatchObject({
            schema: "app",
            comment: "two\nlines",
            options: { fillfactor: "70" },
            columns: [
                {
                    name: "id",
                    type: "integer",
                    nullable: false,
                    value: { from: "default", expression: "nextval('app.orders_id_seq'::regclass)" },
                },
                { name: "customer", nullable: true, value: { from: "nothing" } },
                { name: "net", type: "numeric(12,2)", comment: "before tax", value: { from: "default", expression: "0" } },
                { name: "gross", value: { from: "expression", stored: true } },
                { name: "made", type: "timestamp(3) with time zone" },
                { name: "code", type: "character varying(10)" },
            ],
            indexes: [
                {
                    name: "by_code",
                    role: "unique index",
                    parts: [
                        { column: "code", options: { opclass: "pg_catalog.text_pattern_ops" } },
                        { column: "net", options: { include: "" } },
                    ],
                },
                {
                    role: "index",
                    options: { where: "(net > (0)::numeric)" },
                    parts: [
                        { column: "lower((code)::text)", isExpression: true, descending: true, options: { nulls: "last" } },
                        { column: "made" },
                    ],
                },
                { role: "primary key", parts: [{ column: "id" }] },
            ],
            foreignKeys: [
                {
                    columns: ["customer"],
                    targetSchema: "app",
                    targetTable: "customers",
                    targetColumns: ["id"],
                    onDelete: "cascade",
                    onUpdate: "",
                    options: { deferrable: "initially deferred" },
                },
            ],
            checks: [{ name: "positive", named: true, expression: "(net >= (0)::numeric)" }],
        });
        // The identity keeps `start with` because 10 differs from the usual start of 1. The
        // columns are matched by position, so the entries without a name still belong to one
        // particular column.
        expect(find("table", "customers")).toMatchObject({
            columns: [
                { value: { from: "identity", always: true, options: { "start with": "10" } } },
                { name: "Größe", options: { collate: "app.nocase" } },
                { type: "app.mood" },
                { type: "app.email" },
            ],
        });
        // A need is the key of another object: kind, schema, name and signature as a JSON array.
        // Tables have an empty signature.
        expect(find("table", "parts_24")).toMatchObject({
            options: { "partition of": '"app"."parts"' },
            needs: ['["table","app","parts",""]'],
        });
    });

    test("all other objects, with their needs", () => {
        expect(schema).toMatchObject({ engine: "pgsql", options: { encoding: "UTF8" } });
        expect(find("schema", "app")).toMatchObject({ comment: "it's here" });
        expect(find("type", "mood")).toMatchObject({ body: { form: "enum", values: ["sad", "it's ok"] } });
        expect(find("type", "place")).toMatchObject({
            body: { form: "composite", columns: [{ name: "x" }, { name: "Y y", type: "numeric(8,3)" }] },
        });
        expect(find("type", "email")).toMatchObject({
            body: { form: "domain", base: "character varying(200)", nullable: false, checks: [{ name: "has_at" }] },
        });
        // The script names no `subtype_diff`, so the definition must not contain that setting
        // either.
        expect(find("type", "span")).toMatchObject({
            body: { form: "other", definition: 'create type "app"."span" as range (subtype = numeric)' },
        });
        // The sequence counts down, so its usual maximum would be -1 and its usual minimum that of
        // bigint. Both limits differ from these and are therefore listed.
        expect(find("sequence", "free")).toMatchObject({
            options: { "increment by": "-5", minvalue: "-1000", maxvalue: "100", cache: "7", cycle: "" },
        });
        // The script never creates this sequence itself. It comes from the `serial` column of
        // `orders`, and its owner is written with quoted names.
        expect(find("sequence", "orders_id_seq")).toMatchObject({ options: { "owned by": '"app"."orders"."id"' } });
        // One default on two inputs makes only the last one optional.
        expect(find("function", "tax")).toMatchObject({
            returns: "numeric",
            parameters: [
                { name: "amount", optional: false },
                { name: "rate", optional: true },
            ],
        });
        expect(find("procedure", "nothing")).toMatchObject({ parameters: [{ name: "n", mode: "inout" }] });
        expect(find("aggregate", "total")).toMatchObject({ definition: expect.stringContaining("initcond = '0'") });
        // `a_second` sorts before the view it selects from, so creating views by name would fail.
        // The need is what tells the right order.
        expect(find("view", "a_second")).toMatchObject({
            columns: [{ name: "id" }, { name: "tax" }],
            needs: ['["view","app","z_first",""]'],
        });
        // `toEqual` allows no further needs. The function's key contains its parameters without
        // the default, which tells this `tax` from the one that takes a `shade`.
        expect(find("view", "z_first")!.needs).toEqual([
            '["function","app","tax","amount numeric, rate numeric"]',
            '["table","app","orders",""]',
        ]);
        expect(find("materialized view", "sums")).toMatchObject({ definition: expect.stringContaining("GROUP BY code") });
        // Trigger names are unique only within a table, so the table's name serves as the
        // signature.
        expect(find("trigger", "touch")).toMatchObject({ table: "orders", signature: "orders" });
        expect(find("policy", "mine")).toMatchObject({ definition: expect.stringContaining("for select to public using ((id > 0))") });
    });

    test("an extension's tables come with it, and so do their triggers, rules and policies", async () => {
        expect(find("extension", "hstore")).toBeDefined();
        // The table, its trigger, its rule and its policy all have this name, so one filter covers
        // the four of them.
        expect(schema.objects.filter(({ name }) => name === "of_hstore")).toEqual([]);
        // People change their rows, though.
        expect(await readTable("pgsql", ask, { schema: "app", name: "of_hstore" })).toMatchObject({ indexes: [{ role: "primary key" }] });
    });

    test("tables that are read alone, or together without other objects, are the same", async () => {
        const tables = schema.objects.filter(({ kind }) => kind === "table");
        const together = await readTables("pgsql", ask, tables);
        for (const [at, table] of tables.entries()) {
            // The needs are copied from the complete read before comparing, so this checks
            // everything about a table except its needs.
            expect({ ...(await readTable("pgsql", ask, table)), needs: table.needs }).toEqual(table);
            // `together` has to keep the order of the tables it was given, since the two lists are
            // matched by position.
            expect({ ...together[at], needs: table.needs }).toEqual(table);
        }
        // A connection pooler may give the connection to another program, which needs the usual settings.
        const changed = "select name from pg_settings where setting <> reset_val and name in ('lock_timeout', 'search_path')";
        // An empty result means that both settings have their reset values again after the reads
        // above.
        expect(await ask({ text: changed })).toEqual([]);
    });

    test("a table that another session has locked is given as the reason", async () => {
        // No table is really locked here. `55P03` is PostgreSQL's code for a lock that was not
        // available, and the rejecting `ask` stands for a server that answers with it.
        const refusal = new StatementError({ severity: "error", text: "canceling", code: "55P03" });
        await expect(readPgsqlSchema(() => Promise.reject(refusal))).rejects.toThrow("Another session has locked a table");
    });

    test("names alone, and the indexes of one table", async () => {
        const names = await askCatalog(ask, pgsqlQueries.names);
        // These rows have the catalog's short codes as their kind, not the words that the objects
        // of a schema have.
        expect(names).toContainEqual({ kind: "r", schema: "app", name: "orders" });
        expect(names).toContainEqual({ kind: "routine f", schema: "app", name: "tax" });
        expect((await askCatalog(ask, pgsqlQueries.databases)).map(({ name }) => name)).toContain("structures");
        const indexes = await ask({ text: pgsqlTableIndexesSql, parameters: ["app", "orders"] });
        // The script leaves one index unnamed, and the server makes `orders_lower_made_idx` from
        // the table, the expression and the column. The order differs from that of the table's
        // `indexes` above, where the primary key is last.
        expect(indexes.map(([name]) => name)).toEqual(["orders_pkey", "by_code", "orders_lower_made_idx"]);
    });
});
