/*
 * Clones databases on the tested engines and compares each copy with its original. A test
 * typically fills an original with SQL texts, runs clone, and then looks at the notes, the
 * reported parts and the answers of both databases to the same questions. The parts also serve as
 * a clock: through onPart, a test changes or cancels something at a known stage of the clone.
 */
import { setTimeout as wait } from "node:timers/promises";
import { expect, test } from "vitest";
import { onMysql } from "../../tools/databaseServers.ts";
import { ask, filled, hasPostgresql, nameOf, original, serverOf, testedEngines, within } from "../../tools/filledDatabases.ts";
import type { EngineId } from "../../language/engines.ts";
import type { Target } from "../connections/savedConnection.ts";
import { askSession } from "../metaInfo/askSession.ts";
import type { DatabaseSchema } from "../metaInfo/schemaModel.ts";
import { schemaReaders } from "../metaInfo/schemaReaders.ts";
import { inSchemaOf } from "../schema-compare/inSchemaOf.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import { cloneDatabase } from "./cloneDatabase.ts";
import type { ChosenTable, ClonePart, NewDatabase } from "./cloneTypes.ts";
import { removeDatabase } from "./removeDatabase.ts";

/**
 * Compares UTF-16 units instead of using a locale, so the order is the same on every machine.
 */
const byName = (one: { name: string }, other: { name: string }): number => (one.name < other.name ? -1 : 1);

/**
 * Opens a session of its own for each call, so the schema is read as others see it at that moment
 * and not through the clone's sessions.
 */
async function schemaIn(target: Target): Promise<DatabaseSchema> {
    const session = await openEngineSession(target, () => {});
    const schema = await schemaReaders[target.connection.engine](askSession(session));
    await session.close();
    return schema;
}

/**
 * Makes two schemas comparable regardless of the order in which their objects are listed, since
 * toEqual ignores the order of properties. The signature in the key keeps overloaded functions
 * apart, which would otherwise overwrite each other.
 */
async function structure(target: Target): Promise<unknown> {
    const { objects, options } = await schemaIn(target);
    return {
        options,
        objects: Object.fromEntries(
            objects.map((object) => [
                `${object.kind} ${object.schema}.${object.name}(${object.signature})`,
                // Indexes that were created later are listed after the others.
                "indexes" in object ? { ...object, indexes: object.indexes.toSorted(byName) } : object,
            ]),
        ),
    };
}

/**
 * Without any of these, clone copies all tables with their rows but without rights, to the usual
 * server, and is never cancelled.
 */
interface Given {
    /**
     * Tables that aren't named here are copied with their rows.
     */
    tables?: ChosenTable[];
    signal?: AbortSignal;
    withRights?: boolean;
    /** The connection for the copy, if the usual login isn't meant. */
    server?: Target;
    /**
     * The parts that cloneDatabase sends itself are awaited, so whatever a test does here is
     * finished before the clone goes on.
     */
    onPart?: (part: ClonePart) => Promise<unknown> | void;
}

/**
 * Calls cloneDatabase directly, without a separate process, and adds the parts and the address of
 * the copy to its outcome.
 */
async function clone(source: Target, name: string, { tables = [], signal, withRights = false, server, onPart }: Given = {}) {
    const parts: ClonePart[] = [];
    const copy: NewDatabase = { server: server ?? serverOf(source.connection.engine), name };
    const outcome = await cloneDatabase(
        { source, copy, tables, withRights },
        async (part) => {
            // Recorded before onPart runs, so the part is in the list even if onPart fails.
            parts.push(part);
            await onPart?.(part);
        },
        signal ?? new AbortController().signal,
    );
    // The target uses the usual login, even if the copy was made with the one in server. If the
    // clone rejects, the collected parts are lost, so a test that needs them then has to gather
    // them through onPart.
    return { ...outcome, parts, target: within(source.connection.engine, name) };
}

