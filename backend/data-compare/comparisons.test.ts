/*
 * Runs whole comparisons against real databases: tables are filled on two sides, compared, changed
 * directly or by a script, and compared again. SQLite takes part in every run, the servers only if
 * they are found. The plain connection of an engine is usually the target, and the one called
 * "other" the source. Running changes or writing a script takes no pairs but refers to the last
 * comparison under the same name, "tab", so the order of these calls matters. Tables stay until
 * the end, so tests use names of their own or drop what they find.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { piecesOf } from "../../language/reader/index.ts";
import { Cancelled } from "../../desktop/cancelled.ts";
import { databaseServer, onMysql } from "../../tools/databaseServers.ts";
import { processProgram } from "../../tools/sessionTest.ts";
import type { Target } from "../connections/savedConnection.ts";
import { askSession } from "../metaInfo/askSession.ts";
import type { Column, Table } from "../metaInfo/schemaModel.ts";
import { createProcesses } from "../processes/processes.ts";
import { createResultStore } from "../result-cache/resultStore.ts";
import { openBackendSession, type BackendSession } from "../sessions/backendSession.ts";
import { openEngineSession } from "../sessions/openEngineSession.ts";
import { createComparisons } from "./comparisons.ts";
import type { ComparedPair, CompareOptions, DifferenceKind, TakenKind, TakenRows } from "./compareTypes.ts";
import { describeRows } from "./describeRows.ts";
import type { CompareNews, ComparedResult } from "./requests.ts";
import { describingQuery } from "./rowsQuery.ts";

/**
 * Awaited at the top level because the lists of tests below are built from the connections while
 * the tests are being registered.
 */
const [postgresql, mariadb] = await Promise.all([databaseServer("postgresql"), databaseServer("mariadb")]);
const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
const processes = createProcesses(processProgram);
// The processes end first, since they may still use files in the folder.
afterAll(async () => {
    await processes.end();
    rmSync(folder, { recursive: true });
});

/** Two databases of each engine, such as "pgsql" and "pgsql other". */
const connections: Record<string, Omit<Target["connection"], "id" | "name" | "tls">> = {};
for (const database of ["comparing", "comparing_other"]) {
    const end = database === "comparing" ? "" : " other";
    connections[`sqlite${end}`] = { engine: "sqlite", file: join(folder, `${database}.db`) };
    if (postgresql) {
        connections[`pgsql${end}`] = { engine: "pgsql", host: "127.0.0.1", port: postgresql.port, user: "postgres", database };
    }
    if (mariadb) {
        connections[`mysql${end}`] = { engine: "mysql", host: "127.0.0.1", port: mariadb.port, user: "root", database };
    }
}
/**
 * Looks the connection up at each call, so a test can let an id lead to another database by
 * replacing its entry.
 */
const targetOf = async (id: string): Promise<Target> => ({ connection: { id, name: id, tls: "off", ...connections[id]! }, secrets: {} });

/**
 * Runs all texts in one session, so that settings made by the first ones apply to the later ones.
 * Only the rows of the last text are returned.
 */
async function run(connection: string, ...texts: string[]): Promise<unknown[][]> {
    const session = await openEngineSession(await targetOf(connection), () => {});
    let rows: unknown[][] = [];
    for (const text of texts) {
        rows = await askSession(session)({ text });
    }
    await session.close();
    return rows;
}

/**
 * Sends each statement by itself, without the comments and separators between them, but all in one
 * session, as a script may need.
 */
async function runScript(id: string, script: string): Promise<void> {
    const statements = piecesOf(script, engineOf(id)).filter(({ kind }) => kind === "statement");
    await run(id, ...statements.map(({ start, end }) => script.slice(start, end)));
}

beforeAll(async () => {
    for (const [id, { engine, file, database }] of Object.entries(connections)) {
        if (engine === "sqlite") {
            new DatabaseSync(file!).close();
        } else {
            const begin = { ...connections[id]!, database: engine === "pgsql" ? "postgres" : "test" };
            connections["begin"] = begin;
            // Characters such as 😀 take four bytes, which MySQL's older utf8 character set can't
            // store.
            await run("begin", `create database ${database}${engine === "mysql" ? " character set utf8mb4" : ""}`);
        }
    }
    // Some tests list the connections while they run, and would take this one for another engine.
    delete connections["begin"];
});

const results = createResultStore(processes, () => folder);
const comparisons = createComparisons({
    processes,
    results,
    open: async (id, _, signal) => openBackendSession(processes, await targetOf(id), signal),
    targetOf,
    metaInfo: { objects: () => [] },
});
const call = { signal: new AbortController().signal, send: async () => {} };
/**
 * Numbers and times are compared by value, since engines write them differently. Letters, blanks
 * and empty texts must match exactly.
 */
const usual: CompareOptions = {
    numbersByValue: true,
    timesToCommonDigits: true,
    ignoresCase: false,
    ignoresBlanks: false,
    emptyIsNull: false,
};
const schemaOf = (connection: string): string => (connection.startsWith("pgsql") ? "public" : "");

/** The first column is the key, unless `key` says otherwise. */
function pairOf(target: string, source: string, table: string, columns: string[], key = columns.slice(0, 1)): ComparedPair {
    return {
        target: { schema: schemaOf(target), name: table },
        source: { schema: schemaOf(source), name: table },
        columns: columns.map((name) => ({ target: name, source: name, isKey: key.includes(name) })),
    };
}

/**
 * Returns the results in the order of the pairs, whichever is ready first. Errors in the news are
 * collected and checked after the comparison has ended, so a failed pair makes the test fail with
 * its own message.
 */
async function compare(target: string, source: string, pairs: ComparedPair[], options = usual): Promise<ComparedResult[]> {
    const compared: ComparedResult[] = [];
    const send = async (news: CompareNews): Promise<void> => {
        if ("failure" in news) {
            throw new Error(news.failure);
        }
        if ("compared" in news) {
            compared[news.pair] = news.compared;
        }
    };
    const failures: Error[] = [];
    await comparisons.compare.lasting(
        { ...call, send: (news) => send(news).catch((error: Error) => void failures.push(error)) },
        "tab",
        { connection: target },
        { connection: source },
        pairs,
        options,
    );
    expect(failures).toEqual([]);
    return compared;
}

/**
 * Leaves out everything that varies between runs or needs its own check, so that the rest can be
 * compared as a whole.
 */
const countsOf = ({ equal, changed, missing, extra, repeated }: ComparedResult): object => ({ equal, changed, missing, extra, repeated });
const take = (all: boolean): TakenKind => ({ all, except: [] });
/**
 * Takes all rows of the given kinds, and none of the others, for each pair. Without any kinds,
 * nothing is taken.
 */
