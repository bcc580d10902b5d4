/*
 * Runs table designs against real PostgreSQL, MySQL or MariaDB, and SQLite databases, and compares
 * what is read back with what was designed. `designerOf` gives a test the three calls `read`,
 * `plan` and `save` for one table, and `saveAll` chains them so that each change starts from the
 * state the previous one left on the server. Each engine has its own suite, whose `beforeAll`
 * creates tables through a session named `server`; the tests use that same session to add rows,
 * act as another user and check stored values. The sessions and the temporary folder are shared by
 * all suites, and within a suite the tests share one database, so tables and rows made earlier are
 * still there later.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { databaseServer, onMysql } from "../../tools/databaseServers.ts";
import { openWatchedSessions, type WatchedSessions } from "../../tools/sessionTest.ts";
import type { Target } from "../connections/savedConnection.ts";
import { describe as described, noOptions, type Index } from "../metaInfo/schemaModel.ts";
import type { BackendSession } from "../sessions/backendSession.ts";
import type { DesignColumn, DesignStep, TableDesign } from "./designTypes.ts";
import type { DesignSaved, ReadDesign } from "./requests.ts";
import { createTableDesigner } from "./tableDesigner.ts";

/**
 * Awaited at the top level because `describe.runIf` needs the answer while the suites are being
 * declared, which is before any `beforeAll` runs. If a server isn't available, its value is falsy
 * and its suite is skipped; the SQLite suite needs neither.
 */
const [postgresql, mariadb] = await Promise.all([databaseServer("postgresql"), databaseServer("mariadb")]);

/**
 * SQLite's database file lives in here. The random suffix from `mkdtempSync` keeps test runs that
 * happen at the same time apart.
 */
const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
/**
 * The keys are the connection ids that tests pass to `designerOf` and `sessions.open`. A port is
 * undefined if its server isn't available, which does no harm because that suite is then skipped.
 */
const connections: Record<string, Partial<Target["connection"]>> = {
    mysql: { engine: "mysql", host: "127.0.0.1", port: mariadb?.port, user: "root", database: "designer" },
    sqlite: { engine: "sqlite", file: join(folder, "designer.db") },
    pgsql: { engine: "pgsql", host: "127.0.0.1", port: postgresql?.port, user: "postgres", database: "postgres" },
};
/**
 * Assigned in `beforeAll`, so `designerOf` may only be called from inside a test or a hook, not
 * while suites are being declared.
 */
let sessions: WatchedSessions;
const restructured: string[] = [];

beforeAll(() => {
    sessions = openWatchedSessions(folder, connections);
});
afterAll(async () => {
    // The sessions end before the folder is removed, since an open session may still hold the
    // SQLite file.
    await sessions.end();
    rmSync(folder, { recursive: true, force: true });
});

/**
 * A signal that is never aborted and a `send` that discards what it gets. Each request receives a
 * fresh one.
 */
const call = () => ({ signal: new AbortController().signal, send: async () => {} });

/** Calls the designer for one table, as the window does. */
function designerOf(connection: string, schema: string, table: string) {
    const designer = createTableDesigner({
        open: sessions.open,
        // The order of the properties matters: the spread comes last, so "sqlite" is only a
        // default that the engine of the connection replaces.
        targetOf: async (id) => ({ connection: { id, engine: "sqlite", name: id, ...connections[id] }, secrets: {} }),
        metaInfo: { restructured: (id) => restructured.push(id) },
    });
    // `plan` and `save` identify the table by the name it had when the designer was made, even if
    // the design gives it a new one. `read` can be given another name.
    const place = { connection, schema, name: table };
    const read = async (name = table): Promise<ReadDesign> => designer.read.lasting(call(), { ...place, name });
    const plan = async (before: TableDesign | undefined, after: TableDesign): Promise<DesignStep[]> =>
        designer.plan.lasting(call(), place, before, after);
    // `shown` stands for the statements the user has seen. Without it, the plan is made right
    // before the save, so both agree. A test passes older statements to act out a table that
    // changed in between.
    const save = async (before: TableDesign | undefined, after: TableDesign, shown?: string[]): Promise<DesignSaved> =>
        designer.save.lasting(call(), place, before, after, shown ?? (await plan(before, after)).map(({ sql }) => sql));
    return { read, plan, save };
}

/** A design as it is read after a save. Whether a name counts as generated depends on the other names. */
const settled = (design: TableDesign | undefined): unknown =>
    JSON.parse(
        JSON.stringify({ ...design, columns: design?.columns.map((column) => ({ ...column, was: column.name })) }, (key, value: unknown) =>
            key === "named" ? undefined : value,
        ),
    );

/**
 * The column has no `was`, which is what marks it as added: `tableChanges` treats a column as kept
 * only if its `was` names a column of the old table.
 */
const newColumn = (name: string, type: string, more: Partial<DesignColumn> = {}): DesignColumn => ({
    name,
    type,
    nullable: true,
    value: { from: "nothing" },
    comment: "",
    options: noOptions,
    ...more,
});

/** Changes the design that the previous change produced. The texts are written as the server writes them. */
type Change = [what: string, change: (design: TableDesign, column: (name: string) => DesignColumn) => void];

