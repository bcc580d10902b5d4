import type { EngineId } from "../../language/engines.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import { binaryValueSql } from "../binary-value/binaryValueSql.ts";
import type { Cell, ResultColumn } from "../sessions/engineSession.ts";
import { booleanSql, isSqliteNumber, valueSql } from "../sqlValues.ts";
import type { Placing, QueryParts, StandIn, StatementValues, TableExplorerProvider, ValueColumn } from "./tableExplorerProvider.ts";

const clauses = ({ select, from, where, order }: QueryParts): string =>
    `SELECT ${select} FROM ${from}${where ? ` WHERE ${where}` : ""}${order ? ` ORDER BY ${order}` : ""}`;

const limited = (query: QueryParts, rows: number): string => `${clauses(query)} LIMIT ${rows}`;

const isPlainNumber = (text: string): boolean => /^-?\d+(?:\.\d+)?(?:e[-+]?\d+)?$/i.test(text);

const hexadecimal = (value: Uint8Array): string => Buffer.from(value).toString("hex");

/** Adds a parameter and answers its number. */
const numberOf = ({ parameters }: StatementValues, value: string): number => parameters.push(value);

/** Wide enough that no value is cut on its way, and still of the column's own kind, so that its index serves. */
function mssqlType(type: string): string {
    const [, name = ""] = /^(n?(?:var)?char)\b/i.exec(type) ?? [];
    return name ? `${/^n/i.test(name) ? "n" : ""}varchar(max)` : type;
}

/** Of these the server makes what the column needs. */
const unconverted = /^(?:n?text|xml|sql_variant|udt|geometry|geography|hierarchyid)\b/i;

/** PostgreSQL neither compares nor orders these. */
const incomparable = /^(?:json|jsonpath|xml|point|line|lseg|box|path|polygon|circle|aclitem|refcursor|txid_snapshot|pg_snapshot)$/;

const asPgsqlText = (name: string, { type }: ValueColumn): StandIn | undefined =>
    incomparable.test(type) ? { name: `${name}::text`, column: { type: "text", kind: "text" } } : undefined;

/** SQL Server refuses to compare the long ones, and takes each number in a variant for more than any text. */
const asMssqlText = (name: string, { type }: ValueColumn): StandIn | undefined =>
    /^(?:n?text|xml|sql_variant)$/i.test(type)
        ? { name: `CONVERT(nvarchar(max), ${name}, 121)`, column: { type: "nvarchar(max)", kind: "text" } }
        : undefined;

/** Oracle compares no long texts; more of them than this needn't fit into one that it compares. */
const asOracleText = (name: string, { type }: ValueColumn): StandIn | undefined =>
    /^n?clob$/i.test(type) ? { name: `DBMS_LOB.SUBSTR(${name}, 1000, 1)`, column: { type: "VARCHAR2", kind: "text" } } : undefined;

const placedBy =
    (standIn: typeof asPgsqlText) =>
    (name: string, column: ValueColumn): Placing | undefined => {
        const text = standIn(name, column);
        return text && { ...text, value: text.name };
    };

const mysqlNumber: ValueColumn = { type: "double", kind: "number" };
/** MySQL orders texts and bytes by their first 1024 bytes only, and a letter takes two to four of these. */
const orderedLetters = 250;
const mostOrderedLetters = 512;

/** In bytes; the longest key has 3072, and a letter may be ordered by more bytes than it has. */
const orderedKey = "max_sort_length = 8192";

/** MariaDB reads the first comment and MySQL the second one. */
function mysqlByWholeKeys(query: string, key: readonly ResultColumn[]): string {
    const isLong = key.some(({ type }) => Number(/^var(?:char|binary)\((\d+)\)/.exec(type)?.[1]) > orderedLetters);
    return isLong ? `/*M! SET STATEMENT ${orderedKey} FOR */ ${query.replace("SELECT", `SELECT /*+ SET_VAR(${orderedKey}) */`)}` : query;
}

/** In seconds; no clock is ever set back by more. */
const mostSetBack = 3 * 3600;
const lastMysqlSecond = 2 ** 31 - 1;