const all = (pairs: readonly unknown[], ...kinds: DifferenceKind[]): TakenRows[] =>
    pairs.map(() => ({
        changed: take(kinds.includes("changed")),
        missing: take(kinds.includes("missing")),
        extra: take(kinds.includes("extra")),
    }));

/** One value of each kind, as the engines write them. */
const types: Partial<Record<EngineId, string>> = {
    pgsql: "amount numeric(12,4), ratio double precision, small real, paid boolean, day date, made timestamp(3), seen timestamptz, code uuid, data jsonb, photo bytea, word text, fixed char(5)",
    mysql: "amount decimal(14,4), ratio double, small float, paid tinyint(1), day date, made datetime, seen timestamp(6) null, code char(36), data json, photo longblob, word text, fixed char(5)",
    sqlite: "amount numeric, ratio real, small real, paid boolean, day date, made datetime, seen timestamp, code uuid, data json, photo blob, word text, fixed text",
};
/**
 * The order must be that of the columns in `types` and of the values in rowsOf, because rows are
 * inserted without column names.
 */
const names = ["id", ..."amount ratio small paid day made seen code data photo word fixed".split(" ")];
const bytes = (engine: EngineId, hex: string): string => (engine === "pgsql" ? `'\\x${hex}'` : `x'${hex}'`);
/**
 * These are placed between quotes in SQL, so the quote in "it''s" is doubled already. The
 * backslash is a single one, and rowsOf doubles it for MySQL, where it begins an escape sequence.
 */
const texts = ["ä", "a", "A", "é 数 😀", "\uffee", "it''s", "back\\slash", " b ", "", "z"];

/** Rows that differ from those of another `version`, mostly in one column. */
function rowsOf(engine: EngineId, version: number): string[] {
    // A MySQL timestamp is written without an offset here and read in the session's time zone,
    // which `fill` therefore sets to UTC.
    const zone = engine === "mysql" ? "" : "+00";
    return Array.from({ length: 60 }, (_, at) => {
        // Version 0 gives odd ids to the 9 rows where at % 7 is 0, and version 1 to the 9 rows
        // where it is 1. For row 7, that is 15 and 14. So 18 rows of each version have an id that
        // the other version lacks.
        const id = at * 2 + (at % 7 === version ? 1 : 0);
        // Is 0 for all rows of version 0, so both sides start out equal. In version 1, a row
        // changes at most the one value whose number is at % 13. The numbers only have to be
        // distinct and aren't positions of columns. Row 2, for example, has the id 4 and the
        // amount 2.0500 in version 0, and 2.1500 in version 1.
        const changes = (column: number): number => (at % 13 === column ? version : 0);
        const word = texts[(at + changes(1)) % texts.length]!;
        // The two times at 02:30 are on nights when clocks change in much of Europe, so one of
        // them is skipped and the other one occurs twice there. A conversion through local time
        // would show up as a difference.
        const values = [
            `${at}.${changes(2)}500`,
            `${at / 7 + changes(3)}`,
            `${0.1 + changes(4)}`,
            engine === "pgsql" ? String(changes(5) === 1) : String(changes(5)),
            `'2026-0${1 + changes(6)}-28'`,
            `'2026-03-29 02:30:0${changes(7)}'`,
            `'2026-10-25 02:30:0${changes(8)}.25${zone}'`,
            `'0b5ffd5c-3a1e-4f0a-8a2b-1f3d2c4b5a${10 + changes(9)}'`,
            `'{"b": [1, 2.50], "a": ${changes(10)}}'`,
            bytes(engine, `00ff${changes(11)}0`),
            `'${engine === "mysql" ? word.replaceAll("\\", "\\\\") : word}'`,
            at % 5 === 0 ? "null" : `'ab${changes(12)}'`,
        ];
        return `(${[id, ...values].join(", ")})`;
    });
}

const engineOf = (connection: string): EngineId => connections[connection]!.engine;

/**
 * Can be called again with another version, since it drops the table first. The time zone is set
 * in the same session as the insert, as it would have no effect otherwise.
 */
async function fill(connection: string, table: string, version: number): Promise<void> {
    const engine = engineOf(connection);
    await run(
        connection,
        `drop table if exists ${table}`,
        `create table ${table} (id int primary key, ${types[engine]})`,
        ...(engine === "mysql" ? ["set time_zone = '+00:00'"] : []),
        `insert into ${table} values ${rowsOf(engine, version).join(", ")}`,
    );
}

/**
 * Each engine is compared with itself and with both others, in both directions. Ways that need a
 * server that wasn't found are left out before the manners are dealt out, so these depend on the
 * position in the shortened list.
 */
const ways = [
    ["pgsql", "pgsql other"],
    ["mysql", "mysql other"],
    ["sqlite", "sqlite other"],
    ["pgsql", "mysql"],
    ["mysql", "sqlite"],
    ["sqlite", "pgsql"],
    ["mysql", "pgsql"],
    ["pgsql", "sqlite"],
    ["sqlite", "mysql"],
].filter((sides) => sides.every((side) => side in connections)) as [string, string][];

/** Each engine is changed in both ways. */
const manners = ways.map((way, at) => [...way, at % 2 === 0 ? "at once" : "by a script"] as const);

describe.each(manners)("%s becomes like %s %s", (target, source, manner) => {
    // Equal rows are compared first, to show that different types and ways of writing don't count
    // as differences. Then the source gets version 1, the target is changed, and a new comparison
    // must find 60 equal rows again.
    test("no difference is left after the changes have been made", async () => {
        await fill(target, "everything", 0);
        await fill(source, "everything", 0);
        const pairs = [pairOf(target, source, "everything", names)];
        const [same] = await compare(target, source, pairs);
        expect(countsOf(same!)).toEqual({ equal: 60, changed: 0, missing: 0, extra: 0, repeated: 0 });

        await fill(source, "everything", 1);
        const [found] = await compare(target, source, pairs);
        // 42 rows have the same id in both versions. The 4 of them where at % 13 is 0 stay the
        // same, and so does row 25, whose changed text is NULL in both.
        expect(found!.changed).toBeGreaterThan(30);
        expect([found!.missing, found!.extra]).toEqual([18, 18]);
        const taken = all(pairs, "changed", "missing", "extra");
        if (manner === "at once") {
            // The number of changed rows is returned: the changed ones, 18 missing and 18 extra.
            expect(await comparisons.run.lasting(call, "tab", taken)).toBe(found!.changed + 36);
        } else {
            const script = await comparisons.scriptText.lasting(call, "tab", taken);
            await runScript(target, script);
        }
        const [after] = await compare(target, source, pairs);
        expect(countsOf(after!)).toEqual({ equal: 60, changed: 0, missing: 0, extra: 0, repeated: 0 });
    });
});