/**
 * Gives one text for each checked table with a difference, such as "log: 1 row in the original".
 * The list is also empty if no table was checked at all.
 */
const differences = (parts: readonly ClonePart[]): string[] =>
    parts.flatMap((part) => (part.is === "checked" && part.check.difference ? `${part.table.name}: ${part.check.difference}` : []));

test.each(testedEngines)("a clone has the structure, the rows and the numbers of its original: %s", async (engine) => {
    const { texts, exact, next } = filled[engine]!;
    const source = await original(engine, "filled", texts);
    const { notes, parts, target } = await clone(source, nameOf(engine, "filled_copy"));
    expect(notes).toEqual([]);
    expect(differences(parts)).toEqual([]);
    expect(await structure(target)).toEqual(await structure(source));
    for (const question of exact) {
        expect(await ask(target, question), question).toEqual(await ask(source, question));
    }
    for (const question of next) {
        // Each of these questions is a list of statements. They run in the original too, so both
        // sides have gone through the same changes when the answers are compared. They come after
        // the exact questions, which therefore see both databases as the clone left them.
        expect(await ask(target, ...question), question[0]).toEqual(await ask(source, ...question));
    }
});

/**
 * Both orders and the view depend on customer, while log stands alone. So leaving out customer
 * affects other objects, and log can change without consequences. The name Zoë also takes a
 * character beyond ASCII through the copy.
 */
const shop = [
    "create table customer (id int primary key, name varchar(20))",
    "create table orders (id int primary key, customer int, foreign key (customer) references customer (id))",
    "create table log (id int primary key)",
    "create view named as select name from customer",
    "insert into customer values (1, 'Ada'), (2, 'Zoë')",
    "insert into orders values (1, 1), (2, 2)",
    "insert into log values (1)",
];
const schemaOf = (engine: EngineId): string => (engine === "pgsql" ? "public" : "");

test.each(testedEngines)("a table can be copied without its rows, or left out with the objects that need it: %s", async (engine) => {
    const source = await original(engine, "shop", shop);
    const schema = schemaOf(engine);
    // The table orders isn't mentioned, so it comes with its rows although the table it refers to
    // is left out.
    const { notes, parts, target } = await clone(source, nameOf(engine, "shop_part"), {
        tables: [
            { schema, name: "log", take: "structure" },
            { schema, name: "customer", take: "nothing" },
        ],
    });
    // Without a schema, the name stands alone: "orders" instead of "public.orders".
    const path = (name: string): string => [schema, name].filter(Boolean).join(".");
    // The complete list is compared, so an additional note or another order fails too.
    expect(notes).toEqual([
        // SQLite doesn't report what a view needs, and accepts a view whose tables don't exist.
        ...(engine === "sqlite" ? [] : [`The view ${path("named")} is left out, because it needs a table that is left out.`]),
        `The table ${path("orders")} refers to a table that is left out, so the copy doesn't have this foreign key.`,
    ]);
    // The original of log has one row and its copy none. This is no difference, because
    // cloneDatabase tells the check that these rows weren't copied.
    expect(differences(parts)).toEqual([]);
    expect(await ask(target, "select (select count(*) from log), (select count(*) from orders)")).toEqual([["0", "2"]]);
    // The pattern ties the failure to this table, so that a lost connection, for example, doesn't
    // pass for a missing table.
    await expect(ask(target, "select * from customer")).rejects.toThrow(/customer/);
});