/** After each change, the table must be what was designed. */
async function saveAll(connection: string, schema: string, table: string, changes: readonly Change[]): Promise<void> {
    // Follows the table through renames. Without it, the next round would look for a table that no
    // longer exists under that name.
    let name = table;
    for (const [what, change] of changes) {
        const { read, plan, save } = designerOf(connection, schema, name);
        // Read again in each round, so a change builds on what the server really stored, including
        // names and texts that it wrote itself.
        const { design: before } = await read();
        // A deep copy, because the changes edit nested columns and indexes in place. With a
        // shallow one, `before` would change as well and no difference would be found.
        const after = structuredClone(before!);
        // The lookup goes by the current name in `after`. A change that renames several columns
        // therefore has to fetch them all before it renames the first one.
        change(after, (column) => after.columns.find((other) => other.name === column)!);
        // Used only as the message of the assertions below, so that a failure shows which change
        // it was and the statements that led to it.
        const steps = JSON.stringify([what, await plan(before, after)], null, 4);
        // `read` is taken out of the answer so that the rest can be compared exactly. A refusal
        // would bring further fields such as `why` and `step`, and the comparison would print
        // them.
        const { read: now, ...result } = await save(before, after);
        expect(result, steps).toEqual({ is: "saved" });
        // Both sides pass through `settled`: it sets `was` to the present name, as it is after a
        // fresh read, and leaves out `named`. The order of columns, indexes and keys still counts,
        // which is why some changes sort their lists.
        expect(settled(now.design), steps).toEqual(settled(after));
        ({ name } = after);
    }
}

async function expectNoStatement(connection: string, schema: string, tables: string[]): Promise<void> {
    for (const table of tables) {
        const { read, plan } = designerOf(connection, schema, table);
        const { design } = await read();
        // Makes sure that a design was found under this name, so the empty plan below is about a
        // real table.
        expect(design).toMatchObject({ name: table });
        // The same object is passed as old and new design, so a statement in the plan could only
        // come from reading or comparing the table, not from an edit.
        expect(await plan(design, design!)).toEqual([]);
    }
}

const part = (column: string): Index["parts"][number] => ({ column, isExpression: false, descending: false, options: noOptions });