const words = ["a", "A", "ä", "z", "Z", "é", "数", "\uffee", "😀", "10", "9", "a b", "a-b", "ab", "~"];

const listed = (values: string[]): string => values.map((value) => `(${value})`).join(", ");
/** The first parts of these UUIDs are equal, and the last ones sort differently. */
const code = (at: number): string => `'${"f3a0".repeat(2)}-${at}a1e-4f0a-8a2b-1f3d2c4b5a${99 - at}'`;

// All engines hold the same words, codes and numbers, so any difference found there means that the
// merge met the keys in two different orders. Each engine is the target and the source of each
// other one. If SQLite is alone, there is nothing to compare.
test("keys are compared in the same order however the servers sort, and rows without a key are compared by all their values", async () => {
    const sides = Object.keys(connections).filter((id) => !id.includes(" "));
    for (const side of sides) {
        const engine = engineOf(side);
        // MySQL's default collations take "a" and "A" for the same key, and the insert would fail.
        const binary = engine === "mysql" ? " collate utf8mb4_bin" : "";
        const uuid = engine === "mysql" ? (onMysql ? "char(36)" : "uuid") : engine === "pgsql" ? "uuid" : "text";
        // Numbers that one side stores as text.
        const number = side === "sqlite" ? "text" : "int";
        // SQLite gets its numbers as texts, where "10" comes before "9", while the others sort
        // them by value. 1200 of them cover keys of one to four digits. SQLite also gets two more
        // plain rows, a third (2, 'c') and (3, NULL).
        await run(
            side,
            ...["words", "codes", "numbers", "plain"].map((table) => `drop table if exists ${table}`),
            `create table words (word varchar(20)${binary} primary key)`,
            `create table codes (code ${uuid} primary key)`,
            `create table numbers (id ${number} primary key, half numeric(8,2))`,
            `create table plain (one int, other varchar(9))`,
            `insert into words values ${listed(words.map((word) => `'${word}'`))}`,
            `insert into codes values ${listed([1, 2, 3, 4, 5, 6].map(code))}`,
            `insert into numbers values ${listed(Array.from({ length: 1200 }, (_, id) => `${side === "sqlite" ? `'${id}'` : id}, ${id / 2}`))}`,
            `insert into plain values ${listed(["1, 'a'", "1, null", "null, 'b'", "2, 'c'", "2, 'c'", ...(side === "sqlite" ? ["2, 'c'", "3, null"] : [])])}`,
        );
    }
    for (const target of sides) {
        for (const source of sides.filter((side) => side !== target)) {
            // The query ends with a comment, a line break and a semicolon, none of which may break
            // the statement that is built around it. It leaves out id 7, so one row is missing
            // from its 1199.
            const pairs = [
                pairOf(target, source, "words", ["word"]),
                pairOf(target, source, "codes", ["code"]),
                pairOf(target, source, "numbers", ["id", "half"]),
                {
                    ...pairOf(target, source, "numbers", ["id", "half"]),
                    target: { query: "select id, half from numbers where id <> 7 -- but one\n;" },
                },
                pairOf(target, source, "plain", ["one", "other"], ["one", "other"]),
            ];
            const found = await compare(target, source, pairs);
            // Is 1 if the target is SQLite, -1 if the source is, and 0 if neither is. The two
            // additional plain rows are then extra, missing, or not there at all.
            const more = Number(target === "sqlite") - Number(source === "sqlite");
            expect(found.map(({ equal, changed, missing, extra }) => [equal, changed, missing, extra])).toEqual([
                [words.length, 0, 0, 0],
                [6, 0, 0, 0],
                [1200, 0, 0, 0],
                [1199, 0, 1, 0],
                [5, 0, more < 0 ? 2 : 0, more > 0 ? 2 : 0],
            ]);
            // The key (2, 'c') occurs twice on each side, but three times in SQLite. The NULLs in
            // the other keys must not make these rows look repeated.
            expect(found.at(-1)!.repeated).toBe(more === 0 ? 2 : 3);
        }
    }
});

// A partition's rows also appear in the partitioned table. It is only marked if that table is
// described along with it. Alone, it is a table like any other.
test.runIf(postgresql)("a partition is recognised next to its table, so that its rows aren't changed twice", async () => {
    await run(
        "pgsql",
        "create table measured (day date primary key, size int) partition by range (day)",
        `create table "measured 2026" partition of measured for values from ('2026-01-01') to ('2027-01-01')`,
    );
    const [whole, part] = ["measured", "measured 2026"].map((name) => ({ schema: "public", name }));
    const described = await comparisons.describe.lasting(call, { connection: "pgsql" }, [whole!, part!]);
    expect(described.map((table) => "isPartition" in table)).toEqual([false, true]);
    const [alone] = await comparisons.describe.lasting(call, { connection: "pgsql" }, [part!]);
    expect(alone).not.toHaveProperty("isPartition");
});

// PostgreSQL returns the rows of heir when parent is queried, unless told otherwise. The pair of
// parent would then have three rows per side instead of one, with the id 1 twice.
test.runIf(postgresql)("rows of tables that inherit from another one are only compared and changed in their own table", async () => {
    const [target, source] = ["pgsql", "pgsql other"];
    for (const side of [target, source]) {
        await run(
            side,
            "create table parent (id int, word text)",
            "create table heir () inherits (parent)",
            `insert into parent values (1, '${side}')`,
            `insert into heir values (1, 'heir'), (2, '${side}')`,
        );
    }
    const pairs = ["parent", "heir"].map((table) => pairOf(target, source, table, ["id", "word"]));
    expect((await compare(target, source, pairs)).map(countsOf)).toEqual([
        { equal: 0, changed: 1, missing: 0, extra: 0, repeated: 0 },
        { equal: 1, changed: 1, missing: 0, extra: 0, repeated: 0 },
    ]);
    // Both tables have a row with the id 1, so an update that isn't limited to parent would also
    // change the one in heir.
    await comparisons.run.lasting(call, "tab", all(pairs, "changed"));
    // tableoid names the table that really contains a row, so the question also shows whether each
    // row is still in its own table.
    const question = "select tableoid::regclass::text, * from parent order by 1, 2";
    expect(await run(target, question)).toEqual(await run(source, question));
});

// The database sets both times itself at each change, so they would differ on any two sides. The
// array in toMatchObject must match in length, which proves that neither column is described.
test.runIf(mariadb && !onMysql)("the times at which rows of a versioned table changed aren't compared", async () => {
    const period = "since timestamp(6) as row start, until timestamp(6) as row end, period for system_time (since, until)";
    await run("mysql", `create table kept (id int primary key, word text, ${period}) with system versioning`);
    const described = await comparisons.describe.lasting(call, { connection: "mysql" }, [{ schema: "", name: "kept" }]);
    expect(described).toMatchObject([{ columns: [{ name: "id" }, { name: "word" }], key: ["id"] }]);
});