test.each(testedEngines)("a cancelled clone can be removed completely, and nothing changes if the name is taken: %s", async (engine) => {
    const source = await original(engine, "kept", shop);
    const name = nameOf(engine, "kept_copy");
    const cancelled = new AbortController();
    // The first "copying" part is sent before any row is read. At this point the new database and
    // its tables exist, so the cancelled clone leaves something to remove.
    const cancelAtRows = (part: ClonePart): void => void (part.is === "copying" && cancelled.abort());
    await expect(clone(source, name, { signal: cancelled.signal, onPart: cancelAtRows })).rejects.toThrow();
    // cloneDatabase doesn't remove an incomplete copy when it rejects. This is up to its caller,
    // here the test.
    await removeDatabase({ server: serverOf(engine), name });
    // Even a question without tables has to fail, because there is no database left to connect to.
    await expect(ask(within(engine, name), "select 1")).rejects.toThrow();
    // The user may already have removed the copy by hand.
    expect(await removeDatabase({ server: serverOf(engine), name })).toBe(true);

    const parts: ClonePart[] = [];
    // The name for the copy is that of the original itself, so a clone that overwrote an existing
    // database would destroy its own source.
    await expect(clone(source, nameOf(engine, "kept"), { onPart: (part) => void parts.push(part) })).rejects.toThrow(/already|exists/);
    // No "made" part means that the clone created nothing, so a caller can tell that the database
    // with this name isn't the clone's.
    expect(parts.map(({ is }) => is)).not.toContain("made");
    if (engine !== "sqlite") {
        // A clone that has only started to create its database has no tables.
        expect(await removeDatabase({ server: serverOf(engine), name: nameOf(engine, "kept"), mustBeEmpty: true })).toBe(false);
    }
    // Neither the refused clone nor the refused removal has touched the two rows.
    expect(await ask(source, "select count(*) from orders")).toEqual([["2"]]);
});

// The changes are timed to tell the two promises apart: those in the original must stay invisible,
// and those in the copy must be found.
test.runIf(hasPostgresql)("the check finds a row that has changed, and the clone is a snapshot of one moment", async () => {
    const source = await original("pgsql", "moment", shop);
    const copy = within("pgsql", "moment_copy");
    const { parts } = await clone(source, "moment_copy", {
        async onPart(part) {
            if (part.is === "made") {
                // The snapshot is older than the new database, so neither the second row of log
                // nor the name "other" may reach the copy.
                await ask(source, "insert into log values (2)", "update customer set name = 'other'");
            } else if (part.is === "step" && part.step === "checking") {
                // The rows are complete by now. The update keeps the number of rows in customer
                // and changes only a value, while the delete changes the number in log.
                await ask(copy, "update customer set name = 'Zoe' where id = 2", "delete from log");
            }
        },
    });
    // By now the original's log has two rows. That the message speaks of one shows that the check
    // compares with the snapshot too, and not with the current rows.
    expect(differences(parts).toSorted()).toEqual(["customer: Same number of rows, but different values", "log: 1 row in the original"]);
    expect(await ask(copy, "select name from customer order by id")).toEqual([["Ada"], ["Zoe"]]);
});

test.runIf(testedEngines.includes("mysql") && !onMysql)("the history of MariaDB's rows is copied", async () => {
    // The two tables cover both ways to declare versioning: price has implicit period columns, own
    // names them itself. The only row of own is deleted, so it exists in the history alone.
    const source = await original("mysql", "versioned", [
        "create table price (id int primary key, net int) with system versioning",
        "create table own (id int, a timestamp(6) as row start, b timestamp(6) as row end, period for system_time (a, b)) with system versioning",
        "insert into price values (1, 5), (2, 6)",
        "update price set net = 7 where id = 1",
        "insert into own (id) values (1)",
        "delete from own",
    ]);
    const { notes, parts, target } = await clone(source, "versioned_copy");
    expect([notes, differences(parts)]).toEqual([[], []]);
    // The implicit columns aren't part of *, so they are named. The first question gives three
    // rows: 1 with net 5 and with net 7, and 2 with net 6. Since id 1 occurs twice, row_end has to
    // settle the order.
    for (const question of [
        "select *, row_start, row_end from price for system_time all order by id, row_end",
        "select * from own for system_time all",
    ]) {
        expect(await ask(target, question)).toEqual(await ask(source, question));
    }
});