function mysqlPlacing(name: string, { type, kind }: ValueColumn): Placing | undefined {
    // In the hour in which the clocks are set back, two moments are written in the same way.
    if (type.startsWith("timestamp")) {
        const seconds = `UNIX_TIMESTAMP(${name})`;
        return {
            name,
            column: mysqlNumber,
            value: seconds,
            compared: seconds,
            near(value, descending) {
                const limit = Math.floor(Number(value)) + (descending ? mostSetBack : -mostSetBack);
                return limit > 0 && limit < lastMysqlSecond ? `${name} ${descending ? "<=" : ">="} FROM_UNIXTIME(${limit})` : undefined;
            },
        };
    }
    // Their order is that of their numbers, but a text is compared with their letters; and a float is written with six digits.
    if (/^(?:enum|set|bit|float)\b/.test(type)) {
        return { name, column: mysqlNumber, value: `${name} + 0` };
    }
    const [, length] = /^var(?:char|binary)\((\d+)\)/.exec(type) ?? [];
    if (Number(length) > mostOrderedLetters || /^(?:medium|long)?(?:text|blob)$|^json$/.test(type)) {
        const beginning = `LEFT(${name}, ${orderedLetters})`;
        return { name: beginning, column: { type: "text", kind: kind === "binary" ? kind : "text" }, value: beginning, isPart: true };
    }
    return undefined;
}

function mysqlAsShown(name: string, { type }: ValueColumn): StandIn | undefined {
    if (type.startsWith("float")) {
        return { name: `(CONCAT(${name}) + 0)`, column: mysqlNumber };
    }
    return type === "json" ? { name: `CONCAT(${name})`, column: { type: "text", kind: "text" } } : undefined;
}

/** The driver would write texts into the statement by rules that the server needn't share, and take every `?` of the user's own SQL for a parameter. */
function mysqlValue({ type, kind }: ValueColumn, value: NonNullable<Cell>): string {
    if (typeof value !== "string") {
        // Bits equal a number, and no text of bytes.
        return type.startsWith("bit") ? String(BigInt(`0x0${Buffer.from(value).toString("hex")}`)) : binaryValueSql("mysql", value);
    }
    if ((kind === "integer" || kind === "number" || kind === "boolean") && isPlainNumber(value)) {
        // The nearest number with more digits is another one.
        return type.startsWith("float") ? `CAST(${value} AS FLOAT)` : value;
    }
    const truth = kind === "boolean" ? booleanSql("mysql", value) : undefined;
    return truth ?? (/^[\w .:+-]*$/.test(value) ? `'${value}'` : `_utf8mb4 X'${Buffer.from(value).toString("hex")}'`);
}

/**
 * A declared type binds no value, so each is written as what it is: like the one that stood there, or, in a column without a
 * type, like the others. A sign in front keeps the column from changing it.
 */
function sqliteValue({ type, kind, storage }: ValueColumn, value: NonNullable<Cell>, values: StatementValues): string {
    if (typeof value !== "string") {
        return binaryValueSql("sqlite", value);
    }
    if (value.includes("\0")) {
        return textInSql("sqlite", value);
    }
    if (/^-?Infinity$/.test(value) && (storage === "real" || (storage === undefined && kind === "number"))) {
        return value.replace("Infinity", "9e999");
    }
    const parameter = `?${numberOf(values, value)}`;
    const isNumber = storage === undefined ? type === "" && kind === "number" : storage === "integer" || storage === "real";
    // With more digits than a number keeps it stays a text.
    if (!isNumber || !/^-?\d/.test(value) || !isSqliteNumber(value)) {
        return parameter;
    }
    return `+CAST(${parameter} AS ${/^-?\d+$/.test(value) && storage !== "real" ? "INTEGER" : "REAL"})`;
}

/** Numbers of processes come again. */
const pgsqlSession = "pid || ' ' || extract(epoch from backend_start)";

const longPgsqlText = /^(?:text|character varying|jsonb?|xml)$/;
const longMysqlText = /^(?:(?:medium|long)?text|json)$/;