// Needs no server: the tables are made up, and the first session is an empty object without any
// methods. The columns `version` and `since` are both set by the database itself, and only `id`
// may remain.
test("what SQL Server notes about changes isn't compared, and masks are recognised", async () => {
    const column: Omit<Column, "name" | "type"> = { nullable: false, value: { from: "nothing" }, comment: "", options: {} };
    const columns = [
        { ...column, name: "id", type: "int" },
        { ...column, name: "version", type: "timestamp" },
        { ...column, name: "since", type: "datetime2(7)", options: { "generated always as row": "start" } },
    ];
    const named = { kind: "table", schema: "dbo", signature: "", comment: "", options: {} } as const;
    const table: Table = { ...named, name: "old", needs: [], columns, indexes: [], foreignKeys: [], checks: [] };
    // The options of `marked` name dbo.old as the table of its history, which is why `old` is
    // expected to be recognised as a part of another table, like a partition.
    const known = [table, { ...table, name: "marked", options: { "system_versioning history_table": "dbo.old" } }];
    const described = await describeRows({} as BackendSession, "mssql", known, known, call.signal);
    expect(described).toMatchObject([{ isPartition: true }, { columns: [{ name: "id" }] }]);
    // Otherwise they would replace the real values of the other side.
    const masked = {
        ...table,
        columns: [...columns.slice(0, 1), { ...column, name: "mail", type: "text", options: { "masked with": "email()" } }],
    };
    // Answers each question with the name of the masked column, whatever is asked.
    const session = { rows: () => Promise.resolve([["mail"]]) } as Partial<BackendSession> as BackendSession;
    const [source] = await describeRows(session, "mssql", [masked], [masked], call.signal);
    expect(source).toMatchObject({ columns: [{ isMasked: false }, { name: "mail", isMasked: true }] });
});

// SQL Server doesn't allow WITH inside a subquery, so it must stay in front. It also refuses ORDER
// BY there unless OFFSET or TOP follows, so OFFSET 0 ROWS is added, which skips nothing. The
// semicolon and the comment at the end have to go, because the closing bracket would become part
// of the comment.
test("SQL Server gets the WITH of a compared query before everything else", () => {
    expect(describingQuery("mssql", ";with a as (select 1 as x) select x from a order by x; -- all")).toBe(
        ";with a as (select 1 as x) SELECT * FROM (select x from a order by x\nOFFSET 0 ROWS) AS compared WHERE 1 = 0",
    );
});

// SQLite stores bytes in a column of any type. x'3100ff' contains a zero byte and isn't valid
// UTF-8, and x'31' would be the text "1" if it were taken for a text. quote shows bytes as X'…'
// and texts in plain quotes, so the last line tells them apart.
test("bytes in a text column stay bytes", async () => {
    const [target, source] = ["sqlite", "sqlite other"];
    for (const side of [target, source]) {
        await run(side, "create table loose (id integer primary key, word text)", `insert into loose values (1, '${side}')`);
    }
    await run(source, "update loose set word = x'3100ff'", "insert into loose values (2, x'31')");
    const pairs = [pairOf(target, source, "loose", ["id", "word"])];
    await compare(target, source, pairs);
    await comparisons.run.lasting(call, "tab", all(pairs, "changed", "missing"));
    expect(await run(target, "select quote(word) from loose")).toEqual([["X'3100FF'"], ["X'31'"]]);
});

/** Types, each with values that are easily changed on the way. */
const oddValues: Partial<Record<EngineId, Record<string, string[]>>> = {
    pgsql: {
        real: ["3.3333333", "16777217", "'NaN'", "'-0'", "'-Infinity'"],
        float8: ["0.1::float8 + 0.2", "1e-310"],
        numeric: ["1.50", "'NaN'", "12345678901234567890.123456789012345678901"],
        money: ["1234567.89", "-0.5"],
        interval: ["'-1 day -2 hours'", "'1 mon -2 days 3.5s'"],
        timestamptz: ["'infinity'", "'0044-03-15 12:00 BC'", "'1900-01-01 00:00:00.123456'"],
        "timetz(3)": ["'08:30:00.125+02'"],
        date: ["'12024-01-01'"],
        boolean: ["true", "false"],
        bytea: ["'\\x00ff10'", "''"],
        "char(5)": ["'ab'"],
        '"char"': ["'x'"],
        "bit varying": ["B'00101'"],
        "text[]": ["array['a,b', '\"', null, '']"],
        jsonb: [`'{"a": 1.10, "b": [12345678901234567890]}'`],
        json: [`'{ "b":1, "a":  2,"a":3 }'`],
        int4range: ["'[1,5)'", "'empty'"],
        point: ["'(0.1,2)'"],
        inet: ["'10.0.0.1/8'", "'10.0.0.1'"],
        tsvector: ["to_tsvector('simple', 'it''s a test')"],
        xml: ["'<a>1</a>'"],
        regclass: ["'pg_class'"],
    },
    mysql: {
        float: ["3.3333333", "16777217", "0.1", "-1.17549e-38"],
        double: ["0.1e0 + 0.2e0", "1e-300"],
        "decimal(40,20)": ["1.5", "12345678901234567890.01234567890123456789"],
        date: ["'0000-00-00'", "'2024-02-31'"],
        "datetime(6)": ["'2024-03-31 02:30:00.123456'"],
        timestamp: ["'2024-10-27 00:30:00'", "'2024-10-27 01:30:00'"],
        "time(3)": ["'-838:59:59'", "'25:00:00.125'"],
        year: ["1999"],
        "tinyint(1)": ["2", "0", "-1"],
        "bit(1)": ["b'1'", "b'0'"],
        "bit(12)": ["b'101'"],
        "varbinary(9)": ["x'00ff'", "''"],
        "varchar(9)": ["' a '", "'a\\\\b'", "'😀'"],
        "enum('a','')": ["'a'", "''"],
        "set('x','y')": ["'x,y'", "''"],
        json: [`'{"b": 1, "a":  2}'`],
        ...(onMysql
            ? { "vector(2)": ["to_vector('[0.1,-2e30]')"], "point srid 4326": ["st_geomfromtext('point(48.1 11.5)', 4326)"] }
            : { uuid: ["'0B5FFD5C-3A1E-4F0A-8A2B-1F3D2C4B5A69'"] }),
    },
    sqlite: {
        date: ["'2024-05-01 13:45:10'", "''", "2460000.5"],
        datetime: ["'2024-05-01T13:45:10.123Z'", "'2024-05-01 13:45:10+02:00'", "1714570000"],
        boolean: ["'t'", "'f'", "'Y'", "2", "1", "'true'"],
        integer: ["''", "' '", "0", "1.5", "9223372036854775807", "'0x10'", "'NaN'"],
        real: ["0.1 + 0.2", "1", "9e999", "'1,5'"],
        text: ["1", "'007'", "x'3100'"],
        blob: ["x'00ff'", "'5'", "5", "5.0"],
        "": ["'5'", "5", "5.0", "'2024-05-01'", "'5' || char(0) || 'b'", "'''' || char(0) || ''''"],
    },
};

