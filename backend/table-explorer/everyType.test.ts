// Checks all types of all engines that can run here against one rule: pages, orders and filters return the same as the server's complete
// result.
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { databaseServer, onMysql } from "../../tools/databaseServers.ts";
import { openWatchedSessions } from "../../tools/sessionTest.ts";
import type { ResultColumn } from "../sessions/engineSession.ts";
import { changedTable } from "./changeGenerator/changeUtils.ts";
import type { TableQuery } from "./queryBuilder/tableQuery.ts";
import { readPage } from "./readPage.ts";
import { begunValue, type PageEnd, type RowEdit } from "./requests.ts";
import { ChangeRun } from "./saveChanges.ts";
import { wholeValues } from "./wholeValues.ts";

/**
 * Without a server, the result is undefined. Its port is then left out below, and its engine isn't
 * tested.
 */
const [postgresql, mariadb] = await Promise.all([databaseServer("postgresql"), databaseServer("mariadb")]);
const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
// Leaves an empty database file for the SQLite session to open.
new DatabaseSync(join(folder, "types.db")).close();
const sessions = openWatchedSessions(folder, {
    pgsql: { engine: "pgsql", host: "127.0.0.1", port: postgresql?.port, user: "postgres", database: "postgres" },
    mysql: { engine: "mysql", host: "127.0.0.1", port: mariadb?.port, user: "root", database: "test" },
    sqlite: { engine: "sqlite", file: join(folder, "types.db") },
});
// The sessions have to end first, since one of them uses the database file in this folder.
afterAll(async () => {
    await sessions.end();
    rmSync(folder, { recursive: true });
});

/**
 * Only adds the quotation marks. An apostrophe within a text must already be doubled, as in
 * `it''s`.
 */
const quoted = (...texts: string[]): string[] => texts.map((text) => `'${text}'`);
/** Servers only sort by the beginning of a text. */
const long = "x".repeat(1500);
/**
 * The two long texts differ only in their last character, after 1500 equal ones, so sorting by a
 * beginning can't tell them apart.
 */
const texts = quoted("", "a", "B", "b", "Ä", "10", "9", `${long}2`, `${long}1`, 'say "no"', "it''s", " x");
const moments = quoted("2024-05-01 10:30:00", "2024-05-01 10:30:01", "2024-05-01 00:00:00", "1999-12-31 23:59:59", "9999-12-31 00:00:00");
/**
 * The last of these would become a moment in the year 10000 if it were rounded to whole seconds.
 */
const fractions = [...moments, ...quoted("2024-05-01 10:30:00.25", "9999-12-31 23:59:59.999999")];
const dates = quoted("2024-05-01", "2024-04-30", "2024-05-31", "1999-12-31", "9999-12-31", "1000-01-01");
const numbers = ["0", "1", "-1", "7.5", "-7.25", "100"];

/**
 * The names are column types as they appear in CREATE TABLE, and the values are SQL expressions
 * that go into INSERT unchanged. So texts need their quotation marks here, while `1.0/7` is
 * calculated by the server. An empty name makes a column without a type, which SQLite allows.
 */