test.each(testedEngines.filter((engine) => engine !== "sqlite"))(
    "others can alter tables while the clone runs, and rows that are missing because of that are reported: %s",
    async (engine) => {
        // Each table meets a different fate: a loses its key during the copying, b disappears
        // before the check, dropped disappears before its rows are read, and reloaded gets other
        // rows.
        const source = await original(engine, "altered", [
            "create table a (id int primary key)",
            "create table b (id int)",
            "create table dropped (id int)",
            "create table reloaded (id int)",
            "insert into a values (1)",
            "insert into reloaded values (1)",
        ]);
        // The clone waits for onPart. If the clone still held a lock on the table, a statement
        // without a time limit would wait for the clone in turn, and neither would ever end. With
        // the limit, the test fails after about a second instead.
        const patience = engine === "pgsql" ? "set lock_timeout = '1s'" : "set lock_wait_timeout = 1";
        // A slow clone reports several times that it copies a table.
        let altering: Promise<unknown> | undefined;
        // The schema has been read before "made", so the clone still expects all four tables. The
        // assignment with ??= alters the table only once, because dropping the key a second time
        // would fail.
        const { parts } = await clone(source, "altered_copy", {
            onPart: (part) =>
                part.is === "made"
                    ? ask(source, "drop table dropped", "truncate table reloaded", "insert into reloaded values (2)")
                    : part.is === "copying" && part.table.name === "b" && part.state === "copying"
                      ? (altering ??= ask(
                            source,
                            patience,
                            `alter table a drop ${engine === "pgsql" ? "constraint a_pkey" : "primary key"}`,
                        ))
                      : part.is === "step" && part.step === "checking"
                        ? ask(source, "drop table b")
                        : undefined,
        });
        // A table that no longer exists is reported as checked as well, instead of ending the
        // clone.
        expect(parts.filter(({ is }) => is === "checked")).toHaveLength(4);
        // Engines word the difference of reloaded in their own way, so only its presence is
        // required. Further differences are tolerated.
        expect(differences(parts)).toEqual(
            expect.arrayContaining([
                expect.stringMatching(/^b: The original can't be compared: .*b/),
                expect.stringMatching(/^dropped: Its rows couldn't be copied: .*dropped/),
                expect.stringMatching(/^reloaded: /),
            ]),
        );
    },
);

/**
 * An SQL expression for a text of 9 million characters. One repetition is a'é, which takes 4 bytes
 * in UTF-8, so the value has 12 million bytes. The quote would also need escaping inside a
 * statement.
 */
const long = "repeat('a''é', 3000000)";
/**
 * The check of table a reads b through a function whose body is a mere string. Sorting by foreign
 * keys can't see this need, so the rows of a are only accepted when the clone tries them again
 * after b.
 */
const limits: [engine: EngineId, texts: string[]][] = [
    // The original's session is idle while the copy gets its structure, and the first table needs the rows of the second one.
    [
        "pgsql",
        [
            "create table b (id int)",
            "create function has(int) returns bool language plpgsql as 'begin return exists (select from b where id = $1); end'",
            "create table a (id int check (has(id)))",
            "insert into b values (1)",
            "insert into a values (1)",
            "alter database limited set idle_in_transaction_session_timeout = '1s'",
        ],
    ],
    // In a statement, each of these values would be longer than the server's limit.
    [
        "mysql",
        [
            "create table a (id int, bytes longblob, written longtext character set utf8mb4)",
            `insert into a values (1, repeat(x'00ff', 5000000), 'short'), (2, null, ${long}), (3, 'short', ${long})`,
        ],
    ],
];

test.each(limits.filter(([engine]) => testedEngines.includes(engine)))(
    "a clone isn't stopped by the server's limits: %s",
    async (engine, texts) => {
        const source = await original(engine, "limited", texts);
        const { notes, parts, target } = await clone(source, "limited_copy", {
            // The pause of 1.5 seconds exceeds the limit of one second that the database sets for
            // sessions that are idle in a transaction.
            onPart: (part) => (part.is === "step" && part.step === "rows" ? wait(1500) : undefined),
        });
        expect([notes, differences(parts)]).toEqual([[], []]);
        // The hashes compare the long values without sending millions of bytes to the test. The
        // null in bytes remains null.
        const question = engine === "mysql" ? "select id, sha2(bytes, 256), sha2(written, 256) from a order by id" : "select * from a";
        expect(await ask(target, question)).toEqual(await ask(source, question));
    },
);

test.runIf(hasPostgresql)("a view in the copy calls the same built-in function, even if the user has one with its name", async () => {
    // The view is created first, so its concat is the built-in one. In the copy, the function may
    // exist before the view. Its parameters fit two texts exactly, so a call without a schema
    // could then choose it and give "b" instead of "ab".
    const source = await original("pgsql", "own_concat", [
        "create view v as select concat('a'::text, 'b'::text)",
        "create function concat(text, text) returns text immutable language sql as 'select $2'",
    ]);
    const { target } = await clone(source, "own_concat_copy");
    expect(await ask(target, "select * from v")).toEqual([["ab"]]);
});

test.runIf(hasPostgresql)("rights are copied on request, and missing rights are reported before anything is created", async () => {
    // The role copyist may create databases but can't read log, which belongs to copy_clerk. Roles
    // belong to the whole server, so the copy can use the same ones.
    const source = await original("pgsql", "guarded", [
        ...shop,
        "create role copyist login createdb",
        "create role copy_clerk",
        "grant select on customer, orders to copyist",
        "grant update (name) on customer to copy_clerk with grant option",
        "alter table log owner to copy_clerk",
        "alter default privileges grant select on tables to copy_clerk",
        "create function secret() returns int language sql as 'select 1'",
        "revoke execute on function secret from public",
        'alter database guarded set search_path = public, "$user"',
        "alter database guarded set work_mem = '5MB'",
        "comment on database guarded is 'it''s ours'",
    ]);
    const { notes, target } = await clone(source, "guarded_copy", { withRights: true });
    expect(notes).toEqual([]);
    // Two of the four answers have to be false: copyist had no right on log, and the right to
    // execute secret was taken from public. A copy with the usual default rights would let
    // copy_clerk execute it.
    const rights = `select has_table_privilege('copyist', 'orders', 'select'), has_table_privilege('copyist', 'log', 'select'),
        has_column_privilege('copy_clerk', 'customer', 'name', 'update with grant option'), has_function_privilege('copy_clerk', 'secret()', 'execute')`;
    expect(await ask(target, rights)).toEqual([["true", "false", "true", "false"]]);
    const owner = `select relowner::regrole::text, has_table_privilege('copy_clerk', 'later', 'select') from pg_class where relname = 'log'`;
    // The table later is created only after the clone, so copy_clerk can read it only if the
    // default privileges were copied too.
    expect(await ask(target, "create table later (id int)", owner)).toEqual([["copy_clerk", "true"]]);
    const own = `select current_setting('search_path'), current_setting('work_mem'), shobj_description(oid, 'pg_database')
        from pg_database where datname = current_database()`;
    expect(await ask(target, own)).toEqual([['public, "$user"', "5MB", "it's ours"]]);

    const reader = { ...source, connection: { ...source.connection, user: "copyist" } };
    // The rows of log would be missing without the right to read them, so the clone refuses before
    // it creates the database. The next question confirms that none was left behind.
    await expect(clone(reader, "guarded_again")).rejects.toThrow("Your login may not read all rows of public.log.");
    expect(await ask(source, "select 1 from pg_database where datname = 'guarded_again'")).toEqual([]);

    // A login often has rights on all tables, but none on sequences.
    await ask(
        source,
        "grant select on all tables in schema public to copyist",
        "create table numbered (id serial, size int)",
        "create extension pg_stat_statements",
    );
    // A grant on all tables covers only those that exist at that time. The table numbered was
    // created afterwards and needs its own grant, while its sequence deliberately gets none.
    await ask(source, "insert into numbered (size) values (1), (2)", "grant select on numbered to copyist");
    // The copy is made with the restricted login as well, which connects to the database postgres
    // because the new one doesn't exist yet.
    const again = await clone(reader, "guarded_again", {
        server: { ...reader, connection: { ...reader.connection, database: "postgres" } },
    });
    expect(again.notes).toEqual(
        expect.arrayContaining([
            expect.stringMatching(/^Your login may not read .*numbered_id_seq/),
            expect.stringMatching(/^The extension "pg_stat_statements" couldn't be created: permission denied/),
        ]),
    );
    // The login couldn't read the sequence, yet the next number is 3. If the sequence started
    // anew, it would give 1, which the copied rows already use.
    expect(await ask(again.target, "insert into numbered (size) values (3) returning id")).toEqual([["3"]]);
});

test.runIf(testedEngines.includes("mysql"))(
    "events of MariaDB are disabled in the copy, and objects that the login can't see are reported",
    async () => {
        // Users belong to the server and outlive a database, so one from an earlier run may still
        // exist. In the grant, the backslash makes the underscore literal, which would otherwise
        // match any character.
        const source = await original("mysql", "with_event", [
            "create table a (id int)",
            "create event tidy on schedule every 1 day starts '2030-01-01 00:00:00' do delete from a",
            "drop user if exists event_reader@localhost",
            "create user event_reader@localhost",
            "grant select, event on `with\\_event`.* to event_reader@localhost",
        ]);
        const { notes, target } = await clone({ ...source, connection: { ...source.connection, user: "event_reader" } }, "with_event_copy");
        expect(notes).toEqual([
            "The event tidy is disabled in the copy, so that it doesn't run twice. To enable it: ALTER EVENT tidy ENABLE",
            "Your login isn't allowed to see all triggers or routines. If there are others, they are left out.",
        ]);
        expect(await ask(target, "select status from information_schema.events where event_schema = database()")).toEqual([["DISABLED"]]);
        // A script that makes the original like its clone must not disable them there.
        const [schema, copied] = [await schemaIn(source), await schemaIn(target)];
        // The event's status differs between the two schemas at this point, and the result still
        // has to equal the objects of the original.
        expect(inSchemaOf(schema, copied).objects).toEqual(schema.objects);
    },
);

test.runIf(testedEngines.includes("mysql"))("rights on a database of MariaDB and its routines come along", async () => {
    // The prepared texts hide the database name in strings. Only clean names our_rights itself.
    // The name our_rights_2 in clean_other merely starts the same way and must not cause a note.
    const source = await original("mysql", "our_rights", [
        "create procedure count_all() select 1",
        "create procedure clean() begin prepare built from 'delete from our_rights.log'; execute built; end",
        "create procedure clean_other() begin prepare built from 'delete from our_rights_2.log'; execute built; end",
        "drop user if exists copy_reader@localhost",
        "create user copy_reader@localhost",
        "grant select on `our\\_rights`.* to copy_reader@localhost",
        "grant execute on procedure our_rights.count_all to copy_reader@localhost",
        "drop role if exists copy_role",
        "create role copy_role",
        "grant insert on our_rights.* to copy_role",
        "grant execute on procedure our_rights.count_all to copy_role",
    ]);
    const { notes } = await clone(source, "our_copy", { withRights: true });
    expect(notes).toEqual(["The procedure clean names the database our_rights, so it may still use the original."]);
    // Grants are kept for the whole server, so those on the copy show up when the original is
    // asked. The user's older grants are listed too, therefore only the new ones are required.
    expect((await ask(source, "show grants for copy_reader@localhost")).flat()).toEqual(
        expect.arrayContaining([
            "GRANT SELECT ON `our_copy`.* TO `copy_reader`@`localhost`",
            "GRANT EXECUTE ON PROCEDURE `our_copy`.`count_all` TO `copy_reader`@`localhost`",
        ]),
    );
});