// Copies a table with one column per type into an empty one, then exchanges the values of its
// rows, and finally finds rows by all their values. So each value is used in an insert, in an
// update and in a condition.
test.each(Object.keys(connections).filter((id) => !id.includes(" ")))(
    "every value arrives unchanged, and differs from all others: %s",
    async (target) => {
        const source = `${target} other`;
        const engine = engineOf(target);
        const types = Object.entries(oddValues[engine]!);
        const names = types.map((_, at) => `c${at}`);
        const most = Math.max(...types.map(([, values]) => values.length));
        // There are as many rows as the longest list has values. Types with fewer values get NULL
        // in the remaining rows, so NULL is copied, too.
        const rows = Array.from({ length: most }, (_, at) => `(${[at, ...types.map(([, values]) => values[at] ?? "null")].join(", ")})`);
        // Without this mode, MySQL would refuse a date such as 2024-02-31. The statement replaces
        // the whole sql_mode, so strict checks are off as well. In UTC, the two timestamps of
        // 2024-10-27 can't fall into an hour that occurs twice.
        const mode = engine === "mysql" ? ["set sql_mode = 'ALLOW_INVALID_DATES', time_zone = '+00:00'"] : [];
        if (engine === "pgsql") {
            // The two sides now write intervals differently, so an interval that is copied as text
            // in one style and read in the other could change its signs. The setting applies to
            // new sessions, and each call of `run` opens one.
            await run(source, "alter database comparing_other set intervalstyle = 'sql_standard'");
        }
        for (const side of [target, source]) {
            await run(side, `create table odd (id int primary key, ${types.map(([type], at) => `c${at} ${type}`).join(", ")})`);
        }
        // Each row has its own insert, so the values in one column don't influence each other's
        // types, as they could in one list.
        await run(source, ...mode, ...rows.map((row) => `insert into odd values ${row}`));
        const pairs = [pairOf(target, source, "odd", ["id", ...names])];
        // Lets the engine itself show what it stores, independently of how a comparison reads
        // values. MySQL rounds a float when it shows it, and adding 0e0 turns it into a double
        // with all its digits. SQLite's quote ends at a zero character, so hex shows the rest, and
        // typeof tells 5 from 5.0 and '5'.
        const written = types.map(
            ([type], at) =>
                ({
                    pgsql: `c${at}::text`,
                    mysql: type === "float" ? `c${at} + 0e0` : `hex(cast(c${at} as binary))`,
                    sqlite: `typeof(c${at}), quote(c${at}), hex(c${at})`,
                })[engine as "pgsql" | "mysql" | "sqlite"],
        );
        // The same interval style is set on both sides, as the texts would differ for equal values
        // otherwise.
        const valuesOf = (side: string) =>
            run(
                side,
                ...(engine === "pgsql" ? ["set intervalstyle = 'postgres'"] : []),
                `select ${written.join(", ")} from odd order by id`,
            );

        // The target is still empty, so all rows are missing and are inserted.
        await compare(target, source, pairs);
        await comparisons.run.lasting(call, "tab", all(pairs, "missing"));
        const wanted = await valuesOf(source);
        expect(await valuesOf(target)).toEqual(wanted);
        expect(countsOf((await compare(target, source, pairs))[0]!)).toEqual({
            equal: most,
            changed: 0,
            missing: 0,
            extra: 0,
            repeated: 0,
        });

        // Each row gets the values of another one, and then its own again.
        await run(target, ...mode, `update odd set id = id + 100`, `update odd set id = ${most - 1} - (id - 100)`);
        // The order of the ids has been reversed, by way of numbers above 100 so that no two rows
        // had the same id in between. With an odd number of rows, the middle one keeps its id.
        // SQLite has 7 rows, of which row 3 stays and 6 differ. This also proves that no two
        // exchanged rows count as equal.
        expect((await compare(target, source, pairs))[0]!.changed).toBe(most - (most % 2));
        await comparisons.run.lasting(call, "tab", all(pairs, "changed"));
        expect(await valuesOf(target)).toEqual(wanted);

        // Without a key, each row is found by all its values.
        await run(target, ...mode, "create table keyless as select * from odd");
        // The condition holds for no row, so this table only gets the columns, and all rows of the
        // target are extra.
        await run(source, ...mode, "create table keyless as select * from odd where id < 0");
        const byAll = [pairOf(target, source, "keyless", ["id", ...names], ["id", ...names])];
        await compare(target, source, byAll);
        // The number of deleted rows proves that each row was found by its values, including NULL,
        // which a plain = never finds.
        expect(await comparisons.run.lasting(call, "tab", all(byAll, "extra"))).toBe(most);
    },
);

// The length of each id serves as a key, 6 and 12, so each side has one row that the other one
// lacks.
test("no changes are made through a connection that now leads elsewhere", async () => {
    for (const side of ["sqlite", "sqlite other"]) {
        await run(side, "create table moved (id int primary key)", `insert into moved values (${side.length})`);
    }
    const pairs = [pairOf("sqlite", "sqlite other", "moved", ["id"])];
    await compare("sqlite", "sqlite other", pairs);
    const before = connections["sqlite"]!;
    // The id stays the same but now leads to the source's file. Deleting there would hit rows that
    // were never compared as the target's.
    connections["sqlite"] = connections["sqlite other"]!;
    await expect(comparisons.run.lasting(call, "tab", all(pairs, "extra"))).rejects.toThrow("leads elsewhere now. Compare again.");
    connections["sqlite"] = before;
    // The refusal must not use up the comparison: once the connection is back, the same changes
    // can be made.
    expect(await comparisons.run.lasting(call, "tab", all(pairs, "extra"))).toBe(1);
});

