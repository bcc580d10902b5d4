// Values that drivers, stores and spreadsheets tend to change, and how they look unchanged. `backend/sessions/exactValues.test.ts` follows
// each from its server through the store to the grid, the clipboard and every export format.
import type { SavedConnection } from "../backend/connections/savedConnection.ts";
import type { EngineId } from "../language/engines.ts";
import { databaseServer, onMysql } from "./databaseServers.ts";
import { startScriptedSqlServer } from "./scriptedSqlServer.ts";
import { allSqlServerValues, sqlServerValues } from "./sqlServerValues.ts";

/**
 * `values` pairs an expression in the engine's own SQL with its expected text, where null stands
 * for NULL and differs from an empty string. `settings` have to run in the same session as the
 * expressions, since some results depend on them.
 */
export interface EngineValues {
    /** Undefined if no server is available. */
    connection: Partial<SavedConnection> | undefined;
    /** Statements that run first. */
    settings?: string[];
    /** The expression, and the text that it has to return. */
    values: [expression: string, text: string | null][];
    /** Creates an empty table `copy` that can store a row of `select`. A scripted server has no tables. */
    makeTable?: (select: string) => string;
}

/** Types that only MySQL or only MariaDB has. */
const ownValues: [expression: string, text: string][] = onMysql
    ? [['cast(\'{"a": 1.5, "b": [12345678901234567890]}\' as json)', '{"a": 1.5, "b": [12345678901234567890]}']]
    : [
          ['json_compact(\'{"a": 1.10, "b": [12345678901234567890]}\')', '{"a":1.10,"b":[12345678901234567890]}'],
          ["cast('0b5ffd5c-3a1e-4f0a-8a2b-1f3d2c4b5a69' as uuid)", "0b5ffd5c-3a1e-4f0a-8a2b-1f3d2c4b5a69"],
      ];

/**
 * Each looks harmless but can be changed on the way: "007" can lose its zeros, "1/2" can become a
 * date and "=1+1" a formula, and "NULL" can be confused with a missing value. "_x0041_" is how
 * Excel files escape the letter A, so it has to be escaped itself to survive there. The line
 * breaks come both with and without a carriage return.
 */
const texts = [
    "",
    " ",
    "a\tb",
    'say "hi"',
    "it's",
    "one\ntwo",
    "{cr}\\one\r\ntwo",
    "1,5",
    "007",
    "1/2",
    "=1+1",
    "NULL",
    "Zoë Ωμέγα שלום 数据 😀",
    "a\\b",
    "_x0041_",
    "x".repeat(600),
];
/**
 * Pairs each text with a literal that yields it. The default doubles single quotes, so `it's`
 * becomes `'it''s'`, and leaves backslashes alone. That suits PostgreSQL and SQLite; MySQL and
 * MariaDB pass their own function.
 */
const textValues = (write: (text: string) => string = (text) => `'${text.replaceAll("'", "''")}'`): EngineValues["values"] =>
    texts.map((text) => [write(text), text]);

/**
 * Awaited while the module loads, so importing it already asks for the servers. A server that
 * isn't installed leaves its `connection` undefined, while its values are still listed, so tests
 * have to check the connection first.
 */
const postgresql = await databaseServer("postgresql");
const mariadb = await databaseServer("mariadb");
/**
 * Scripted, so it needs no installation and its connection is always present. It has no
 * `makeTable`, and its binary values are expected as hexadecimal digits.
 */
const sqlServer = await startScriptedSqlServer(() => allSqlServerValues);

/**
 * The expected texts belong to the settings next to them: with the time zone of Kolkata, midnight
 * UTC has to read 05:30:00 with the offset +05:30. Many values lie at the edge of a type or beyond
 * what a JavaScript number holds: 9223372036854775807 would turn into 9223372036854776000 if it
 * passed through one.
 */