const types: Partial<Record<EngineId, Record<string, string[]>>> = {
    pgsql: {
        boolean: ["true", "false"],
        int: ["0", "-5", "2147483647"],
        bigint: ["0", "9223372036854775807", "-9223372036854775808"],
        numeric: [...numbers, "12345678901234567890.0123456789", "'NaN'"],
        real: [...numbers, "1.0/7", "1.0/3", "'NaN'", "'Infinity'"],
        "double precision": [...numbers, "1.0/7", "'-Infinity'"],
        money: ["1.5", "-7", "1000000"],
        text: texts,
        "varchar(2000)": texts,
        "char(4)": quoted("a", "b", "B", ""),
        bytea: [...quoted("\\x00", "\\x00ff", "\\xff", ""), `decode('${"ab".repeat(400)}', 'hex')`],
        date: [...dates, ...quoted("infinity", "0044-03-15 BC", "12024-01-01")],
        timestamp: [...fractions, ...quoted("infinity", "-infinity", "12024-01-01 00:00:00")],
        timestamptz: [...fractions, "'infinity'"],
        time: quoted("10:30", "23:59:59.999999", "00:00"),
        timetz: quoted("10:30+02", "10:30+01", "00:00+00"),
        interval: quoted("1 mon", "30 days", "-1 day", "3.5 s"),
        uuid: quoted("0b5ffd5c-3a1e-4f0a-8a2b-1f3d2c4b5a69", "ffffffff-3a1e-4f0a-8a2b-1f3d2c4b5a69"),
        json: quoted('{"b":1.10,  "a":2}', "[1]", "null"),
        jsonb: quoted('{"b":1.10,  "a":2}', "[1]", "null", "2", '"x"'),
        xml: quoted("<a>1</a>", "<b/>"),
        point: quoted("(1,2)", "(0,5)"),
        "int[]": quoted("{1,2,NULL}", "{}", "{9}"),
        inet: quoted("10.0.0.1", "9.0.0.1", "2001:db8::1/64"),
        int4range: quoted("[1,10)", "empty", "[2,)"),
        "bit(5)": ["B'00101'", "B'10000'"],
        mood: quoted("sad", "fine", "happy"),
        tsvector: quoted("a b", "c"),
        hstore: quoted("a=>1", "b=>NULL", ""),
    },
    mysql: {
        "tinyint(1)": ["0", "1", "-5"],
        "bigint unsigned": ["0", "18446744073709551615", "5"],
        "decimal(40, 20)": [...numbers, "12345678901234567890.0123456789"],
        float: [...numbers, "1/7", "2/7", "1e10/7", "16777216", "1e-30/7"],
        double: [...numbers, "1e0/7", "1e300/7"],
        "bit(1)": ["0", "1"],
        "bit(10)": ["0", "1", "511", "1000"],
        year: ["1999", "2024", "0"],
        text: texts,
        "varchar(200)": texts.filter((text) => text.length < 200),
        "varchar(2000)": texts,
        "varchar(90) character set latin1 collate latin1_bin": texts.filter((text) => text.length < 90),
        "char(4)": quoted("a", "b", "B", ""),
        json: quoted('{"b":1.10,  "a":2}', "[1]", "null"),
        "binary(2)": ["x'00ff'", "x'ff00'"],
        "varbinary(600)": ["x'00'", "x''", `x'${"ab".repeat(400)}'`],
        blob: ["x'00'", "x''", `x'${"ab".repeat(1400)}00'`, `x'${"ab".repeat(1400)}01'`],
        date: [...dates, ...quoted("0000-00-00", "2024-05-00")],
        datetime: [...moments, "'0000-00-00 00:00:00'"],
        "datetime(6)": fractions,
        "timestamp(3) null": fractions.filter((text) => !text.includes("9999")),
        time: quoted("-838:59:59", "10:30:00", "838:59:59"),
        "enum('small', 'medium', 'large', '10')": quoted("small", "medium", "large", "10"),
        "set('new', 'old', 'blue')": quoted("new", "old", "new,blue", "", "old,blue"),
        geometry: ["point(1, 2)", "point(0, 5)"],
        ...(onMysql
            ? {
                  "varchar(90) character set utf8mb4 collate utf8mb4_0900_ai_ci": [...texts.filter((text) => text.length < 90), "'a '"],
                  "varchar(90) character set utf8mb4 collate utf8mb4_0900_as_cs": [...texts.filter((text) => text.length < 90), "'a '"],
                  "char(4) character set utf8mb4 collate utf8mb4_0900_bin": quoted("a", "b", "B", ""),
                  "point srid 4326": ["st_srid(point(10, 50), 4326)", "st_srid(point(0, 5), 4326)"],
                  "vector(3)": quoted("[1,2,3]", "[0,0.1,-5]").map((text) => `string_to_vector(${text})`),
              }
            : {
                  uuid: quoted("0b5ffd5c-3a1e-4f0a-8a2b-1f3d2c4b5a69", "ffffffff-3a1e-4f0a-8a2b-1f3d2c4b5a69"),
                  inet6: quoted("::1", "2001:db8::ff00:42:8329"),
              }),
    },
    sqlite: {
        integer: ["0", "-5", "9223372036854775807", "'seven'"],
        real: [...numbers, "1.0/7", "9e999"],
        "decimal(10, 2)": [...numbers, "'12345678901234567890.5'"],
        text: [...texts, "'b' || char(0) || 'a'", "'b' || char(0)"],
        "varchar(9) collate nocase": texts,
        blob: ["x'00'", "x''", "x'00ff'", `x'${"ab".repeat(400)}'`],
        "": ["5", "-7", "'five'", "'7a'"],
        date: dates,
        datetime: [...quoted("2024-05-01", "2024-05-01T10:30:00", "2024-05-01T10:30:00.5"), ...fractions],
        boolean: ["true", "false", "'yes'"],
        json: quoted('{"b":1.10}', "[1]"),
    },
};
/**
 * More rows than any type has values, so that values repeat and the id has to decide between equal
 * ones.
 */