// The query ends its own session on the server. Eight such pairs are more than are prepared at a
// time, so the last pair can only succeed if lost sessions are opened again.
test.runIf(postgresql)("pairs that lose their sessions don't fail the ones after them", async () => {
    const id = [{ target: "id", source: "id", isKey: true }];
    const ending = { query: "select 1 as id, pg_terminate_backend(pg_backend_pid())" };
    const pairs: ComparedPair[] = [
        // More pairs than are prepared at once.
        ...Array.from({ length: 8 }, () => ({ target: ending, source: { query: "select 1 as id" }, columns: id })),
        { target: { query: "select 1 as id" }, source: { query: "select 1 as id" }, columns: id },
    ];
    const outcomes: string[] = [];
    // Doesn't use `compare`, because that treats each failed pair as an error of the test. Here,
    // the outcome of each pair is noted at its own position.
    const send = async (news: CompareNews): Promise<void> => {
        if ("failure" in news || "compared" in news) {
            outcomes[news.pair] = "failure" in news ? "failed" : "compared";
        }
    };
    await comparisons.compare.lasting({ ...call, send }, "tab", { connection: "pgsql" }, { connection: "pgsql other" }, pairs, usual);
    expect(outcomes).toEqual([...Array.from({ length: 8 }, () => "failed"), "compared"]);
});

// Each column of the target is narrower than the one of the source. The first row fits everywhere.
// The second loses a digit in `a`, half a second in `b`, the fraction in `c`, digits in `d` and
// the time of day in `e`.
test.runIf(postgresql && mariadb)("values that the other column would change are reported in advance", async () => {
    await run("pgsql", "create table narrow (id int primary key, a numeric(6,2), b timestamp(0), c int, d real, e date)");
    await run("mysql", "create table narrow (id int primary key, a decimal(9,4), b datetime(3), c double, d double, e datetime)");
    await run(
        "mysql",
        "insert into narrow values (1, 1.25, '2026-01-01 10:00:00', 1, 0.1, '2026-01-01'), (2, 1.255, '2026-01-01 10:00:00.5', 1.5, 0.123456789, '2026-01-01 10:00')",
    );
    const pairs = [pairOf("pgsql", "mysql", "narrow", ["id", "a", "b", "c", "d", "e"])];
    await compare("pgsql", "mysql", pairs);
    const { notes } = await comparisons.script.lasting(call, "tab", all(pairs, "missing"));
    // Takes the column's letter from each note that counts exactly one value. A note of another
    // form would give undefined and fail, and so would one about `id`.
    expect(notes.map((note) => /^narrow\.(\w) .* 1 value /.exec(note)?.[1])).toEqual(["a", "b", "c", "d", "e"]);

    // SQLite stores whole numbers of 64 bits, and doubles.
    await run("sqlite", "create table narrow (id int primary key, a decimal)");
    await run("pgsql", "drop table narrow", "create table narrow (id int primary key, a numeric)");
    await run("pgsql", "insert into narrow values (1, 9223372036854775807), (2, 1.50), (3, 12345678901234.5678)");
    // 9223372036854775807 is the largest whole number of 64 bits, and 1.50 has an exact double.
    // The third number has 18 digits, more than a double can keep, so only this one is counted.
    const toSqlite = [pairOf("sqlite", "pgsql", "narrow", ["id", "a"])];
    await compare("sqlite", "pgsql", toSqlite);
    expect((await comparisons.script.lasting(call, "tab", all(toSqlite, "missing"))).notes).toEqual([expect.stringContaining("1 value ")]);
});

// Once a commit has been sent, only the server knows how it ends. The test holds a commit open
// with a lock, cancels meanwhile, and expects the server's own error to be reported.
test.runIf(postgresql)("cancelling during a commit reports the server's answer, not a cancellation", async () => {
    for (const side of ["pgsql", "pgsql other"]) {
        await run(side, "drop table if exists late", "create table late (id int primary key)", `insert into late values (${side.length})`);
    }
    // The trigger is deferred, so it runs during the commit and not during the insert. There it
    // waits for the lock 77 and then raises an error, so the commit fails.
    await run(
        "pgsql",
        "create or replace function refuse() returns trigger language plpgsql as $$ begin perform pg_advisory_xact_lock(77); raise 'Not today'; end $$",
        "create constraint trigger refuses after insert on late deferrable initially deferred for each row execute function refuse()",
    );
    const pairs = [pairOf("pgsql", "pgsql other", "late", ["id"])];
    await compare("pgsql", "pgsql other", pairs);
    // Another session must hold the lock, as a session never waits for an advisory lock of its
    // own.
    const other = await openBackendSession(processes, await targetOf("pgsql"));
    await other.query("select pg_advisory_lock(77)");
    const user = new AbortController();
    const running = comparisons.run.lasting({ ...call, signal: user.signal }, "tab", all(pairs, "missing"));
    // The expectation is attached before anything can fail, so that the rejection is never left
    // without a handler.
    const told = expect(running).rejects.toThrow(/^Not today\..* Nothing was changed\.$/);
    // Waits until the server lists a request for the lock that hasn't been granted. From then on,
    // the commit is known to be under way, and cancelling any earlier would test something else.
    await expect.poll(() => other.rows("select 1 from pg_locks where objid = 77 and not granted"), { timeout: 20_000 }).toHaveLength(1);
    user.abort(new Cancelled());
    // Only now can the trigger go on and fail. If cancelling had ended the call already, its
    // message would be a different one.
    await other.query("select pg_advisory_unlock(77)");
    await told;
    await other.close();
});

// Only `size` differs. An update that sets nothing else would make the database put the current
// time into `changed`, and the rows would differ again. The equal value must therefore be written,
// too.
test.runIf(mariadb)("a timestamp that the database updates at each change stays as it is if both sides are equal", async () => {
    for (const [side, size] of [
        ["mysql", 1],
        ["mysql other", 2],
    ] as const) {
        await run(
            side,
            "create table noted (id int primary key, size int, changed timestamp default now() on update now())",
            `insert into noted values (1, ${size}, '2020-01-01')`,
        );
    }
    const pairs = [pairOf("mysql", "mysql other", "noted", ["id", "size", "changed"])];
    await compare("mysql", "mysql other", pairs);
    await comparisons.run.lasting(call, "tab", all(pairs, "changed"));
    const [after] = await compare("mysql", "mysql other", pairs);
    expect(after!.equal).toBe(1);
});

/** The bytes of a point whose second coordinate is 2. */
const point = (x: string): string => `0101000000000000000000${x}0000000000000040`;