export const explorerProviders: Record<EngineId, TableExplorerProvider> = {
    pgsql: {
        nullsFirst: false,
        dropsNullOrder: false,
        // The server takes the type from the column that stands beside it.
        value: ({ kind }, value, values) =>
            `$${numberOf(values, typeof value === "string" ? value : `${kind === "binary" ? "\\x" : ""}${hexadecimal(value)}`)}`,
        first: limited,
        placing: placedBy(asPgsqlText),
        beginning: (name, { type }, letters) => (longPgsqlText.test(type) ? `left(${name}::text, ${letters})` : undefined),
        asShown: asPgsqlText,
        hasLaterYears: true,
        textOf: (name, { kind }) => (kind === "text" ? name : `${name}::text`),
        like: (text, pattern) => `${text} ILIKE ${pattern} ESCAPE '!'`,
        begin: "BEGIN",
        lostSession: {
            name: `SELECT ${pgsqlSession} FROM pg_stat_activity WHERE pid = pg_backend_pid()`,
            end: (name) => `SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE ${pgsqlSession} = ${textInSql("pgsql", name)}`,
        },
        commit: "COMMIT",
        rollback: "ROLLBACK",
        locked: (query) => `${clauses(query)} FOR UPDATE`,
    },
    mysql: {
        nullsFirst: true,
        dropsNullOrder: true,
        value: mysqlValue,
        first: limited,
        placing: mysqlPlacing,
        byWholeKeys: mysqlByWholeKeys,
        beginning: (name, { type }, letters) => (longMysqlText.test(type) ? `LEFT(${name}, ${letters})` : undefined),
        asShown: mysqlAsShown,
        textOf: (name, { kind }) => (kind === "text" ? name : `CAST(${name} AS CHAR)`),
        like: (text, pattern) => `${text} LIKE ${pattern} ESCAPE '!'`,
        // A 0 that somebody gives stays one, too.
        strictly: "SET SESSION sql_mode = CONCAT_WS(',', NULLIF(@@sql_mode, ''), 'STRICT_ALL_TABLES,NO_AUTO_VALUE_ON_ZERO')",
        begin: "START TRANSACTION",
        commit: "COMMIT",
        rollback: "ROLLBACK",
        locked: (query) => `${clauses(query)} FOR UPDATE`,
    },
    sqlite: {
        nullsFirst: true,
        dropsNullOrder: false,
        value: sqliteValue,
        first: limited,
        textOf: (name) => name,
        hasTimesAsTexts: true,
        foldsOnlyAscii: true,
        like: (text, pattern) => `${text} LIKE ${pattern} ESCAPE '!'`,
        foreignKeys: {
            on: "PRAGMA foreign_keys = ON",
            off: "PRAGMA foreign_keys = OFF",
            tried: (path) => `EXPLAIN DELETE FROM ${path}`,
        },
        // Nobody else can write from here on.
        begin: "BEGIN IMMEDIATE",
        commit: "COMMIT",
        rollback: "ROLLBACK",
        locked: clauses,
    },
    mssql: {
        nullsFirst: true,
        dropsNullOrder: false,
        value({ type, kind }, value, values) {
            if (typeof value !== "string") {
                return binaryValueSql("mssql", value);
            }
            const parameter = `@p${numberOf(values, value)}`;
            // 121 reads times as ISO writes them, whatever the login's language.
            return unconverted.test(type) || kind === "binary" ? parameter : `CONVERT(${mssqlType(type)}, ${parameter}, 121)`;
        },
        first: ({ select, ...query }, rows) => clauses({ ...query, select: `TOP (${rows}) ${select}` }),
        placing: placedBy(asMssqlText),
        beginning: (name, { type }, letters) =>
            /^n?(?:text|varchar\(max\))$/i.test(type) ? `SUBSTRING(${name}, 1, ${letters})` : undefined,
        asShown: asMssqlText,
        textOf: (name, { kind }) => (kind === "text" ? name : `CONVERT(nvarchar(max), ${name}, 121)`),
        hasLetterChoices: true,
        like: (text, pattern) => `${text} LIKE ${pattern} ESCAPE '!'`,
        begin: "BEGIN TRANSACTION",
        commit: "COMMIT TRANSACTION",
        rollback: "IF @@TRANCOUNT > 0 ROLLBACK TRANSACTION",
        locked: ({ from, ...query }) => clauses({ ...query, from: `${from} WITH (UPDLOCK)` }),
    },
    oracle: {
        nullsFirst: false,
        dropsNullOrder: false,
        value({ type, kind }, value, values) {
            if (typeof value !== "string" || (kind !== "text" && kind !== "json" && kind !== "xml")) {
                const written = valueSql("oracle", { kind }, value);
                // Compared with a timestamp, a DATE's index wouldn't serve.
                return /^date$/i.test(type) ? `CAST(${written} AS DATE)` : written;
            }
            return `:${numberOf(values, value)}`;
        },
        first: (query, rows) => `${clauses(query)} FETCH FIRST ${rows} ROWS ONLY`,
        placing: placedBy(asOracleText),
        asShown: asOracleText,
        textOf: (name, { kind }) => (kind === "text" ? name : `TO_CHAR(${name})`),
        like: (text, pattern) => `UPPER(${text}) LIKE UPPER(${pattern}) ESCAPE '!'`,
        commit: "COMMIT",
        rollback: "ROLLBACK",
        locked: (query) => `${clauses(query)} FOR UPDATE`,
    },
};