const rowCount = 60;

/** By column name. */
const named = (row: (string | null)[]): [string, string | null][] => row.slice(1).map((value, at) => [`c${at}`, value]);
/**
 * The id is the first cell of each row, because it is the first column of the table.
 */
const idsOf = (found: (string | null)[][]): (string | null)[] => found.map(([id]) => id!);

/** Types that the server itself can't sort, or not by what is shown. */
function orderOf(engine: EngineId, type: string, column: string): string {
    // Must sort as the explorer does, which also converts these types to text.
    if (engine === "pgsql" && ["json", "xml", "point", "hstore"].includes(type)) {
        return `${column}::text`;
    }
    // MariaDB sorts long values by their beginnings, and MySQL by more of them.
    const isLong = /^(?:text|blob|json|varchar\(2000\))$/.test(type);
    // Has to be the same number of letters by which the explorer sorts in MySQL. The two long
    // texts are then equal, and the id decides.
    return onMysql && engine === "mysql" && isLong ? `left(${column}, 250)` : column;
}

/**
 * SQLite needs no server, so at least one engine is always tested.
 */
const engines = [...(postgresql ? ["pgsql"] : []), ...(mariadb ? ["mysql"] : []), "sqlite"] as const;
test.each(engines)("%s", { timeout: 300_000 }, async (name) => {
    const engine = name as EngineId;
    const session = await sessions.open(engine, undefined, undefined, { takesSeveral: true });
    const columns = Object.entries(types[engine]!);
    const path = engine === "pgsql" ? "public.every_type" : "every_type";
    const before = {
        pgsql: [
            "create type mood as enum ('sad', 'fine', 'happy')",
            "create extension hstore",
            "select ''::hstore",
            "set search_path to public",
        ],
        mysql: ["set sql_mode = ''"],
        sqlite: [],
    }[engine as string]!;
    // The column `c0` has the position 1 in the table, as the id comes before it. This is why `at
    // + 1` is used for positions from here on.
    const create = `create table ${path} (id int primary key, ${columns.map(([type], at) => `c${at} ${type}`).join(", ")})`;
    const rows = Array.from({ length: rowCount }, (_, row) => {
        // Picks one of the type's values or null. For a first column with two values there are
        // three choices: row 0 gets the first value, row 1 the second (7 % 3 = 1) and row 2 null
        // (14 % 3 = 2). With exactly seven choices, as for MySQL's `datetime`, `row * 7` alone
        // would give every row the same value. Adding `row >> 3` moves on to the next one after
        // every eight rows.
        const values = columns.map(([, of], at) => [...of, "null"][(row * 7 + at + (row >> 3)) % (of.length + 1)]!);
        return `(${[row, ...values].join(", ")})`;
    });
    for (const statement of [...before, create, ...rows.map((row) => `insert into ${path} values ${row}`)]) {
        await session.query(statement);
    }
    let described: ResultColumn[] = [];
    // Only the description of the columns is kept. It tells how the session itself reports each
    // type, which may differ from the name in CREATE TABLE.
    await session.stream(`select * from ${path}`, (_, given) => void (described = given));
    // Only the id counts as indexed and never null. The key is missing here, since each check
    // chooses its own.
    const shape = {
        columns: described.map((column, at) => ({ ...column, nullable: at > 0, hasDefault: false, isIndexed: at === 0 })),
        references: [],
        referencedBy: [],
    };
    const { signal } = new AbortController();
    const place = { connection: "", schema: engine === "pgsql" ? "public" : "", name: "every_type" };
    // Reads page after page and joins them. `key` holds positions of columns, so `[0]` is the id
    // and `[at + 1, 0]` is a tested column followed by the id.
    const read = async (key: number[], query: Partial<TableQuery>, count: number): Promise<(string | null)[][]> => {
        const table = { session, engine, place, shape: { ...shape, key }, signal };
        const found: (string | null)[][] = [];
        let after: PageEnd | undefined;
        do {
            const page = await readPage(table, { filters: [], order: [], ...query }, after, count);
            found.push(...page.rows);
            // Each page starts where the previous one ended. If pages repeated rows, this could go
            // on forever, so the loop stops once there are more rows than the table has, and the
            // comparison then fails.
            after = page.end;
        } while (after && found.length <= rowCount);
        return found;
    };

    // Collected instead of thrown, so that one run reports the problems of all types.
    const failures: string[] = [];
    const check = (what: string, found: unknown, expected: unknown): void => {
        if (JSON.stringify(found) !== JSON.stringify(expected)) {
            failures.push(`${what}: ${JSON.stringify(found)} and not ${JSON.stringify(expected)}`);
        }
    };
    // Later checks compare their results with these rows in sequence, so they must be in the order
    // of their ids.
    const all = await read([0], {}, 1000);
    for (const [at, [type]] of columns.entries()) {
        const column = `c${at}`;
        const what = `${type || "no type"} ${shape.columns[at + 1]!.type} ${shape.columns[at + 1]!.kind}`;
        try {
            for (const descending of [false, true]) {
                const direction = descending ? " desc" : "";
                const order = orderOf(engine, type, column);
                // The expected order comes from the server, in one complete result. The id has the
                // same direction as the column, because the pages also sort equal values that way.
                const whole = await session.rows(`select id from ${path} order by ${order}${direction}, id${direction}`);
                const query = { order: [{ column, descending }] };
                // Seven rows a page make nine pages of the 60 rows, so some pages end between
                // equal values.
                check(`${what}${direction}`, idsOf(await read([0], query, 7)), idsOf(whole as string[][]));
                // Skips only the check with the column as a key. The other direction and the
                // filters below still run for these types.
                if (engine === "mysql" && /text|json|blob|2000|vector|geometry|point/.test(type)) {
                    // No key can contain these types, or values as long as these.
                    continue;
                }
                // Rows with null are left out on both sides, because here the column is part of
                // the key.
                const known = await session.rows(
                    `select id from ${path} where ${column} is not null order by ${order}${direction}, id${direction}`,
                );
                check(
                    `${what}${direction} as a key`,
                    idsOf(await read([at + 1, 0], { ...query, where: `${column} is not null` }, 7)),
                    idsOf(known as string[][]),
                );
            }
            // The displayed key finds each row, and only that row.
            const known = await read([at + 1, 0], { where: `${column} is not null` }, 1000);
            // The values are in the order of the key `[at + 1, 0]`: first the column as it is
            // shown, then the id.
            const keys = known.map((row) => [row[at + 1]!, row[0]!]);
            check(
                `${what}: rows by their keys`,
                await wholeValues({ session, engine, place, shape: { ...shape, key: [at + 1, 0] }, signal }, keys, 0),
                idsOf(known),
            );
            // Filters once for each different value, however many rows have it.
            for (const value of new Set(all.map((row) => row[at + 1]!))) {
                const filtered = async (is: "equal" | "less" | "more" | "contained", not: boolean): Promise<(string | null)[]> =>
                    idsOf(await read([0], { filters: [{ column, is, not, value: value! }] }, 1000));
                // A zero character is shown as a sign.
                if (value === null || value.length >= 500 || value.includes("\u2400")) {
                    continue;
                }
                const [equal, less, more] = [await filtered("equal", false), await filtered("less", false), await filtered("more", false)];
                const shown = all.filter((row) => row[at + 1] === value).map(([id]) => id!);
                // Looks only for missing rows. The filter may find more than those that look the
                // same, for example "a" and "B" in other cases if the collation ignores them.
                check(
                    `${what} = ${value}`,
                    shown.filter((id) => !equal.includes(id)),
                    [],
                );
                const containing = await filtered("contained", false);
                // In a text, SQLite writes the largest numbers in another way.
                const isOther = engine === "sqlite" && /^(?:Infinity|\d{20}\.0)$/.test(value);
                check(
                    `${what} contains ${value}`,
                    shown.filter((id) => !isOther && !containing.includes(id)),
                    [],
                );
                // Each row with a value must be in exactly one of the three results, so a gap or a
                // repeated row changes this list. The ids are texts and are sorted as numbers,
                // because "10" would otherwise come before "9".
                const parts = [...less, ...equal, ...more].map(Number).toSorted((one, other) => one - other);
                check(
                    `${what} <=> ${value}`,
                    parts,
                    all.filter((row) => row[at + 1] !== null).map(([id]) => Number(id)),
                );
                // The negated filter must also return the rows with null, which a plain `<>` in
                // SQL would leave out.
                const others = await filtered("equal", true);
                check(
                    `${what} <> ${value}`,
                    others,
                    idsOf(all).filter((id) => !equal.includes(id)),
                );
            }
        } catch (error) {
            // A type that fails altogether is noted, and the next one is still checked.
            failures.push(`${what}: ${(error as Error).message}`);
        }
    }

    // A displayed value can be typed into any row and is saved unchanged. Here each row gets the values of the next one.
    const whole = await read([], { order: [{ column: "id" }] }, 1000);
    // The last row gets the values of the first one, as (59 + 1) % 60 is 0. The id isn't among the
    // values, so every key stays valid while the rows are saved.
    const edits = whole.map((row, at): RowEdit => {
        const before = named(row).map(([column, value], of): [string, string | null] => {
            // For long bytes, `before` has only the first 500 digits and the full length. Two
            // digits make a byte, so 800 digits count as 400.
            const isLong = ["binary", "spatial"].includes(shape.columns[of + 1]!.kind) && value !== null && value.length > 500;
            return [column, isLong ? begunValue(value.slice(0, 500), value.length / 2) : value];
        });
        const values = Object.fromEntries(named(whole[(at + 1) % whole.length]!));
        return { name: row[0]!, does: "update", key: [row[0]!], values, before: Object.fromEntries(before) };
    });
    const table = changedTable({ engine, place, shape: { ...shape, key: [0] } });
    // None of these edits takes a value from a file, so a request for one is an error.
    const files = { ask: () => Promise.reject(new Error("No files here.")) };
    const saved = await new ChangeRun(session, table, files, signal, async () => {}).save(edits, () => {});
    // Any conflict would mean that a value in `before` wasn't recognized as the one still stored.
    check("saved", [saved.conflicts, saved.refused], [[], undefined]);
    const now = await read([], { order: [{ column: "id" }] }, 1000);
    for (const [at, [type]] of columns.entries()) {
        // Taken from the rows as they were before saving, shifted by one. The comparison is by
        // shown text, so a value that lost digits or changed its form on the way is reported.
        const wanted = whole.map((_, row) => whole[(row + 1) % whole.length]![at + 1]!);
        check(
            `${type} as it is typed`,
            now.map((row) => row[at + 1]!),
            wanted,
        );
    }
    // Closed before the expectation, which throws if there are failures.
    await session.close();
    expect(failures).toEqual([]);
});