// Each row has 1.4 million bytes of text and 9 million of other data. Row 2 exists in the target
// with empty values, so one row is updated and the other one inserted. The text repeats a quote, a
// backslash and a character of four bytes, so a cut in the wrong place would damage it.
test.runIf(mariadb)("values arrive unchanged even if their statement is longer than the server allows", async () => {
    for (const id of ["mysql", "mysql other"]) {
        await run(id, "create table documents (id int primary key, word longtext collate utf8mb4_unicode_ci, photo longblob)");
    }
    await run("mysql", "insert into documents values (2, '', '')");
    await run(
        "mysql other",
        "insert into documents select seq, repeat('a''\\\\😀', 200000), repeat(x'00ff27', 3000000) from (select 1 as seq union select 2) s",
    );
    const pairs = [pairOf("mysql", "mysql other", "documents", ["id", "word", "photo"])];
    await compare("mysql", "mysql other", pairs);
    await comparisons.run.lasting(call, "tab", all(pairs, "changed", "missing"));
    // Compares hashes that the servers calculate, so the long values needn't be read.
    const question = "select id, sha2(word, 256), sha2(photo, 256) from documents order by id";
    expect(await run("mysql", question)).toEqual(await run("mysql other", question));
});

// Both shapes in SQLite have the same bytes, so only one of the two different points in MySQL can
// equal its counterpart. Rows 1 and 3 are equal, the latter because both sides are NULL, and row 2
// is changed.
test.runIf(mariadb)("shapes of two engines are equal if their texts are, and none is written in the other engine's bytes", async () => {
    await run("mysql", "drop table if exists places", "create table places (id int primary key, place point)");
    await run("mysql", "insert into places values (1, point(1, 2)), (2, point(2, 2)), (3, null)");
    await run("sqlite", "drop table if exists places", "create table places (id integer primary key, place point)");
    await run(
        "sqlite",
        `insert into places values ${listed(["f03f", "f03f"].map((x, at) => `${at + 1}, x'4750000100000000${point(x)}'`))}, (3, null)`,
    );
    const pairs = [pairOf("mysql", "sqlite", "places", ["id", "place"])];
    const [found] = await compare("mysql", "sqlite", pairs);
    expect([found!.equal, found!.changed]).toEqual([2, 1]);
    // Comparing is possible because both shapes are turned into text, but the source's bytes would
    // mean nothing to the target, so the change is refused.
    await expect(comparisons.run.lasting(call, "tab", all(pairs, "changed"))).rejects.toThrow("place has shapes of another engine");
});