export const exactValues: Partial<Record<EngineId, EngineValues>> = {
    pgsql: {
        connection: postgresql && { host: "127.0.0.1", port: postgresql.port, user: "postgres", tls: "off" },
        settings: ["set timezone to 'Asia/Kolkata'"],
        // `limit 0` takes over the names and types of the columns but no rows, so the values reach
        // the table only when the test inserts them.
        makeTable: (select) => `create temp table copy as ${select} limit 0`,
        values: [
            ...textValues(),
            ["null::text", null],
            ["2147483647", "2147483647"],
            ["9223372036854775807", "9223372036854775807"],
            ["(-9223372036854775808)::bigint", "-9223372036854775808"],
            ["1234567890123456789012345678.0123456789", "1234567890123456789012345678.0123456789"],
            ["1.50::numeric(9, 2)", "1.50"],
            ["0.1::float8 + 0.2::float8", "0.30000000000000004"],
            ["0.1::real", "0.1"],
            ["'-1.5e-300'::float8", "-1.5e-300"],
            ["'NaN'::float8", "NaN"],
            ["'-Infinity'::float8", "-Infinity"],
            ["true", "true"],
            ["date '2019-03-31'", "2019-03-31"],
            ["date '0044-03-15 BC'", "0044-03-15 BC"],
            ["date '12024-01-01'", "12024-01-01"],
            ["'infinity'::date", "infinity"],
            ["timestamp '2019-03-31 02:00:00'", "2019-03-31 02:00:00"],
            ["timestamp '1899-12-30 23:59:59.999999'", "1899-12-30 23:59:59.999999"],
            ["timestamptz '2024-03-01 00:00:00.123456 UTC'", "2024-03-01 05:30:00.123456+05:30"],
            ["time '23:59:59.999999'", "23:59:59.999999"],
            ["time '08:30'", "08:30:00"],
            ["timetz '08:30+02'", "08:30:00+02"],
            ["interval '1 mon -2 days 3.5s'", "1 mon -2 days +00:00:03.5"],
            ["'\\x00ff10'::bytea", "00ff10"],
            ["''::bytea", ""],
            ['\'{"a": 1.10, "b": [12345678901234567890]}\'::jsonb', '{"a": 1.10, "b": [12345678901234567890]}'],
            ["'<a>1</a>'::xml", "<a>1</a>"],
            ["array['a,b', '\"', null]", '{"a,b","\\"",NULL}'],
            ["'0b5ffd5c-3a1e-4f0a-8a2b-1f3d2c4b5a69'::uuid", "0b5ffd5c-3a1e-4f0a-8a2b-1f3d2c4b5a69"],
            ["B'00101'", "00101"],
        ],
    },
    mssql: {
        connection: { host: "127.0.0.1", port: sqlServer.port, user: "sa", tls: "off" },
        values: sqlServerValues.map(([type, , , , value]) => [type, value instanceof Uint8Array ? value.toString("hex") : value]),
    },
    mysql: {
        connection: mariadb && { host: "127.0.0.1", port: mariadb.port, user: "root", database: "mysql", tls: "off" },
        settings: ["set time_zone = '+05:30'"],
        // Backslashes are doubled in the texts below because these servers read them as escapes by
        // default: `'a\b'` would contain a backspace instead of a backslash and a "b".
        makeTable: (select) => `create temporary table copy as ${select} limit 0`,
        values: [
            ...textValues((text) => `'${text.replaceAll("\\", "\\\\").replaceAll("'", "''")}'`),
            ["cast(null as char)", null],
            ["cast(18446744073709551615 as unsigned)", "18446744073709551615"],
            ["-9223372036854775808", "-9223372036854775808"],
            ["1234567890123456789012345678.0123456789", "1234567890123456789012345678.0123456789"],
            ["cast(1.5 as decimal(9, 2))", "1.50"],
            ["0.1e0 + 0.2e0", "0.30000000000000004"],
            ["-1.5e-300", "-1.5e-300"],
            ["date '2019-03-31'", "2019-03-31"],
            ["date '9999-12-31'", "9999-12-31"],
            ["timestamp '2019-03-31 02:00:00'", "2019-03-31 02:00:00"],
            ["timestamp '1899-12-30 23:59:59.999999'", "1899-12-30 23:59:59.999999"],
            ["time '23:59:59.999999'", "23:59:59.999999"],
            ["time '-838:59:59'", "-838:59:59"],
            ["x'00ff10'", "00ff10"],
            ["x''", ""],
            ...ownValues,
        ],
    },
    sqlite: {
        connection: { file: "values.db" },
        // A temporary table belongs to its connection, so the rows have to be written and read in
        // the session that created it. Among the values below, 9e999 is too large for a
        // floating-point number and becomes infinity, and 1.0 has to keep its decimal place to
        // stay distinct from an integer.
        makeTable: (select) => `create temp table copy as ${select} limit 0`,
        values: [
            ...textValues(),
            ["null", null],
            ["9223372036854775807", "9223372036854775807"],
            ["-9223372036854775808", "-9223372036854775808"],
            ["326335020369620480", "326335020369620480"],
            ["0.1 + 0.2", "0.30000000000000004"],
            ["1.0", "1.0"],
            ["9e999", "Infinity"],
            ["x'00ff10'", "00ff10"],
        ],
    },
};