describe.runIf(postgresql)("the design of a PostgreSQL table", () => {
    let server: BackendSession;
    beforeAll(async () => {
        server = await sessions.open("pgsql");
        // One statement per line, because the loop below splits at line breaks. The doubled
        // backslash in the table's comment leaves a backslash and an n in the script, so the line
        // isn't split and PostgreSQL itself turns them into a line break.
        const script = `
create schema app
create type app.mood as enum ('sad', 'ok')
create table app.customers (id integer primary key)
create table app.orders (id serial primary key, big bigint generated by default as identity (start with 10 increment by 2), mood app.mood default 'ok', customer integer references app.customers on delete cascade deferrable, "Größe x" text collate "C" not null default 'it''s', net numeric(12,2) not null default 0, gross numeric generated always as (net * 1.2) stored, virt numeric generated always as (net + 1) virtual, made timestamptz(3) default now(), code varchar(10), tags text[] default '{a,b}', during tstzrange, constraint positive check (net >= 0), constraint twice unique nulls not distinct (customer, code) include (net), exclude using gist (during with &&) where (net > 0)) with (fillfactor = 70)
alter table app.orders add constraint later check (net < 1e9) not valid
comment on table app.orders is E'two\\nlines'
comment on column app.orders.net is 'before tax'
create index on app.orders (lower(code) desc nulls last, made) where net > 0
create index ops on app.orders using btree (code text_pattern_ops, "Größe x" collate "POSIX") with (fillfactor=50)
alter table app.orders cluster on orders_pkey
insert into app.customers select generate_series(1, 3)
insert into app.orders (customer, code, net) values (1, 'abcdef', 1.25), (2, null, 2.5), (3, 'c', 3)
create table app.parts (day date not null, amount int, primary key (day)) partition by range (day)
create table app.parts_24 partition of app.parts (amount default 3) for values from ('2024-01-01') to ('2025-01-01')
create table app.base (id int, note text not null)
create table app.child (extra int default 3) inherits (app.base)
create unlogged table app.fast (id int)
create table app.none ()
create view app.totals as select code, net from app.orders
analyze app.orders`;
        for (const text of script.trim().split("\n")) {
            await server.query(text);
        }
    });
    afterAll(() => server.close());

    test("saving an unchanged design needs no statements", async () => {
        // Besides ordinary tables, the list has a partitioned table and its partition, a parent
        // and a child by inheritance, an unlogged table, and `none`, which has no columns.
        // `verify` accepts the last one because its list of dropped columns is empty rather than
        // undefined.
        await expectNoStatement("pgsql", "app", ["orders", "parts", "parts_24", "base", "child", "fast", "none", "customers"]);
        const { offers, rows } = await designerOf("pgsql", "app", "orders").read();
        expect(rows).toBe(3);
        expect(offers).toMatchObject({ engine: "pgsql", isTransactional: true, types: expect.arrayContaining(["integer", "app.mood"]) });
    });
    const changes: Change[] = [
        [
            "columns: dropped, added, renamed in a circle",
            (design, column) => {
                // `virt` is computed from `net`, which stays, and `mood` takes its enum default
                // along.
                design.columns = design.columns.filter(({ name }) => name !== "virt" && name !== "mood");
                // Fetched before the renames below. Afterwards `column("big")` would return the
                // column that used to be `made`.
                const [big, tags, made] = [column("big"), column("tags"), column("made")];
                // Each new name but `labels` is still in use by another column, so the order
                // matters. `renamesInOrder` finds only `labels` free at first and renames `tags`
                // to it, then `big` to `tags`, then `made` to `big`. No temporary name is needed.
                [big.name, tags.name, made.name] = ["tags", "labels", "big"];
                // The second part of this index was `made`, which is now called `big`. The role is
                // checked as well because the exclusion constraint also has a `where`. `saveAll`
                // compares the design as given here, so it must already use the name that the
                // server will report.
                design.indexes.find(({ role, options }) => role === "index" && options.where)!.parts[1]!.column = "big";
                // Added at the end, the only place where PostgreSQL adds columns. Both refuse
                // NULL, which works for the three existing rows because one has a default and the
                // other counts by itself.
                design.columns.push(
                    newColumn("email", "character varying(200)", {
                        comment: "it's new",
                        nullable: false,
                        value: { from: "default", expression: "''::character varying" },
                    }),
                    newColumn("number", "smallint", {
                        nullable: false,
                        value: { from: "identity", always: true, options: { cache: "5" } },
                    }),
                );
            },
        ],
        [
            "columns: types, defaults, NULL, comments, identity",
            (_, column) => {
                // The names are those from the previous change. This is the former `tags`, so an
                // array of texts becomes a plain text and its array default has to give way to
                // another one.
                Object.assign(column("labels"), { type: "text", value: { from: "default", expression: "'none'::text" }, comment: "more" });
                // The former `big`: it loses its identity and shrinks from bigint to integer in
                // the same save.
                Object.assign(column("tags"), { type: "integer", value: { from: "nothing" } });
                // Empty options take away the collation "C", together with NOT NULL and the
                // default.
                Object.assign(column("Größe x"), { nullable: true, value: { from: "nothing" }, options: {} });
                Object.assign(column("net"), { comment: "", value: { from: "default", expression: "1.5" } });
                Object.assign(column("number"), { value: { from: "identity", always: false, options: { "increment by": "2" } } });
                // `id` was a serial, a default that takes numbers from a sequence. As an identity
                // it must go on after the existing rows 1 to 3; the insert after the changes
                // expects 4.
                Object.assign(column("id"), { value: { from: "identity", always: true, options: {} } });
                // The factor goes from 1.2 to 1.3, so the stored values have to be computed again:
                // 1.25 gives 1.625 instead of 1.5.
                Object.assign(column("gross"), { value: { from: "expression", expression: "(net * 1.3)", stored: true } });
                // Possible because all three rows have a customer.
                Object.assign(column("customer"), { nullable: false });
            },
        ],
        [
            "keys, indexes, checks, and the table itself",
            (design) => {
                design.foreignKeys[0]!.onDelete = "set null";
                // Refers to the table by the name it gets further down in the same change.
                // `verify` compares targets with the new name, so it checks `id` against the
                // columns of this design. The spread takes over the target schema and the delete
                // rule, while the empty options leave out that the first key is deferrable.
                design.foreignKeys.push({
                    ...design.foreignKeys[0]!,
                    name: "to_itself",
                    named: true,
                    columns: ["id"],
                    targetTable: "purchases",
                    targetColumns: ["id"],
                    options: {},
                });
                // Keeps the keys in the order of their names, because the comparison with the
                // design read afterwards depends on the order.
                design.foreignKeys.sort((one, other) => (one.name < other.name ? -1 : 1));
                // Only the name differs, so `partChanges` finds an equal old check once names are
                // ignored and reports a rename, not a drop and an add.
                design.checks[0] = { ...design.checks[0]!, name: "a_bit_later" };
                // The smallest `net` is 1.25, so the rows satisfy the stricter check as well.
                design.checks[1]!.expression = "(net >= (1)::numeric)";
                design.indexes = design.indexes.filter(({ role }) => role !== "exclusion");
                design.indexes.find(({ name }) => name === "ops")!.name = "ops_2";
                // Drops the included column and the rule about NULLs. The name stays but the
                // content differs, so `partChanges` finds no match and lists the old key as
                // dropped and the new one as added, both called `twice`.
                design.indexes.find(({ name }) => name === "twice")!.options = {};
                design.comment = "";
                design.options = { fillfactor: "80" };
                design.name = "purchases";
            },
        ],
    ];

    test("after a save the table is what was designed", async () => {
        await saveAll("pgsql", "app", "orders", changes);
        // The values of `net` survived all three changes, and `gross` is `net` times 1.3 in each
        // row: 1.25 gives 1.625, 2.5 gives 3.25, 3 gives 3.9.
        expect(await server.rows("select net, gross from app.purchases order by id")).toEqual([
            ["1.25", "1.625"],
            ["2.50", "3.250"],
            ["3.00", "3.900"],
        ]);
        // Covers several results at once: `id` goes on after 3, `tags` takes a number now that it
        // is an integer, and the columns that refuse NULL and aren't given fill themselves.
        expect(await server.rows("insert into app.purchases (customer, tags) values (1, 5) returning id")).toEqual([["4"]]);
    });

    test("a new table, and what its design is missing", async () => {
        // An empty name stands for a table that doesn't exist yet. Its design is read as
        // undefined, which is also what `plan` and `save` get as the old design.
        const { read, plan, save } = designerOf("pgsql", "app", "");
        expect((await read()).design).toBeUndefined();
        const id = newColumn("id", "integer", { value: { from: "identity", always: true, options: {} } });
        // All parts have empty names, which leaves naming them to others. The names show up in the
        // refusal and the saved design below.
        const design: TableDesign = {
            ...described("table", "app", "notes", { comment: "what people write" }),
            columns: [id, newColumn("of", "integer", { comment: "whose" })],
            indexes: [
                { name: "", named: false, role: "primary key", options: {}, parts: [part("id")] },
                { name: "", named: false, role: "index", options: {}, parts: [part("of")] },
            ],
            foreignKeys: [
                {
                    name: "",
                    named: false,
                    options: {},
                    columns: ["of"],
                    targetSchema: "app",
                    targetTable: "customers",
                    targetColumns: ["id"],
                    onDelete: "cascade",
                    onUpdate: "",
                },
            ],
            checks: [{ name: "", named: false, options: {}, expression: "of > 0" }],
        };
        // A new table has no list of dropped columns, so `verify` insists on at least one column
        // here, although it lets an existing empty table stay as it is.
        await expect(plan(undefined, { ...design, columns: [] })).rejects.toThrow("has no columns yet");
        await expect(plan(undefined, { ...design, columns: [id, newColumn("id", "text")] })).rejects.toThrow("Two columns are called id");
        // The index, the foreign key and the check all use `of`. The index is the one reported
        // because `verify` goes through indexes first and stops at the first problem. The message
        // has a name although the design left it empty, so names are filled in before the check.
        await expect(plan(undefined, { ...design, columns: [id] })).rejects.toThrow("The index notes_of_idx uses of, which isn't a column");
        const saved = await save(undefined, design);
        // The index comes before the primary key here, unlike in the design: the parts are read
        // back in the order of their names.
        expect(saved).toMatchObject({
            is: "saved",
            read: { design: { name: "notes", indexes: [{ name: "notes_of_idx" }, { name: "notes_pkey" }] } },
        });
        // The old design says that there is no table, but the first save has created it. The
        // answer is `changed` along with the present design, and nothing is created twice.
        expect(await save(undefined, design)).toMatchObject({ is: "changed", read: { design: { name: "notes" } } });
    });

    test("a loss that takes too long to count is reported without a number", async () => {
        await server.query("create table app.waiting (id int, note text)");
        await server.query("insert into app.waiting values (1, 'x')");
        // The lock lasts only as long as a transaction, so this session keeps one open. Anything
        // another session wants to read from the table has to wait for it.
        await server.query("begin");
        await server.query("lock table app.waiting");
        const { plan } = designerOf("pgsql", "app", "waiting");
        // Written by hand instead of calling `read` while the table is locked. `was` is set on
        // both columns, so leaving one out later counts as a drop and the other one counts as
        // kept.
        const before = {
            ...described("table", "app", "waiting"),
            columns: [newColumn("id", "integer", { was: "id" }), newColumn("note", "text", { was: "note" })],
            indexes: [],
            foreignKeys: [],
            checks: [],
        };
        const steps = await plan(before, { ...before, columns: [before.columns[0]!] });
        // Comes before the assertion, so a failure there can't leave the lock in place for the
        // tests that follow.
        await server.query("rollback");
        expect(steps).toMatchObject([{ sql: "ALTER TABLE app.waiting DROP COLUMN note", loses: "note is dropped with all its values." }]);
    });

    test("columns get other types without a false alarm, and a sequence grows with its column's type", async () => {
        await server.query("create table app.priced (id serial primary key, price text, paid smallint)");
        // As decimal(9,2), 7.5 becomes 7.50, 8 becomes 8.00 and 9.990 becomes 9.99, which are
        // still the same numbers. Only 007 loses something, its leading zeros, so exactly one
        // value is expected to be reported.
        await server.query("insert into app.priced (price, paid) values ('7.5', 1), ('8', 0), ('9.990', 1), ('007', null)");
        const { read, plan, save } = designerOf("pgsql", "app", "priced");
        const { design: before } = await read();
        const after = structuredClone(before!);
        after.columns[0]!.type = "bigint";
        after.columns[1]!.type = "decimal(9,2)";
        after.columns[2]!.type = "boolean";
        const steps = await plan(before, after);
        // The list has one entry per step, in order. The first two lose nothing, since a bigint
        // can hold every integer.
        expect(steps.map(({ loses }) => loses)).toEqual([
            undefined,
            undefined,
            "1 value of price would change when converted to decimal(9,2).",
            expect.any(String),
        ]);
        expect(steps.some(({ fails }) => fails !== undefined)).toBe(false);
        expect(await save(before, after)).toMatchObject({ is: "saved" });
        // Moves the sequence to the largest value of an integer. The next number, 2147483648,
        // needs both the column and the sequence to have grown to bigint; otherwise the insert
        // would fail.
        await server.query("select setval('app.priced_id_seq', 2147483647)");
        expect(await server.rows("insert into app.priced default values returning id")).toEqual([["2147483648"]]);
    });

    test("other users' changes, dependent views, lost values and refusals by the server", async () => {
        await server.query("create table app.calls (id int primary key, phone varchar(20), minutes numeric(5,2), who text)");
        await server.query("insert into app.calls values (1, '0123456789', 1.25, null), (2, null, 2, 'x')");
        await server.query("create view app.phones as select phone from app.calls");
        const { read, plan, save } = designerOf("pgsql", "app", "calls");
        const { design: before } = await read();
        const after = structuredClone(before!);
        // Taken by position, and the same objects as in `after.columns`, so the assignments below
        // edit the design itself.
        const [, phone, minutes, who] = after.columns as [DesignColumn, DesignColumn, DesignColumn, DesignColumn];
        phone.type = "character varying(5)";
        minutes.type = "numeric(5,1)";
        who.nullable = false;
        after.checks = [{ name: "long", named: true, expression: "minutes > 1.5", options: noOptions }];
        // The array must match in length too, so there are exactly four steps. Of the two rows,
        // 1.25 would be rounded while 2 stays the same, the first row has no `who`, and 1.25 isn't
        // above 1.5.
        expect(await plan(before, after)).toMatchObject([
            { fails: "The view app.phones uses phone. Drop it first, and create it again afterwards." },
            { loses: "1 value of minutes would change when converted to numeric(5,1).", costs: expect.stringContaining("rewritten") },
            { fails: "1 row has no value for who. Enter the values first, or allow NULL." },
            { fails: "1 row doesn't satisfy minutes > 1.5." },
        ]);
        // Takes back the check and the new type of `phone`. What remains is `minutes`, which would
        // work, and `who`, which the server refuses because of the row without a value.
        after.checks = [];
        after.columns = [after.columns[0]!, { ...phone, type: before!.columns[1]!.type }, minutes, who];
        const refused = await save(before, after);
        // The step for `minutes` comes before the one for `who`, yet `done` is 0: the changes run
        // in a transaction, so the refusal undoes the earlier step as well.
        expect(refused).toMatchObject({
            is: "refused",
            done: 0,
            code: "23502",
            why: expect.stringContaining("contains null values"),
            step: { about: "who" },
        });
        expect(refused.read.design).toEqual(before);
        // The statements are fixed before the other user adds a column. They then no longer belong
        // to the table as it is, so the save answers `changed` and returns five columns instead of
        // running them.
        const shown = (await plan(before, after)).map(({ sql }) => sql);
        await server.query("alter table app.calls add column more int");
        expect(await save(before, after, shown)).toMatchObject({ is: "changed", read: { design: { columns: { length: 5 } } } });
    });
});