describe.each(Object.keys(connections).filter((id) => !id.includes(" ")))("%s", (target) => {
    const source = `${target} other`;
    /** MySQL and MariaDB ignore the case of letters by default. */
    const folding = target === "sqlite" ? "collate nocase" : "";

    // The source has no foreign keys, so an order that works can only come from the target's keys.
    // The pairs are also listed in an unsuitable order, with orders before people.
    test("changes come in an order that the keys allow, even if rows refer to each other", async () => {
        // `place` can't be NULL, so two rows can't swap their places by setting one of them to
        // NULL for a moment, as they could with `code`.
        const people = "id int primary key, code varchar(10) unique, boss int, place smallint not null unique";
        const orders = "id int primary key, person int not null";
        // Tables that refer to others are dropped first, as the foreign keys would prevent it
        // otherwise.
        await run(target, ...["notes", "orders", "people"].map((table) => `drop table if exists ${table}`));
        await run(
            target,
            `create table people (${people}, foreign key (boss) references people (id))`,
            `create table orders (${orders}, foreign key (person) references people (id))`,
            "create table notes (id int primary key, person int, foreign key (person) references people (id) on delete cascade)",
            "insert into people values (1, 'a', null, 1), (2, 'b', 1, 2), (3, 'c', 2, 3), (6, 'x', 6, 6)",
            "insert into orders values (1, 1), (2, 3), (3, 6)",
        );
        await run(source, "drop table if exists orders", "drop table if exists people");
        await run(
            source,
            `create table people (${people})`,
            `create table orders (${orders})`,
            // 1 and 2 swap their codes and places, 4 takes the code and place of 3, which is deleted, and 4 and 5 are each other's boss.
            "insert into people values (1, 'b', 2, 2), (2, 'a', null, 1), (4, 'c', 5, 6), (5, 'd', 4, 3)",
            "insert into orders values (1, 4), (2, 5), (4, 5)",
        );
        // Some databases treat these as the same key.
        await run(target, `create table folded (code varchar(9) ${folding} primary key)`, "insert into folded values ('abc')");
        // "abc" and "ABC" are different keys in a comparison, which uses exact letters. Where the
        // target ignores case, the extra row must be deleted before the missing one can be
        // inserted.
        await run(source, "create table folded (code varchar(9) primary key)", "insert into folded values ('ABC')");
        const pairs = [
            pairOf(target, source, "folded", ["code"]),
            pairOf(target, source, "orders", ["id", "person"]),
            pairOf(target, source, "people", ["id", "code", "boss", "place"]),
        ];
        const found = await compare(target, source, pairs);
        // In orders, 1 and 2 are changed, 4 is missing and 3 is extra. In people, 1 and 2 are
        // changed, 4 and 5 are missing, and 3 and 6 are extra.
        expect(found.map(countsOf)).toEqual([
            { equal: 0, changed: 0, missing: 1, extra: 1, repeated: 0 },
            { equal: 0, changed: 2, missing: 1, extra: 1, repeated: 0 },
            { equal: 0, changed: 2, missing: 2, extra: 2, repeated: 0 },
        ]);
        const taken = all(pairs, "changed", "missing", "extra");
        const { notes } = await comparisons.script.lasting(call, "tab", taken);
        // The note comes from the foreign key that deletes along, and not from the rows: notes is
        // empty here.
        expect(notes).toEqual(["Loses data: rows of notes that refer to deleted rows of people are deleted, too."]);
        await comparisons.run.lasting(call, "tab", taken);
        const after = await compare(target, source, pairs);
        expect(after.map(({ equal, changed, missing, extra }) => [equal, changed + missing + extra])).toEqual([
            [1, 0],
            [3, 0],
            [4, 0],
        ]);
    });

    // Without a key, equal rows can't be told apart by their values. Three of the target's rows
    // are extra: two of the three ('a', 1) and one of the two ('b', NULL). ('A', 1) exists on both
    // sides and must stay, even where the server takes it for 'a'.
    test("only one of several equal rows is deleted, by a script too, and never one that only looks equal to the server", async () => {
        for (const side of [target, source]) {
            await run(side, "drop table if exists alike", `create table alike (word varchar(9) ${folding}, other int)`);
        }
        await run(target, "insert into alike values ('a', 1), ('a', 1), ('a', 1), ('A', 1), ('b', null), ('b', null)");
        await run(source, "insert into alike values ('a', 1), ('A', 1), ('b', null)");
        const pairs = [pairOf(target, source, "alike", ["word", "other"], ["word", "other"])];
        await compare(target, source, pairs);
        // If not all rows are taken, `except` lists the ones that are. So this takes only the row
        // with the number 1 in the result.
        const one: TakenRows = { ...all(pairs)[0]!, extra: { all: false, except: [1] } };
        const script = await comparisons.scriptText.lasting(call, "tab", [one]);
        await runScript(target, script);
        const [found] = await compare(target, source, pairs);
        // One of the three extra rows is gone. A statement without a limit would have deleted
        // every row with the same values, and the one that should stay as well.
        expect(found!.extra).toBe(2);
        await comparisons.run.lasting(call, "tab", all(pairs, "extra"));
        const [after] = await compare(target, source, pairs);
        expect([after!.equal, after!.extra]).toEqual([3, 0]);

        await run(target, "insert into alike values ('a', 2)");
        // Now only `word` is the key, and the target has two rows with "a". A statement that looks
        // for "a" would find both of them, so no script is written.
        const byWord = [pairOf(target, source, "alike", ["word", "other"])];
        await compare(target, source, byWord);
        await expect(comparisons.scriptText.lasting(call, "tab", all(byWord, "extra"))).rejects.toThrow("Rows of alike have the same key");
    });

    // Each side has a different id in watched, so one row is missing there and its insert runs the
    // trigger. The trigger adds a row to noted, which is about to get the missing rows 1 and 2
    // itself.
    test("triggers are reported in advance, and can write to a table that gets new rows, too", async () => {
        const id = { pgsql: "id serial primary key", mysql: "id int auto_increment primary key" }[target] ?? "id integer primary key";
        for (const side of [target, source]) {
            await run(
                side,
                "drop table if exists watched",
                "drop table if exists noted",
                "create table watched (id int primary key)",
                `create table noted (${id}, word varchar(9))`,
                `insert into watched values (${side.length})`,
            );
        }
        await run(source, "insert into noted (word) values ('a'), ('b')");
        // The quotes are doubled because PostgreSQL gets the function's body as a quoted text. For
        // the other engines they are made single again.
        const insert = "insert into noted (word) values (''new'');";
        const trigger = {
            pgsql: [
                `create or replace function act() returns trigger language plpgsql as 'begin ${insert} return new; end'`,
                "create trigger acts before insert on watched for each row execute function act()",
            ],
        }[target] ?? [
            `create trigger acts after insert on watched ${target === "mysql" ? "for each row" : ""} begin ${insert.replaceAll("''", "'")} end`,
        ];
        await run(target, ...trigger);
        const pairs = [pairOf(target, source, "watched", ["id"]), pairOf(target, source, "noted", ["id", "word"])];
        await compare(target, source, pairs);
        expect((await comparisons.script.lasting(call, "tab", all(pairs, "missing"))).notes).toEqual([
            "The trigger acts of watched runs for each change and may alter what is written, here or elsewhere.",
        ]);
        // If no rows are taken, no trigger runs, so there is nothing to report.
        expect((await comparisons.script.lasting(call, "tab", all(pairs))).notes).toEqual([]);
        await comparisons.run.lasting(call, "tab", all(pairs, "missing"));
        const [, noted] = await compare(target, source, pairs);
        // Both rows of the source have arrived with their own numbers, and the row of the trigger
        // is extra. It must not take the number 1 or 2, although it is written by the insert into
        // the other table.
        expect(countsOf(noted!)).toMatchObject({ equal: 2, changed: 0, extra: 1 });
    });

    const falling = ["generated by default as identity (increment by -1)", "default nextval('falling_numbers')"];
    // The target has the ids -1 and -2, and gets -3 and -4 from the source. Its sequence knows
    // nothing of these, and would hand out -3 next.
    test.runIf(target === "pgsql").each(falling)("descending numbers continue below the new rows: %s", async (numbered) => {
        for (const side of [target, source]) {
            await run(
                side,
                "drop table if exists falling",
                "drop sequence if exists falling_numbers",
                "create sequence falling_numbers increment by -1",
                `create table falling (id int ${numbered} primary key, size int)`,
                "insert into falling (size) values (1), (2)",
            );
        }
        await run(source, "insert into falling (size) values (3), (4)");
        const pairs = [pairOf(target, source, "falling", ["id", "size"])];
        await compare(target, source, pairs);
        await comparisons.run.lasting(call, "tab", all(pairs, "missing"));
        await run(target, "insert into falling (size) values (5)");
        // Since the numbers fall, the newest row has the smallest one, which must be below -4.
        expect(Number((await run(target, "select min(id) from falling"))[0]![0])).toBeLessThan(-4);
    });

    const numbered: Record<string, string[]> = {
        pgsql: ["int generated always as identity", "numeric(9) default nextval('shared_numbers')"],
        mysql: ["int auto_increment", ...(onMysql ? [] : ["int default nextval(shared_numbers)"])],
        sqlite: ["integer"],
    };
    // The source has plain numbers, while the target's come from its own counter, written in each
    // way that the engine offers. `twice` is calculated on both sides, and can't be written.
    test.each(numbered[target]!)("numbers continue after the new rows, and computed columns are left to the database: %s", async (id) => {
        if (id.includes("shared_numbers")) {
            // The sequence must exist before a table can use it as a default.
            await run(target, "create sequence shared_numbers");
        }
        for (const side of [target, source]) {
            await run(
                side,
                "drop table if exists counted",
                `create table counted (id ${side === target ? id : "int"} primary key, size int, twice int generated always as (size * 2) stored)`,
            );
        }
        await run(target, "insert into counted (size) values (5)");
        // Row 1 is changed, and 0 and 7 are missing, which makes three changes. MySQL normally
        // takes a 0 in an auto_increment column as a request for the next number, so this row
        // shows whether the 0 is kept.
        await run(source, "insert into counted (id, size) values (0, 1), (1, 6), (7, 7)");
        const pairs = [pairOf(target, source, "counted", ["id", "size", "twice"])];
        await compare(target, source, pairs);
        expect(await comparisons.run.lasting(call, "tab", all(pairs, "changed", "missing"))).toBe(3);
        const [after] = await compare(target, source, pairs);
        expect(after!.equal).toBe(3);
        // With another key, the numbers are values like any others, unless only the database may set them.
        await run(source, "update counted set id = 50 where size = 7");
        const bySize = [pairOf(target, source, "counted", ["id", "size"], ["size"])];
        await compare(target, source, bySize);
        // Size 7 now has the id 50 in the source and 7 in the target. The id is updated, except
        // for "generated always", where PostgreSQL accepts no other value, so nothing is changed.
        expect(await comparisons.run.lasting(call, "tab", all(bySize, "changed"))).toBe(id.includes("always") ? 0 : 1);
        await run(target, "insert into counted (size) values (8)");
        // With "generated always", the highest id is still 7 before the last insert, so the
        // maximum only reaches 8 if the counter was moved past the rows that were inserted.
        expect(Number((await run(target, "select max(id) from counted"))[0]![0])).toBeGreaterThanOrEqual(8);
    });
});
