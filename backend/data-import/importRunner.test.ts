/*
 * Runs `runImport` against real databases: a SQLite file in a temporary folder, and PostgreSQL and
 * MySQL or MariaDB if a server is there. Most tests create a table with `run`, import rows through
 * `load`, and read the table back. `load` also compares the import's own report with the number of
 * rows in the table, after success and failure alike. The tests of an engine share one database
 * that isn't emptied in between, so they use different table names. An exception is `products`,
 * which the first test creates and a later one locks.
 */
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { connect, createServer, type AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { engineIds, type EngineId } from "../../language/engines.ts";
import { databaseServer, onMysql } from "../../tools/databaseServers.ts";
import { exactValues } from "../../tools/exactValues.ts";
import { autumnZone } from "../../tools/mysql.ts";
import { realTypes } from "../../tools/realTypes.ts";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";
import { engineTypes } from "../cross-engine/engineTypes.ts";
import type { Target } from "../connections/savedConnection.ts";
import { askSession } from "../metaInfo/askSession.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import { typesTogether } from "../../src/data-import/importPlan.ts";
import { runImport } from "./importRunner.ts";
import type { ImportColumn, ImportOptions, ImportOutcome, ImportProgress, LeftOutRow, RowSource } from "./importTypes.ts";
import { offeredTypes } from "./newColumnTypes.ts";
import type { GuessedColumn } from "./requests.ts";

/**
 * Either server may be missing. Its engine then gets no entry in `connections`, and
 * `describe.each` makes no tests for it. SQLite needs no server, so its tests run in any case.
 */
const [postgresql, mariadb] = await Promise.all([databaseServer("postgresql"), databaseServer("mariadb")]);
const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
const file = join(folder, "import.db");
new DatabaseSync(file).close();
afterAll(() => rmSync(folder, { recursive: true }));

const connections: Partial<Record<EngineId, Partial<Target["connection"]>>> = {
    ...(postgresql && { pgsql: { host: "127.0.0.1", port: postgresql.port, user: "postgres", database: "importing" } }),
    ...(mariadb && { mysql: { host: "127.0.0.1", port: mariadb.port, user: "root", database: "importing" } }),
    sqlite: { file },
};
/**
 * Only PostgreSQL's tables are in a schema of their own. For the other engines, `path` returns the
 * bare name of the table.
 */
const schemas: Partial<Record<EngineId, string>> = { pgsql: "importing" };

type Values = (string | null)[][];

/** Converts a text so that two texts for the same value of a type are equal. */
function sameFor(type: CanonicalType, text: string | null): unknown {
    // Zeros at the end of a fraction don't count: "1.500" becomes "1.5", and "2.000" first becomes
    // "2." and then "2". Without a point nothing is cut, so "100" stays as it is.
    const plain = text?.replace(/(\.\d*?)0+(?=\D*$)/, "$1").replace(/\.(?=\D*$)/, "");
    switch (type.kind) {
        case "boolean":
            return text === "true" || text === "1";
        case "float":
            // As a 32-bit number, "0.1" may come back with more digits, such as
            // "0.10000000149011612". Rounding both to the nearest 32-bit value makes them equal.
            return type.bits === 32 ? Math.fround(Number(text)) : Number(text);
        case "decimal":
        case "time":
            return plain;
        case "timestamp": {
            // MySQL returns times in the session's time zone.
            const [, clock = "", fraction, zone = "+00"] = /^(.*?)(\.\d+)? ?([-+]\d\d(?::\d\d)?)?$/.exec(plain ?? "") ?? [];
            // `Date.parse` keeps only milliseconds, so the fraction is compared as a text and only
            // the rest is converted to UTC. The zone needs its minutes: "+02" is padded to
            // "+02:00", while "+05:30" already has six characters.
            return type.hasZone ? `${Date.parse(`${clock.replace(" ", "T")}${zone.padEnd(6, ":00")}`)}${fraction}` : plain;
        }
        case "json":
            // Unless the type keeps the text as it is, a database may return JSON with other
            // spaces. Parsing and writing it again removes that difference.
            return type.isVerbatim ? text : JSON.stringify(JSON.parse(text ?? ""));
        case "text":
            // A column of fixed length may fill up its values with spaces, which aren't part of
            // the value.
            return type.isFixed ? text?.trimEnd() : text;
        default:
            return text;
    }
}

/** Yields rows in blocks, as a file reader does. */
async function* sourceOf(rows: Values, inBlock = 7, leftOut: LeftOutRow[] = []): RowSource {
    for (let at = 0; at < rows.length; at += inBlock) {
        const block = rows.slice(at, at + inBlock);
        yield { lines: block.map((_, row) => at + row + 2), rows: block, leftOut: at === 0 ? leftOut : [] };
        // Lets timers and sockets have their turn between two blocks, as they would while a real
        // file is read. Without it, all blocks could follow each other without a pause.
        await new Promise(setImmediate);
    }
}

/** Fails halfway, as if the disk had been removed. */
async function* breaking(): RowSource {
    // The error is thrown only when the import asks for more after a complete block of 25,000
    // rows, so it can't be noticed before the new table has been asked for and rows have been
    // handed over.
    yield* sourceOf(
        Array.from({ length: 25_000 }, (_, at) => [String(at), "é"]),
        25_000,
    );
    throw new Error("The file is gone.");
}

/**
 * The defaults break no rule of the table `again`: several rows may have NULL in a unique column,
 * and a size of 1 passes its check for less than 10.
 */
const stockRow = (id: number, code: string | null = null, size = "1"): Values[number] => [String(id), code, size];

describe.each(Object.keys(connections) as EngineId[])("imports into %s", (engine) => {
    const target: Target = { connection: { id: engine, name: engine, engine, tls: "off", ...connections[engine] }, secrets: {} };
    const schema = schemas[engine] ?? "";

    // Runs the statements one after another in a single new session, and returns the rows of the
    // last one. A setting such as `set time_zone` therefore holds for the later statements of the
    // same call, but not for the next call. Bytes are returned as hexadecimal digits, so that they
    // can be compared as texts.
    async function run(...statements: string[]): Promise<Values> {
        const session = await openEngineSession(target, () => {});
        let rows: unknown[][] = [];
        for (const text of statements) {
            rows = await askSession(session)({ text });
        }
        await session.close();
        return rows.map((row) =>
            row.map((cell) => (cell instanceof Uint8Array ? Buffer.from(cell).toString("hex") : (cell as string | null))),
        );
    }

    const path = (table: string): string => (schema ? `${schema}.${table}` : table);

    // A table that doesn't exist counts as 0 rows. `load` can therefore subtract the counts before
    // and after an import that creates its table, or that drops it again.
    const countOf = (table: string): Promise<number> =>
        run(`select count(*) from ${path(table)}`).then(
            ([[count] = []]) => Number(count),
            () => 0,
        );

    /** However an import ends, its report matches what is in the table. */
    async function load(
        table: string,
        columns: ImportColumn[],
        source: RowSource,
        {
            isNew = false,
            isLocked = false,
            signal = new AbortController().signal,
            ...options
        }: Partial<ImportOptions> & { isNew?: boolean; isLocked?: boolean; signal?: AbortSignal } = {},
    ): Promise<ImportOutcome & { rows: LeftOutRow[] }> {
        const rows: LeftOutRow[] = [];
        let told: ImportProgress | undefined;
        // If another session has locked the table, counting its rows could wait for that lock too,
        // and the test would never get to the import. Both counts are left out then.
        const before = isLocked ? 0 : await countOf(table);
        try {
            const outcome = await runImport(
                { target, schema, table, isNew },
                columns,
                source,
                { stopsAtBadRow: false, ...options },
                async (progress) => {
                    // Each report contains only the rows left out since the one before, so they
                    // are collected here. Of `told`, only the last report matters, since it
                    // describes how the import ended.
                    rows.push(...progress.leftOut);
                    told = progress;
                },
                signal,
            );
            // `remains` tells what a failed import has left behind, so it must not be there after
            // a successful one.
            expect(told).not.toHaveProperty("remains");
            return { ...outcome, rows };
        } catch (error) {
            // Even an import that is cancelled before its first row must have made a report.
            // Otherwise `told` is undefined, and this line itself fails.
            const { written, remains } = told!;
            // Rows can stay where nothing can be undone, as in a table without transactions. The
            // report must then say so with the right number: "1 row of the import is still in
            // plain", but "2 rows of the import are still in plain".
            const stay =
                written > 0
                    ? `${written} ${written === 1 ? "row of the import is still" : "rows of the import are still"} in ${table}`
                    : "";
            // A text only has to be contained in the message. If no row stays, `stay` is empty,
            // and one of the three patterns must match instead.
            expect(remains).toMatch(stay || /has been removed again\.$|is unchanged\.$|^Nothing was imported\.$/);
            throw error;
        } finally {
            // Runs whether the import succeeded or not. The table must have grown by exactly the
            // last reported `written`, so an import that was undone must report 0 at the end, even
            // if it had reported more before.
            if (!isLocked) {
                expect((await countOf(table)) - before).toBe(told!.written);
            }
        }
    }

    beforeAll(async () => {
        // The database `importing` doesn't exist yet, so it is created from a session in one that
        // does. SQLite has no entry here, as its file is the database.
        const usual = { pgsql: "postgres", mysql: "test" }[engine as string];
        if (usual) {
            const session = await openEngineSession({ ...target, connection: { ...target.connection, database: usual } }, () => {});
            // In MySQL, the new database uses latin1, which has no "数". The test that stores this
            // character in a new table can pass only if the import doesn't rely on the database's
            // default.
            await askSession(session)({ text: `create database importing${engine === "mysql" ? " character set latin1" : ""}` });
            await session.close();
        }
        if (schema) {
            await run(`create schema ${schema}`);
        }
    });

    test("rows that the server refuses are left out with their line, column, value and reason, and all others are imported", async () => {
        await run(
            `create table ${path("products")} (id int primary key)`,
            `insert into ${path("products")} values (1), (2)`,
            `create table ${path("stock")} (id int primary key, product_id int references ${path("products")} (id), quantity int not null, code varchar(3) unique, constraint quantity_positive check (quantity > 0))`,
        );
        const columns: ImportColumn[] = [
            { name: "id", type: { kind: "integer", bits: 32 } },
            { name: "product_id", type: { kind: "integer", bits: 32 } },
            { name: "quantity", type: { kind: "integer", bits: 32 } },
            { name: "code", type: { kind: "text", length: 3 } },
        ];
        // Each of these rows would be accepted. The changes below then give single rows one
        // problem each: index 40 repeats the id of index 3, and index 99 the code of index 70.
        const rows: Values = Array.from({ length: 100 }, (_, at) => [String(at), "1", "5", null]);
        rows[10] = ["10", "9417", "5", null];
        rows[11] = ["11", "9417", "5", null];
        rows[40] = ["3", "2", "5", null];
        rows[60] = ["60", "2", "-3", null];
        rows[61] = ["61", "2", null, null];
        rows[70] = ["70", "2", "1", "abc"];
        rows[99] = ["99", "2", "1", "abc"];
        const misfit = { line: 500, column: "quantity", value: "12 pcs", why: "Not a whole number" };
        const outcome = await load("stock", columns, sourceOf(rows, 30, [misfit]));
        expect(outcome.rows).toEqual([
            misfit,
            { line: 12, column: "product_id", value: "9417", why: "products has no row with this product_id" },
            { line: 13, column: "product_id", value: "9417", why: "products has no row with this product_id" },
            { line: 42, column: "id", value: "3", why: "A row with this id already exists" },
            // Only PostgreSQL reports the values that break a check.
            { line: 62, ...(engine === "pgsql" && { column: "quantity", value: "-3" }), why: "Breaks the check quantity_positive" },
            { line: 63, column: "quantity", why: "Must not be NULL" },
            { line: 101, column: "code", value: "abc", why: "A row with this code already exists" },
        ]);
        // The server refuses 6 of the 100 rows, so 94 are written. `leftOut` is 7 because it
        // includes the misfit, which never was one of the 100. The highest id is 98, since the row
        // with 99 repeats a code.
        expect(outcome).toMatchObject({ written: 94, leftOut: 7 });
        expect(await run(`select count(*), max(id) from ${path("stock")}`)).toEqual([["94", "98"]]);
    });

    const all: ImportColumn[] = [
        { name: "id", type: { kind: "integer", bits: 32 } },
        { name: 'odd "name', type: { kind: "text", length: 2 } },
    ];
    const many: Values = Array.from({ length: 5000 }, (_, at) => [String(at), at === 4000 ? "too long" : "数"]);
    const isThere = (table: string): Promise<boolean> =>
        run(`select 1 from ${path(table)}`).then(
            () => true,
            () => false,
        );

    test("a new table stores every character, and is dropped if a bad row or the user ends the import", async () => {
        const rows = many.with(4000, ["4000", "é"]);
        expect(await load("fresh", all, sourceOf(rows, 700), { isNew: true })).toMatchObject({ written: 5000, leftOut: 0 });
        expect(await run(`select * from ${path("fresh")} where id >= 3999 and id < 4001 order by id`)).toEqual([rows[3999], rows[4000]]);

        // SQLite itself doesn't enforce the length of a text column, so "too long" can't be relied
        // on as a bad row there.
        if (engine !== "sqlite") {
            await expect(load("gone", all, sourceOf(many, 700), { isNew: true, stopsAtBadRow: true })).rejects.toThrow(/^Line 4,002/);
            expect(await isThere("gone")).toBe(false);
        }
        const cancelled = new AbortController();
        async function* cancelling(): RowSource {
            for await (const block of sourceOf(rows, 700)) {
                yield block;
                if (block.lines[0]! > 3000) {
                    cancelled.abort();
                }
            }
        }
        await expect(load("gone", all, cancelling(), { isNew: true, signal: cancelled.signal })).rejects.toThrow("aborted");
        // Here the signal is aborted before the import begins, so there may be no table to drop
        // yet. The result must be the same.
        await expect(load("gone", all, sourceOf(rows), { isNew: true, signal: AbortSignal.abort() })).rejects.toThrow("aborted");
        expect(await isThere("gone")).toBe(false);
    });

    test("a new table can have 300 columns for short texts", async () => {
        const guesses = Array.from({ length: 300 }, (_, at): GuessedColumn => ({
            name: `c${at}`,
            type: { kind: "text", length: 20, unit: "utf16" },
            empty: "null",
            hasEmpty: false,
        }));
        // All columns are passed at once, since they share one row. MySQL allows 65,535 bytes for
        // it: with up to 4 bytes per character, 300 columns of 20 characters need 24,000, but 300
        // columns of 255 would need 306,000.
        const offered = offeredTypes(engine, typesTogether(engine, guesses));
        const columns = guesses.map(({ name }, at) => ({ name, type: offered[at]![0]!.type }));
        expect(await load("broad", columns, sourceOf([columns.map(() => "x".repeat(20))]), { isNew: true })).toMatchObject({ written: 1 });
    });

    test.each(engineIds)("all values of %s fit into new tables and come back unchanged", async (other) => {
        const types = realTypes[other].map(({ type, values }, at) => ({
            name: `c${at}`,
            type: engineTypes[other].toCanonical(type),
            values,
        }));
        const count = Math.max(...types.map(({ values }) => values.length));
        // The types have different numbers of sample values. Shorter columns are filled up with
        // NULL, so that each value of the longest one gets a row.
        const rows: Values = Array.from({ length: count }, (_, row) => types.map(({ values }) => values[row] ?? null));
        const table = `from_${other}`;
        expect(await load(table, types, sourceOf(rows), { isNew: true })).toMatchObject({ written: count, rows: [] });
        const back = await run(`select * from ${path(table)}`);
        const changed = rows.flatMap((row, at) =>
            row.flatMap((value, column) => {
                const { type } = types[column]!;
                const there = back[at]![column]!;
                // NULL is skipped, as it may only fill up a column. Differences are collected as
                // texts instead of failing at the first one, so that a failure lists every type
                // and value that has changed.
                return value === null || sameFor(type, value) === sameFor(type, there)
                    ? []
                    : `${realTypes[other][column]!.type}: ${value.slice(0, 60)} -> ${there?.slice(0, 60)}`;
            }),
        );
        expect(changed).toEqual([]);
    });

    test.runIf(engine !== "sqlite")("a time without a zone is in the connection's time zone", async () => {
        await run(`create table ${path("moments")} (made ${engine === "pgsql" ? "timestamptz" : "timestamp null"})`);
        // Only the import uses this zone. The time without a zone is thus 07:58 at +05:30, which
        // is 02:28 in UTC. The others bring their own zone: 07:58 at +14:00 is 17:58 on the day
        // before, so the last row of the source comes first in the sorted result.
        const here: Target = { ...target, connection: { ...target.connection, timeZone: "+05:30" } };
        await runImport(
            { target: here, schema, table: "moments", isNew: false },
            [{ name: "made", type: { kind: "timestamp", hasZone: true, ...(engine === "mysql" && { endsIn2038: true }) } }],
            sourceOf([
                ["2026-04-03 07:58:00"],
                ["2026-04-03 07:58:00+02:00"],
                ["2026-04-03 07:58:00.5 -08:00"],
                ["2026-04-03 07:58:00+14:00"],
            ]),
            { stopsAtBadRow: true },
            async () => {},
            new AbortController().signal,
        );
        // Both expressions return the time in UTC, so the result doesn't depend on the time zone
        // of the session that reads it.
        const shown = engine === "pgsql" ? "made at time zone 'utc'" : "convert_tz(made, @@session.time_zone, '+00:00')";
        expect(await run(`select ${shown} from ${path("moments")} order by made`)).toEqual([
            ["2026-04-02 17:58:00"],
            ["2026-04-03 02:28:00"],
            ["2026-04-03 05:58:00"],
            // MariaDB cuts off what doesn't fit into the column, and MySQL rounds it.
            [engine === "pgsql" ? "2026-04-03 15:58:00.5" : onMysql ? "2026-04-03 15:58:01" : "2026-04-03 15:58:00"],
        ]);
    });

    test.runIf(engine === "mysql")("times stay apart in the hour when the clocks are set back", async () => {
        await run(...autumnZone, "create table autumn (made timestamp null)");
        const here: Target = { ...target, connection: { ...target.connection, timeZone: "Test/Autumn" } };
        // The two times are an hour apart in UTC. If the import sent them as local times of the
        // session, the hour that the clocks repeat would make them the same.
        await runImport(
            { target: here, schema, table: "autumn", isNew: false },
            [{ name: "made", type: engineTypes.mysql.toCanonical("timestamp") }],
            sourceOf([["1970-01-01 02:30:00+00:00"], ["1970-01-01 03:30:00+00:00"]]),
            { stopsAtBadRow: true },
            async () => {},
            new AbortController().signal,
        );
        // The setting and the query must be in the same call of `run`, since each call opens a
        // session of its own. In UTC, the two times can't be confused.
        expect(await run("set time_zone = '+00:00'", "select made from autumn")).toEqual([
            ["1970-01-01 02:30:00"],
            ["1970-01-01 03:30:00"],
        ]);
    });

    const { values = [], settings = [] } = exactValues[engine]!;
    test("exact values arrive unchanged in an existing table", async () => {
        const select = values.map(([expression], at) => `${expression} as v${at}`).join(", ");
        // With `limit 0`, the table gets the column types of the expressions but no rows. The
        // values then arrive only through the import.
        await run(...settings, `create table ${path("exact")} as select ${select} limit 0`);
        const session = await openEngineSession(target, () => {});
        let types: string[] = [];
        // Runs the query only for the description of its columns: the rows are ignored, and any
        // message fails the test. The types found this way are those that the import gets below.
        await session.run(
            { text: `select * from ${path("exact")}` },
            {
                result(columns) {
                    types = columns.map(({ type }) => type);
                    return { add: () => undefined, end() {} };
                },
                message: ({ text }) => expect.fail(text),
                changed() {},
            },
        );
        await session.close();
        const columns = types.map((type, at) => ({ name: `v${at}`, type: engineTypes[engine].toCanonical(type) }));
        const row = values.map(([, text]) => text);
        expect(await load("exact", columns, sourceOf([row]))).toMatchObject({ written: 1, rows: [] });
        // The settings are made again because this is a new session. They may affect how values
        // are written as text.
        expect(await run(...settings, `select * from ${path("exact")}`)).toEqual([row]);
    });

    test("the database's own numbers continue after the imported ones, and computed columns are left to the database", async () => {
        const made: Partial<Record<EngineId, string[]>> = {
            pgsql: [
                'create sequence importing."Shared"',
                "create table importing.numbered (id int generated always as identity primary key, a serial, f int generated by default as identity (increment by -1), n int default nextval('importing.\"Shared\"'), k int, twice int generated always as (k * 2) stored)",
            ],
            mysql: [
                // MySQL has no sequences.
                ...(onMysql ? [] : ["create sequence shared"]),
                `create table numbered (id int auto_increment primary key, n int${onMysql ? "" : " default nextval(shared)"}, k int, twice int as (k * 2) stored)`,
            ],
            sqlite: ["create table numbered (id integer primary key autoincrement, k int, twice int as (k * 2) stored)"],
        };
        // Creates columns that are numbered in each way the engine has. In PostgreSQL these are
        // two kinds of identity, one of them counting down, a serial column, and a default that
        // takes its number from a sequence with a quoted name.
        await run(...made[engine]!);
        const type = { kind: "integer", bits: 32 } as const;
        const others: Partial<Record<EngineId, string[]>> = { pgsql: ["n", "a", "f"], ...(!onMysql && { mysql: ["n"] }) };
        const numbered = ["id", "k", "twice", ...(others[engine] ?? [])].map((name) => ({ name, type }));
        // The 9 for `twice` is wrong on purpose: the table must contain 8, which it computes from
        // 4. The id 0 is special too, as MySQL normally replaces it by the next number. Values
        // beyond the engine's columns are cut off, so SQLite gets only the first three.
        const rows = [0, 5, 6].map((id) => [String(id), "4", "9", String(id), String(id), String(-1 - id)].slice(0, numbered.length));
        expect(await load("numbered", numbered, sourceOf(rows))).toMatchObject({ written: 3, rows: [], notes: [] });
        // This row gives no number, so the database has to continue after the imported ones.
        // Without that, it could start at 1 and later meet the imported 5. After 6 comes 7, and in
        // the column that counts down, -8 comes after -7.
        await run(`insert into ${path("numbered")} (k) values (7)`);
        expect(await run(`select id, k, twice from ${path("numbered")} order by id`)).toEqual([
            ["0", "4", "8"],
            ["5", "4", "8"],
            ["6", "4", "8"],
            ["7", "7", "14"],
        ]);
        if (engine in others) {
            expect(await run(`select max(n) from ${path("numbered")}`)).toEqual([["7"]]);
        }
        expect(engine === "pgsql" ? await run("select min(f) from importing.numbered") : [["-8"]]).toEqual([["-8"]]);
    });

    const id: ImportColumn = { name: "id", type: { kind: "integer", bits: 32 } };

    test("a cancel near the end either undoes the complete import or comes too late", async () => {
        await run(`create table ${path("late")} (id int)`);
        // The import is cancelled 0 to 11 milliseconds after it has asked for more than its only
        // block, so that the signal arrives at different moments of its last steps. Both endings
        // are allowed. What must hold is checked in `load`: the table grows by 2 rows or by none,
        // just as reported.
        for (let after = 0; after < 12; after++) {
            const cancelled = new AbortController();
            async function* source(): RowSource {
                yield { lines: [1, 2], rows: [["1"], ["2"]], leftOut: [] };
                setTimeout(() => cancelled.abort(), after);
            }
            await load("late", [id], source(), { signal: cancelled.signal }).catch(({ message }: Error) =>
                expect(message).toContain("aborted"),
            );
        }
    });

    test("of a file that was partly imported before, exactly the new rows are added", async () => {
        await run(`create table ${path("again")} (id int primary key, code varchar(9) unique, size int check (size < 10))`);
        const columns: ImportColumn[] = [id, { name: "code", type: { kind: "text", length: 9 } }, { ...id, name: "size" }];
        // The ids and codes that the table should contain by now. They are kept across the calls
        // of `check`, because the table isn't emptied between them.
        const taken = { id: new Set<string | null>(), code: new Set<string | null>() };
        /** Imports the rows, and compares the result with what each row should do. */
        async function check(rows: Values): Promise<void> {
            const refused = rows.flatMap(([number, code, size], at) => {
                // Predicts row by row what a table would do if the rows were inserted singly. The
                // id is looked at before the code, so a row that repeats both is reported for its
                // id. NULL never repeats another code.
                const key = taken.id.has(number!) ? "id" : code !== null && taken.code.has(code!) ? "code" : undefined;
                if (key || Number(size) >= 10) {
                    return [[at + 2, key && `A row with this ${key} already exists`]];
                }
                // Only an accepted row takes its id and code. A refused one has returned above, so
                // a later row can still have them.
                taken.id.add(number!);
                taken.code.add(code!);
                return [];
            });
            const { rows: left } = await load("again", columns, sourceOf(rows, 500));
            // The check has no name of its own, so each database words this message with another
            // one. Only the line is compared then, and undefined stands for the reason on both
            // sides.
            expect(left.map(({ line, why }) => [line, why.includes("check") ? undefined : why])).toEqual(refused);
        }
        await check(Array.from({ length: 1500 }, (_, at) => stockRow(at * 2)));
        const more = Array.from({ length: 3000 }, (_, at) => stockRow(at));
        // The table has the even ids from 0 to 2998. Of the 3,000 ids here, the 1,500 odd ones are
        // new and the others are refused. So are the five rows that are repeated and the second
        // 9000, which makes 1,506.
        await check([...more, ...more.slice(0, 5), stockRow(9000), stockRow(9000)]);
        // Refused rows mustn't influence later ones. The first 9007 fails because its size is 10,
        // so the second is imported with the code "C", and only then is 9008 refused for the same
        // code.
        await check([
            stockRow(1),
            stockRow(9001, "A"),
            stockRow(9002, "A"),
            stockRow(9003, null, "10"),
            stockRow(9004),
            stockRow(9004),
            stockRow(9005, "B"),
            // Only the second row can have the key.
            stockRow(9006, null, "10"),
            stockRow(9006),
            stockRow(9006),
            stockRow(9007, null, "10"),
            stockRow(9007, "C"),
            stockRow(9008, "C"),
        ]);
    });

    test("exactly the rows that refer to missing rows of another table are left out for that reason", async () => {
        await run(`create table ${path("customer")} (id int primary key)`);
        await run(`insert into ${path("customer")} values (1), (2), (3)`);
        await run(`create table ${path("sale")} (id int primary key, buyer int, foreign key (buyer) references ${path("customer")} (id))`);
        const columns: ImportColumn[] = [id, { ...id, name: "buyer" }];
        // The buyers go from 1 to 6, with NULL in every seventh row, and customers exist only for
        // 1 to 3. Index 500 repeats the id 499, but its buyer is 3 (500 % 7), so it is left out
        // for another reason and must not appear among the missing ones.
        const rows = Array.from({ length: 1000 }, (_, at) => [String(at === 500 ? 499 : at), at % 7 === 0 ? null : String(at % 7)]);
        const { written, rows: left } = await load("sale", columns, sourceOf(rows, 300));
        const missing = rows.flatMap(([, buyer], at) => (Number(buyer) > 3 ? [at + 2] : []));
        expect(left.filter(({ why }) => why.includes("customer has no row")).map(({ line }) => line)).toEqual(missing);
        expect(await run(`select count(*) from ${path("sale")}`)).toEqual([[String(written)]]);
        // 428 rows have a buyer from 4 to 6, and one repeats an id. So 429 are left out and 571
        // written, and no row may be lost or counted twice.
        expect(written + left.length).toBe(1000);
    });

    test("rows that refer to later rows of the same table are imported, whatever else is refused", async () => {
        await run(
            `create table ${path("staff")} (id int primary key, boss int, name varchar(9), foreign key (boss) references ${path("staff")} (id), check (name <> ''))`,
        );
        const columns: ImportColumn[] = [id, { ...id, name: "boss" }, { name: "name", type: { kind: "text", length: 9 } }];
        const rows = [
            ["1", "9", "Anna"],
            ["2", "1", "Ben"],
            ["4", null, ""],
            ["5", "77", "Eve"],
            ["9", null, "Dora"],
        ];
        const { written, rows: left } = await load("staff", columns, sourceOf(rows, 2));
        expect([written, ...left.map(({ line }) => line)]).toEqual([3, 4, 5]);
        await expect(load("staff", columns, sourceOf([["6", "78", "Max"]]), { stopsAtBadRow: true })).rejects.toThrow(/^Line 2/);
    });

    test.runIf(engine !== "mysql")("rows that the table itself skips don't count", async () => {
        const made: Partial<Record<EngineId, string[]>> = {
            pgsql: [
                "create table importing.picky (id int)",
                "create function importing.skip() returns trigger language plpgsql as $$ begin if new.id = 2 then return null; end if; return new; end $$",
                "create trigger skip before insert on importing.picky for each row execute function importing.skip()",
            ],
            sqlite: ["create table picky (id int unique on conflict ignore)"],
        };
        await run(...made[engine]!);
        // PostgreSQL's trigger skips both rows with 2, so 1 and 3 are written. In SQLite, only the
        // second 2 is ignored, which leaves 3 rows. `load` compares these numbers with the table.
        expect(await load("picky", [id], sourceOf([["1"], ["2"], ["2"], ["3"]]))).toMatchObject({ written: engine === "pgsql" ? 2 : 3 });
    });

    test("a row whose trigger fails in another table is the only one left out, with the database's own message", async () => {
        const made: Partial<Record<EngineId, string[]>> = {
            pgsql: [
                "create function importing.note() returns trigger language plpgsql as $$ begin insert into importing.notes values (new.id); return new; end $$",
                "create trigger note after insert on importing.noted for each row execute function importing.note()",
            ],
            // The server's "at row 1" refers to the statement in the trigger.
            mysql: [
                "alter table notes add text varchar(1)",
                "create trigger note after insert on noted for each row insert into notes values (new.id + 100, if(new.id = 7, 'long', ''))",
            ],
            sqlite: ["create trigger note after insert on noted begin insert into notes values (new.id); end"],
        };
        await run(
            `create table ${path("noted")} (id int primary key)`,
            `create table ${path("notes")} (id int primary key)`,
            `insert into ${path("notes")} values (7)`,
            ...made[engine]!,
        );
        const rows = Array.from({ length: 10 }, (_, at) => [String(at)]);
        const { rows: left } = await load("noted", [id], sourceOf(rows));
        expect(left).toEqual([{ line: 9, why: expect.stringMatching(/notes|column 'text'/) }]);
    });

    const removing = {
        pgsql: [
            "create function importing.remove() returns trigger language plpgsql as 'begin delete from importing.thinned where id = 3; return null; end'",
            "create trigger later after insert on importing.thinned for each row execute function importing.remove()",
        ],
        sqlite: ["create trigger later after insert on thinned begin delete from thinned where id = 3; end"],
    }[engine as string];
    test.runIf(removing)("the user is told if a trigger deletes rows", async () => {
        await run(`create table ${path("thinned")} (id int)`, ...removing!);
        const columns: ImportColumn[] = [{ name: "id", type: { kind: "integer", bits: 32 } }];
        // Calls `runImport` directly, because `load` expects the table to grow by the number of
        // written rows, and here the trigger removes one of them again.
        const { notes } = await runImport(
            { target, schema, table: "thinned", isNew: false },
            columns,
            sourceOf([["2"], ["3"]]),
            { stopsAtBadRow: false },
            async () => {},
            new AbortController().signal,
        );
        expect(notes).toEqual(["A trigger has deleted rows of thinned. Some of them may be imported ones."]);
        expect(await countOf("thinned")).toBe(1);
    });

    test.runIf(engine === "pgsql")("rows that the table's row security refuses are left out", async () => {
        await run(
            "create table importing.secured (id int, amount int not null)",
            "alter table importing.secured enable row level security, force row level security",
            "create policy small on importing.secured using ((amount >= 5) is not true)",
            "create role importer login",
            "grant usage on schema importing to importer",
            "grant all on importing.secured to importer",
        );
        // Superusers such as `postgres` aren't subject to row security, so the import needs a role
        // of its own.
        const importer: Target = { ...target, connection: { ...target.connection, user: "importer" } };
        const columns = ["id", "amount"].map((name): ImportColumn => ({ name, type: { kind: "integer", bits: 32 } }));
        const left: LeftOutRow[] = [];
        await runImport(
            { target: importer, schema, table: "secured", isNew: false },
            columns,
            sourceOf([
                ["1", "1"],
                ["2", "7"],
                ["3", null],
                ["4", "4"],
            ]),
            { stopsAtBadRow: false },
            async ({ leftOut }) => void left.push(...leftOut),
            new AbortController().signal,
        );
        // A policy without its own rule for new rows applies `using` to them too. The amount 7
        // breaks it, and 1 and 4 don't. For NULL, "is not true" holds, so the policy accepts the
        // row, and it is the column that refuses it.
        expect(left).toEqual([
            { line: 3, why: expect.stringContaining("row-level security") },
            { line: 4, column: "amount", why: "Must not be NULL" },
        ]);
        expect(await run("select id from importing.secured")).toEqual([["1"], ["4"]]);
    });

    test("a file that can't be read to the end leaves nothing in the database", async () => {
        await expect(load("part", all, breaking(), { isNew: true })).rejects.toThrow("The file is gone.");
        expect(await isThere("part")).toBe(false);
    });

    /** The statement that waits for a lock, and the server's expression for the id of a session. */
    const waits = { pgsql: "lock table importing.products in exclusive mode", mysql: "lock tables products write" }[engine as string];
    const ends = { pgsql: (id: string) => `select pg_terminate_backend(${id})`, mysql: (id: string) => `kill ${id}` }[engine as string];
    // Finds the other sessions in the same database, which here are those of the import. The
    // session that asks is excluded, or it would end itself.
    const others = {
        pgsql: "select pid from pg_stat_activity where datname = current_database() and pid <> pg_backend_pid()",
        mysql: "select id from information_schema.processlist where db = database() and id <> connection_id()",
    }[engine as string];

    test.runIf(waits)("an import that waits for a lock can be cancelled", async () => {
        const other = await openEngineSession(target, () => {});
        // In PostgreSQL, a table can be locked only within a transaction, and the lock lasts until
        // its end. In MySQL the lock belongs to the session, so there is nothing to begin.
        await askSession(other)({ text: engine === "pgsql" ? "begin" : "select 1" });
        await askSession(other)({ text: waits! });
        const cancelled = new AbortController();
        // The delay gives the import time to connect and to reach the lock. If the signal came at
        // once, the test would pass without any waiting.
        setTimeout(() => cancelled.abort(), 300);
        const columns: ImportColumn[] = [{ name: "id", type: { kind: "integer", bits: 32 } }];
        // The lock is held until the import has been refused.
        await expect(load("products", columns, sourceOf([["77"]]), { signal: cancelled.signal, isLocked: true })).rejects.toThrow(
            "aborted",
        );
        await other.close();
        expect(await run(`select * from ${path("products")} where id = 77`)).toEqual([]);
    });

    async function* ending(): RowSource {
        for await (const block of sourceOf(many.with(4000, ["4000", "é"]), 1000)) {
            yield block;
            if (block.lines[0]! > 3000) {
                for (const [id] of await run(others!)) {
                    // A session that has just ended by itself may still be listed.
                    await run(ends!(id!)).catch(() => {});
                }
            }
        }
    }

    test.runIf(ends)("a lost connection ends the import with the reason, and the new table is dropped", async () => {
        await expect(load("lost", all, ending(), { isNew: true })).rejects.toThrow(/server/);
        expect(await isThere("lost")).toBe(false);
    });

    test.runIf(engine === "sqlite")("a conflict clause of the table never replaces or drops other rows", async () => {
        const rows = [["1"], ["2"], ["2"], ["3"]];
        for (const rule of ["replace", "rollback"]) {
            await run(`create table ruled_by_${rule} (id int unique on conflict ${rule})`);
            expect(await load(`ruled_by_${rule}`, [id], sourceOf(rows))).toMatchObject({ written: 3, rows: [{ line: 4 }] });
        }
        await run(
            "create table guarded (id int)",
            "create trigger guard before insert on guarded when new.id = 2 begin select raise(rollback, 'No twos'); end",
        );
        // `raise(rollback)` in a trigger undoes the complete transaction, including the row with
        // 1. The import can't go on after that by leaving out a single row, so it has to fail as a
        // whole.
        await expect(load("guarded", [id], sourceOf(rows))).rejects.toThrow(/No twos/);
    });

    test.runIf(engine === "sqlite")("an import into a file that another program is writing to says so", async () => {
        const other = new DatabaseSync(file);
        // "immediate" takes SQLite's write lock at once, even though nothing is written. There can
        // be only one such lock per file.
        other.exec("begin immediate");
        await expect(load("never", all, sourceOf([["1", "é"]]), { isNew: true })).rejects.toThrow(/Another program is writing to the file/);
        other.close();
    });

    test.runIf(engine === "mysql")("bit and geometry columns get the values that the file means", async () => {
        await run(`create table odd (flags bit(9), place geometry, fixed geometry ${onMysql ? "srid" : "ref_system_id="} 4326)`);
        const types = ["bit(9)", "geometry", "geometry"].map((type, at) => ({
            name: ["flags", "place", "fixed"][at]!,
            type: engineTypes.mysql.toCanonical(type),
        }));
        const rows = [
            ["5", "POINT(1 2)", "POINT(5 6)"],
            ["511", "SRID=4326;POINT(3 4)", null],
            [null, "POINT(x)", null],
            ["1", null, '{"type": "Point", "coordinates": [7, 8]}'],
        ];
        const { rows: left } = await load("odd", types, sourceOf(rows));
        expect(left).toMatchObject([{ line: 4 }]);
        // MySQL from 8.0.11 on executes what is in this special comment, and MariaDB skips it.
        // Without the option, MySQL would return the points of system 4326 with the latitude
        // first.
        const [place, fixed] = ["place", "fixed"].map((column) => `st_astext(${column} /*!80011 , 'axis-order=long-lat' */)`);
        expect(await run(`select flags + 0, ${place}, st_srid(place), ${fixed} from odd`)).toEqual([
            ["5", "POINT(1 2)", "0", "POINT(5 6)"],
            ["511", "POINT(3 4)", "4326", null],
            ["1", null, null, "POINT(7 8)"],
        ]);
    });

    test.runIf(engine === "mysql" && onMysql)("vectors are read from their bytes and from lists of numbers", async () => {
        await run("create table directions (way vector(2))");
        const columns = [{ name: "way", type: engineTypes.mysql.toCanonical("vector(2)") }];
        // The first two rows are the same vector, once as hexadecimal bytes and once as a list, so
        // they must be equal when read back. A word and a list without its end are refused.
        const { rows: left } = await load("directions", columns, sourceOf([["0000803f00000040"], ["[1, 2]"], ["north"], ["[1"]]));
        expect(left).toMatchObject([{ line: 4 }, { line: 5 }]);
        expect(await run("select * from directions")).toEqual([["0000803f00000040"], ["0000803f00000040"]]);
    });

    test.runIf(engine === "mysql")("rows are written only once into a table without transactions", async () => {
        await run("create table plain (id int primary key) engine = MyISAM");
        const rows = ["1", "2", "2", "3"].map((id) => [id]);
        // MyISAM can't undo a statement. If the import tried a block, failed at the second 2 and
        // then repeated the block row by row, the rows before it would be refused as already
        // existing. The result must still be 3 written rows and one left out.
        const { written, rows: left } = await load("plain", [{ name: "id", type: { kind: "integer", bits: 32 } }], sourceOf(rows));
        expect({ written, left }).toEqual({
            written: 3,
            left: [{ line: 4, column: "id", value: "2", why: "A row with this id already exists" }],
        });
        // The rows before the bad one can't be removed by a rollback here. `load` checks that the
        // error's report names exactly as many rows as are still in the table.
        await expect(load("plain", [id], sourceOf([["4"], ["5"], ["5"], ["6"]]), { stopsAtBadRow: true })).rejects.toThrow(/^Line 4/);
        await run("create trigger late after insert on plain for each row signal sqlstate '45000' set message_text = 'Too late'");
        // The trigger fails only after the 8 has been stored, and without transactions it stays.
        // It therefore counts as written, with a note that gives the trigger's message, while the
        // second 8 is left out.
        expect(await load("plain", [id], sourceOf([["8"], ["8"]]))).toMatchObject({
            written: 1,
            leftOut: 1,
            notes: ["A trigger failed after 1 row had been added to plain, where it stays: Too late."],
        });
    });
});

test.runIf(postgresql)(
    "a cancelled import ends even if the server has fallen silent",
    async () => {
        let isSilent = false;
        // Stands between the import and the server and passes on the data in both directions. Once
        // `isSilent` is set, it drops the data but keeps the connections open, so the import gets
        // neither an answer nor an error.
        const way = createServer((near) => {
            const far = connect(postgresql!.port, "127.0.0.1");
            for (const [from, to] of [
                [near, far],
                [far, near],
            ] as const) {
                // The empty handler is needed because a socket's error without one would end the
                // test process. A connection that is closed on one side is also closed on the
                // other.
                from.on("data", (data) => isSilent || to.write(data)).on("error", () => {});
                from.on("close", () => to.destroy());
            }
        });
        way.listen(0, "127.0.0.1");
        await once(way, "listening");
        const { port } = way.address() as AddressInfo;
        const connection = {
            ...connections.pgsql,
            database: "postgres",
            id: "far",
            name: "far",
            engine: "pgsql",
            tls: "off",
            port,
        } as const;
        const cancelled = new AbortController();
        async function* falling(): RowSource {
            yield* sourceOf([["1"]]);
            // The server falls silent when the import asks for a second block, and the signal
            // follows a moment later. Whatever the import then sends to undo its work gets no
            // answer, so it must give up waiting by itself.
            isSilent = true;
            setImmediate(() => cancelled.abort(new Error("Cancelled.")));
        }
        const told: (string | undefined)[] = [];
        const importing = runImport(
            { target: { connection, secrets: {} }, schema: "public", table: "silent", isNew: true },
            [{ name: "id", type: { kind: "integer", bits: 32 } }],
            falling(),
            { stopsAtBadRow: false },
            async ({ remains }) => void told.push(remains),
            cancelled.signal,
        );
        await expect(importing).rejects.toThrow("Cancelled.");
        // The import can't know whether the server has undone anything, so its last report must
        // not claim that the table is gone.
        expect(told.at(-1)).toMatch(/^The server doesn't respond\. It undoes the import into silent/);
        way.close();
    },
    60_000,
);