describe.runIf(mariadb)("the design of a MySQL table", () => {
    let server: BackendSession;
    beforeAll(async () => {
        const first = await sessions.open("mysql", "test");
        // The connection asks for the database `designer`, which exists only after this statement.
        // That is why the first session is opened with "test" and the lasting one only afterwards.
        await first.query("create database designer");
        await first.close();
        server = await sessions.open("mysql");
        // The words that differ between the servers. The variant for MariaDB takes its numbers
        // from the sequence `free`, which the script creates before the table.
        const [count, ignored] = onMysql ? ["auto_increment", "invisible"] : ["default nextval(free)", "ignored"];
        // Tables with features that only one of the servers has. Both variants define `versions`
        // and `aria`, so the tests can use the same names on either server.
        const own = onMysql
            ? `
create table versions (id int, tags json default (json_array()), near vector(3), v varchar(9) default 'it''s', key of_tags ((cast(tags as unsigned array))), fulltext key words (v) with parser ngram, check (v <> 'x') not enforced)
create table aria (id int auto_increment primary key) engine=MyISAM`
            : `
create table versions (id int, x int without system versioning) with system versioning
create table aria (id int auto_increment primary key) engine=Aria transactional=0`;
        const script = `
create table customers (id int primary key)
${onMysql ? "" : "create sequence free"}
create table orders (id bigint not null ${count} primary key, customer int, n int null, z varchar(10) not null default '', d datetime(6) default current_timestamp(6) on update current_timestamp(6), ts timestamp null, amount decimal(12,2) unsigned check (amount < 100), e enum('a','it''s') default 'it''s', bin varbinary(5) default x'00ff27', g int as (n + 1) virtual, p int generated always as (n * 2) stored unique, hidden int invisible default 5, geo point not null, txt text character set latin1 comment 'it''s \\\\ here', check (n > 0), constraint named check (z <> 'it''s'), key pre (txt(20), n desc), fulltext key ft (txt), spatial key sp (geo), key ign (n) ${ignored} comment 'unused', key of_g (g), constraint \`to customer\` foreign key (customer) references customers (id) on delete cascade) comment 'two\\nlines' row_format=compressed
insert into customers values (1), (2)
insert into orders (customer, n, z, amount, geo, txt) values (1, 1, 'a', 1.25, point(1, 2), 'x'), (2, 2, 'b', 2.5, point(3, 4), null)
create table parts (id int, day date not null, primary key (id, day)) partition by hash (id) partitions 4${own}`;
        // Splits at runs of line breaks because the line for the sequence is empty on MySQL, and
        // an empty text isn't a statement.
        for (const text of script.trim().split(/\n+/)) {
            await server.query(text);
        }
    });
    afterAll(() => server.close());

    test("saving an unchanged design needs no statements", () => expectNoStatement("mysql", "", ["orders", "parts", "versions", "aria"]));

    const changes: Change[] = [
        [
            "columns: dropped, added, renamed in a circle, moved",
            (design, column) => {
                // Fetched first because `e` and `bin` swap names below, after which a lookup would
                // return the other one.
                const [n, amount, txt, e, bin] = [column("n"), column("amount"), column("txt"), column("e"), column("bin")];
                design.columns = design.columns.filter(({ name }) => name !== "ts" && name !== "hidden");
                // A true swap, so neither name is free. `renamesInOrder` goes through a temporary
                // name: `e` becomes `e_`, `bin` becomes `e`, and `e_` becomes `bin`.
                [e.name, bin.name] = ["bin", "e"];
                // Taken out before it is put back, so `txt` moves to the second place and isn't
                // listed twice. The position is looked up in the new array, since the filter above
                // has already removed two columns.
                design.columns.splice(design.columns.indexOf(txt), 1);
                design.columns.splice(
                    1,
                    0,
                    txt,
                    newColumn("email", "varchar(200)", {
                        comment: "it's new",
                        nullable: false,
                        value: { from: "default", expression: "'-'" },
                    }),
                );
                // Type and expression are given the way each server reports them, as the design is
                // compared with what is read back.
                design.columns.push(
                    newColumn("last", onMysql ? "int" : "int(11)", {
                        value: { from: "expression", expression: onMysql ? "(`n` + 3)" : "`n` + 3", stored: true },
                    }),
                );
                design.columns.push(newColumn("uid", "char(36)", { value: { from: "default", expression: "uuid()" } }));
                // `n` becomes NOT NULL while `g`, `p` and the new `last` are computed from it.
                // Both rows have a value.
                Object.assign(n, { nullable: false, comment: "a number" });
                Object.assign(amount, { type: "decimal(14,2) unsigned" });
            },
        ],
        [
            "columns: what was made by an expression",
            (_, column) => {
                // Changes the expression and also goes from computed on reading to stored. With 1
                // and 2 in `n`, the rows end up with 3 and 4.
                Object.assign(column("g"), { value: { from: "expression", expression: onMysql ? "(`n` + 2)" : "`n` + 2", stored: true } });
                // A computed column becomes an ordinary one. Its values must stay what they were,
                // so the rows checked later have 4 and 5, from `n` + 3, and not the new default 7.
                Object.assign(column("last"), { value: { from: "default", expression: "7" } });
                // Without the options, the column is no longer updated by itself when a row
                // changes. Its default remains.
                Object.assign(column("d"), { options: {}, comment: "no longer by itself" });
                Object.assign(column("z"), { type: "varchar(100)", options: { "character set": "latin1", collate: "latin1_bin" } });
            },
        ],
        [
            "keys, indexes, checks, and the table itself",
            (design) => {
                design.foreignKeys[0]!.onDelete = "set null";
                const expression = onMysql ? "(`z` <> _utf8mb4'x')" : "`z` <> 'x'";
                // Replaces the whole list, so the check on `n` is dropped. The one called `named`
                // keeps its name but gets another expression, which makes it a drop and an add.
                design.checks = [{ name: "named", named: true, expression, options: {} }];
                design.indexes = design.indexes.filter(({ name }) => name !== "ft");
                design.indexes.find(({ name }) => name === "pre")!.name = "prefix";
                // The new name `prefix` may belong to another place in the list. Case is ignored
                // in sorting, as otherwise names in capitals such as PRIMARY would all come first.
                design.indexes.sort((one, other) => (one.name.toLowerCase() < other.name.toLowerCase() ? -1 : 1));
                design.comment = "";
                design.options = { ...design.options, row_format: "DYNAMIC" };
                design.name = "purchases";
            },
        ],
    ];

    test("after a save the table is what was designed", async () => {
        await saveAll("mysql", "", "orders", changes);
        expect(await server.rows("select n, g, last, amount, txt from purchases order by id")).toEqual([
            ["1", "3", "4", "1.25", "x"],
            ["2", "4", "5", "2.50", null],
        ]);
    });

    test("a column that counts up becomes the key of a new table", async () => {
        const counting = newColumn("id", "int", { value: { from: "identity", always: false, options: {} } });
        const design = { ...described("table", "", "numbers"), columns: [counting], indexes: [], foreignKeys: [], checks: [] };
        // The design has a nullable column and no index at all. MySQL accepts a column that counts
        // up only as a key, so the save adds a primary key, and the column comes back as NOT NULL.
        const { read } = await designerOf("mysql", "", "").save(undefined, design);
        expect(read.design).toMatchObject({
            columns: [{ nullable: false }],
            indexes: [{ role: "primary key", parts: [{ column: "id" }] }],
        });
    });

    test("types that can store more lose nothing, and values that don't fit are counted", async () => {
        await server.query("create table states (e enum('a','b'), s set('x','y'), b blob, f float, t time, d date)");
        // One row, so each count in the messages below is 1 or nothing. The values sit at the
        // edges: `xyz` has exactly three bytes, and the date lies before 1970, where the range of
        // timestamp begins.
        await server.query("insert into states values ('b', 'x,y', 'xyz', 123456.789, '13:45', '1969-07-20')");
        const { read, plan } = designerOf("mysql", "", "states");
        const { design: before } = await read();
        // Each entry has the new types by position and the one message expected, or undefined for
        // none. Moving `b` to another place in the enum or reordering the set loses nothing, since
        // values are kept by their text.
        for (const [types, told] of [
            [["enum('new','a','b')", "set('z','y','x')", "longblob"], undefined],
            [["enum('b','c')", "set('y','x')", "varbinary(3)"], undefined],
            [["enum('a','c')", "set('x','y')", "blob"], "1 value of e doesn't fit into enum('a','c')."],
            [["enum('a','b')", "set('x')", "blob"], "1 value of s doesn't fit into set('x')."],
            [["enum('a','b')", "set('x','y')", "varbinary(2)"], "1 value of b doesn't fit into varbinary(2)."],
            [
                ["enum('a','b')", "set('x','y')", "blob", "float", "time", "timestamp"],
                "1 value of d would change when converted to timestamp.",
            ],
            [["enum('a','b')", "set('x','y')", "blob", "text"], "1 value of f would change when converted to text."],
            [["enum('a','b')", "set('x','y')", "blob", "double", "datetime"], "1 value of t would change when converted to datetime."],
        ] as const) {
            const after = structuredClone(before!);
            // The lists may be shorter than the table. Columns past the end keep their type.
            after.columns.forEach((column, at) => Object.assign(column, { type: types[at] ?? column.type }));
            const steps = await plan(before, after);
            // Collects the message of each step, be it a loss or a failure, and drops steps that
            // have neither. The comparison therefore also fails if a second step has something to
            // tell.
            expect(steps.flatMap(({ loses, fails }) => loses ?? fails ?? [])).toEqual(told ? [told] : []);
        }
    });

    test("a refusal is foreseen, and statements that ran before one are reported", async () => {
        await server.query("create table calls (id int primary key, customer int, foreign key (customer) references customers (id))");
        await server.query("insert into calls values (1, 1)");
        const { read, plan, save } = designerOf("mysql", "", "calls");
        const { design: before } = await read();
        const wider = structuredClone(before!);
        wider.columns[1]!.type = "bigint";
        // The key refers to an int column of `customers`, so making only this side a bigint can't
        // work. The plan says so before anything runs.
        expect(await plan(before, wider)).toMatchObject([{ fails: expect.stringContaining("same type on both sides") }]);
        const withJson = structuredClone(before!);
        withJson.columns.push(newColumn("j", "json", { nullable: false }));
        // MySQL gives existing rows the JSON value null. In MariaDB, none of them could be changed any more.
        const [added] = await plan(before, withJson);
        expect(added?.fails).toBe(onMysql ? undefined : "1 row has no value for j. Give it a default, or allow NULL.");
        const after = structuredClone(before!);
        after.foreignKeys[0]!.onDelete = "cascade";
        after.checks = [{ name: "none", named: true, expression: "id > 5", options: noOptions }];
        // The only row has the id 1, so the check is refused. The old foreign key was dropped in
        // the step before, and MySQL commits such a statement at once: `done` is 1, and the design
        // read afterwards has neither the key nor the check.
        expect(await save(before, after)).toMatchObject({
            is: "refused",
            done: 1,
            why: expect.stringContaining("none"),
            read: { design: { foreignKeys: [], checks: [] } },
        });
    });
});

/** Changes the type of one column. */
const retype = async (table: string, column: number, type: string) => {
    // `column` is a position, not a name. The result has both the plan and the outcome of the
    // save, and the save is attempted even if the plan foresees a failure.
    const { read, plan, save } = designerOf("sqlite", "", table);
    const { design: before } = await read();
    const after = structuredClone(before!);
    after.columns[column]!.type = type;
    return { steps: await plan(before, after), saved: await save(before, after) };
};

describe("the design of a SQLite table", () => {
    let server: BackendSession;
    beforeAll(async () => {
        // An empty file counts as an empty database for SQLite, so the session finds something to
        // open.
        writeFileSync(connections.sqlite!.file!, "");
        server = await sessions.open("sqlite");
        const script = `
create table customers (id integer primary key)
create table orders (id integer primary key autoincrement, n int not null on conflict replace default -5, m text default 'it''s, (ok)' check (m <> ')' /* , */), d datetime default current_timestamp, e default (abs(-1) + 2), g int as (n + 1), s text generated always as (m || 'x') stored, code text collate nocase unique on conflict ignore, customer integer references customers on delete cascade deferrable initially deferred, constraint "named one" check (n > 0 or n is null), unique (n, m collate nocase) on conflict ignore)
create index by_m on orders (lower(m) desc, n) where n > 0
create table lines (line integer primary key, "order" integer references orders (id), x text)
create view totals as select id, n, code from orders
create trigger touch after update of n on orders when new.n > 0 begin update lines set x = 'x;y' where "order" = new.id; end
create trigger other after delete on lines begin update orders set n = 1 where id = old."order"; end
insert into customers values (1), (2)
insert into orders (n, m, code, customer) values (1, 'a', '007', 1), (2, 'b', null, 2), (3, 'c', 'x', 2)
delete from orders where id = 3
insert into lines values (1, 1, 'x')
create table two (a int, b text collate rtrim, c real default 1e3, primary key (b, a desc)) without rowid
create table typed (id int primary key, v any, w integer default true) strict
create table descending (id integer primary key desc, x varchar(10) constraint nn not null)
create table untyped (a, b, c)
create virtual table found using fts5(body, title)`;
        for (const text of script.trim().split("\n")) {
            await server.query(text);
        }
    });
    afterAll(() => server.close());
    // Tables with forms peculiar to SQLite: without row ids, strict, with a descending key,
    // without column types, and a virtual one.
    const tables = ["orders", "lines", "two", "typed", "descending", "untyped", "found"];

    test("saving an unchanged design needs no statements", () => expectNoStatement("sqlite", "", tables));

    const changes: Change[] = [
        [
            "columns: dropped, added, renamed, as SQLite can do it",
            (design, column) => {
                column("customer").name = "buyer";
                // The key has to follow the rename here, because the design is compared as it
                // stands with the one read after the save.
                design.foreignKeys[0]!.columns = ["buyer"];
                design.columns = design.columns.filter(({ name }) => name !== "d");
                // SQLite can add a column with NOT NULL to a table with rows only at the end and
                // with a constant default, and this one meets both conditions.
                design.columns.push(newColumn("email", "TEXT", { nullable: false, value: { from: "default", expression: "'-'" } }));
            },
        ],
        ["another case in the table's name", (design) => (design.name = "Orders")],
        [
            "the table made anew",
            (design, column) => {
                const [g, e, m, buyer] = [column("g"), column("e"), column("m"), column("buyer")];
                m.name = "title";
                buyer.name = "customer";
                // SQLite has no statement to reorder columns or to add one with `random()` as its
                // default, so the table has to be rebuilt. `g` stays in the list as the same
                // object, which is why editing it below still takes effect.
                design.columns = [
                    column("id"),
                    e,
                    newColumn("extra", "REAL", { value: { from: "default", expression: "random()" } }),
                    ...design.columns.filter(({ name }) => !["id", "e", "s"].includes(name)),
                ];
                Object.assign(g, { value: { from: "expression", expression: "n + 2", stored: true } });
                Object.assign(column("code"), { type: "TEXT", options: {} });
                design.checks = [{ name: "filled", named: true, expression: "title <> ''", options: {} }];
                // Drops the key on `code` alone and keeps the one on two columns.
                design.indexes = design.indexes.filter(({ role, parts }) => role !== "unique key" || parts.length > 1);
                // `m` is called `title` now, and here it occurs inside an expression, not as a
                // plain column.
                design.indexes.find(({ name }) => name === "by_m")!.parts[0]!.column = "lower(title)";
                design.indexes.find(({ role }) => role === "unique key")!.parts[1]!.column = "title";
                design.foreignKeys[0] = { ...design.foreignKeys[0]!, columns: ["customer"], onDelete: "set null", options: {} };
                design.name = "purchases";
            },
        ],
    ];

    test("after a save the table is what was designed, and all other tables work", async () => {
        await saveAll("sqlite", "", "orders", changes);
        // Sets off the trigger `touch`, which was created for `orders`. That `lines` then contains
        // x;y shows that the trigger followed the table through the rebuild and its new name.
        await server.query("update purchases set n = n + 1 where id = 1");
        // The update takes `n` of the first row from 1 to 2, so both rows have 2 and `g` is 4.
        // `extra` isn't null in either row, so existing rows got a value from its default as well.
        expect(await server.rows("select id, n, g, title, customer, extra is null from purchases order by id")).toEqual([
            ["1", "2", "4", "a", "1", "0"],
            ["2", "2", "4", "b", "2", "0"],
        ]);
        expect(await server.rows("select x from lines")).toEqual([["x;y"]]);
        // The highest id left is 2, but a row with the id 3 existed and was deleted. Getting 4
        // shows that the autoincrement counter survived the rebuild. The old default of `n`, -5,
        // is accepted because the check on `n` was replaced.
        expect(await server.rows("insert into purchases (title) values ('new') returning id, n")).toEqual([["4", "-5"]]);
        // The view was written for `orders` and still works. It has the two old rows and the one
        // just inserted.
        expect(await server.rows("select * from totals")).toHaveLength(3);
        await expect(server.query("insert into purchases (title) values ('')")).rejects.toThrow("filled");
    });

    test("a save is refused if something else would stop working", async () => {
        const script = `
create table parents (id int primary key, t text, old text, n int)
create table children (parent int references parents, n int)
create trigger stamp after update of n on children begin update parents set old = 'x'; end
create virtual table search using fts5(t, content = parents)
create view names as select id, t as name from parents
create trigger named instead of insert on names begin insert into parents (t, n) values (new.name, 1); end`;
        for (const text of script.trim().split("\n")) {
            await server.query(text);
        }
        const { read, save } = designerOf("sqlite", "", "parents");
        const { design } = await read();
        const [id, t, old, n] = design!.columns as [DesignColumn, DesignColumn, DesignColumn, DesignColumn];
        // Each case breaks something that depends on the table: the key that `children` refers to,
        // a column the search table reads, a column that a trigger on another table or on a view
        // writes, or a default that can't be computed.
        const cases: [Partial<TableDesign>, string][] = [
            [{ indexes: [] }, 'A foreign key of children would stop working: foreign key mismatch - "children" referencing "parents".'],
            [{ columns: [id, { ...t, name: "title" }, old, n] }, "The virtual table search would stop working: no such column: T.t."],
            [{ columns: [id, t, { ...n, type: "TEXT" }] }, "A trigger of children would stop working: no such column: old."],
            [
                { columns: [id, t, old, { ...n, value: { from: "default", expression: "now()" } }] },
                "parents would refuse new rows: unknown function: now().",
            ],
            [{ columns: [id, t, { ...old, type: "ANY" }] }, "A trigger of names would stop working: table parents has no column named n."],
        ];
        for (const [change, why] of cases) {
            // The design must be the same after each refusal. That also lets the next case start
            // from the same `design` without reading it again.
            expect(await save(design, { ...design!, ...change })).toMatchObject({ is: "refused", why, read: { design } });
        }
    });

    test("a rebuilt table keeps its row ids, comments and names, and no row is replaced", async () => {
        const script = `
create table plain (t text, n int /* it's counted */, -- twice\\n constraint pair unique (t, n) on conflict replace, check (n > 0 -- don't (ever)\\n), foreign key (t, n) references two (a, b) -- why\\n)
insert into plain values ('one', 1), ('two', 2), ('1', 3)
delete from plain where n = 2
create virtual table words using fts5(t, content = plain)
insert into words (words) values ('rebuild')
create table codes (code text unique on conflict replace)
insert into codes values ('1'), ('01'), ('2024-02-29'), ('2024-03-01')`;
        for (const text of script.trim().split("\n")) {
            // The marks for line breaks are replaced only after the split, so a statement can
            // contain comments that end with their line and still be one entry of the script.
            await server.query(text.replaceAll("\\n", "\n"));
        }
        // Old programs wrote texts in double quotes, which keeps SQLite from changing any table.
        const old = await sessions.open("sqlite", undefined, undefined, { takesQuotedTexts: true });
        // Needs the session that accepts double quotes for texts; here "none" is meant as a text,
        // not as a column.
        await old.query('create table marks (mark text check (mark <> "none"))');
        await old.query(`create trigger mark after delete on plain begin insert into marks values ("it's gone"); end`);
        await old.close();
        expect((await retype("plain", 1, "BIGINT")).saved).toMatchObject({ is: "saved" });
        // The table `marks` wasn't edited, but its text now has single quotes, so a save also
        // rewrites definitions elsewhere that would stand in the way.
        expect(await server.rows("select sql from sqlite_schema where name = 'marks'")).toEqual([
            ["CREATE TABLE marks (mark text check (mark <> 'none'))"],
        ]);
        // Row 2 was deleted, so the ids 1 and 3 have a gap. A plain copy of the rows would number
        // them 1 and 2.
        expect(await server.rows("select rowid, n from plain")).toEqual([
            ["1", "1"],
            ["3", "3"],
        ]);
        // The search index stores row ids and takes the text from `plain`. It finds the right row
        // only if that one still has the id 3.
        expect(await server.rows("select t from words where words match '1'")).toEqual([["1"]]);
        // The inner default gives an undefined text if no row comes back, so the assertions fail
        // with a clear message and not while taking the result apart.
        const [[text] = []] = await server.rows("select sql from sqlite_schema where name = 'plain'");
        // Comments that ran to the end of a line come back as block comments, so they can't
        // swallow what follows them. The one inside the check is part of its expression and is
        // kept with its line break.
        for (const kept of [
            "n BIGINT /* it's counted */ /* twice */",
            "CONSTRAINT pair UNIQUE (t, n) ON CONFLICT REPLACE",
            "CHECK (n > 0 -- don't (ever)\n)",
            "/* why */",
        ]) {
            expect(text).toContain(kept);
        }
        // SQLite treats the type STRING as numeric, so a text like 01 would turn into the number
        // 1.
        expect((await retype("codes", 0, "STRING")).steps.find(({ loses }) => loses)).toBeDefined();
        // The second number is odd and lies above 2 to the power of 53, so a REAL can't hold it
        // exactly. The 1 can be converted, hence one changed value.
        await server.query("create table ids (id integer); insert into ids values (1), (9007199254740993)");
        expect((await retype("ids", 0, "REAL")).steps.find(({ loses }) => loses)?.loses).toContain("1 value of id would change");
        // As integers, 1 and 01 are the same, which breaks the unique key. Only 01 counts as
        // changed, and the dates stay texts because they aren't numbers.
        const codes = await retype("codes", 0, "INTEGER");
        expect(codes.steps.find(({ fails }) => fails)).toMatchObject({
            fails: "1 value of code would occur in several rows.",
            loses: "1 value of code would change when converted to INTEGER.",
        });
        expect(codes.saved).toMatchObject({ is: "refused", done: 0 });
        // The key is declared with ON CONFLICT REPLACE, so copying the rows under that rule would
        // silently delete one of the two equal ones. All four must still be there.
        expect(await server.rows("select * from codes")).toHaveLength(4);
    });
});
