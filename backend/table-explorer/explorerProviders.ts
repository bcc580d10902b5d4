import type { EngineId } from "../../language/engines.ts";
import { quotedText, textInSql } from "../../language/sqlTexts.ts";
import { binaryValueSql } from "../binary-value/binaryValueSql.ts";
import { hasLetters } from "../codePages.ts";
import { transactionWords } from "../ddl/scriptTransaction.ts";
import { inMemoryHint } from "../mssqlQueries.ts";
import { withZeroDates } from "../mysqlQueries.ts";
import { uncut } from "../query-engine-adapters/sqliteDriver.ts";
import type { Cell, ResultColumn } from "../sessions/engineSession.ts";
import { booleanSql, isNationalText, isSqliteNumber, isTooExact, valueSql, withoutEncoding } from "../sqlValues.ts";
import { refuseComma, refuseOtherNumber, refuseUnclearTime } from "./refusedValues.ts";
import type { Placing, QueryParts, StandIn, StatementValues, TableExplorerProvider, ValueColumn } from "./tableExplorerProvider.ts";

const clauses = ({ select, from, where, order }: QueryParts): string =>
    `SELECT ${select} FROM ${from}${where ? ` WHERE ${where}` : ""}${order ? ` ORDER BY ${order}` : ""}`;

const limited = (query: QueryParts, rows: number): string => `${clauses(query)} LIMIT ${rows}`;

const isPlainNumber = (text: string): boolean => /^-?\d+(?:\.\d+)?(?:e[-+]?\d+)?$/i.test(text);

const hexadecimal = (value: Uint8Array): string => Buffer.from(value).toString("hex");

/** Adds a parameter and returns its number. */
const numberOf = ({ parameters }: StatementValues, value: string): number => parameters.push(value);

/** Returns a type that is wide enough for any value, but still matches the column, so that its index can be used. */
function mssqlType(type: string, value: string): string {
    if (type === "smalldatetime") {
        // It has no seconds, and would round the end of a period to its start.
        return "datetime";
    }
    const [, name = ""] = /^(n?(?:var)?char)\b/i.exec(type) ?? [];
    if (name) {
        return `${/^n/i.test(name) ? "n" : ""}varchar(max)`;
    }
    const [, scale = Infinity] = /^(?:decimal|numeric)\(\d+, ?(\d+)\)/i.exec(type) ?? [];
    const { length } = /(?<=\.)\d*/.exec(value)?.[0] ?? "";
    // Otherwise, 1.5 would be rounded to 2, and "> 1.5" wouldn't find 2.
    return length > Number(scale) ? `decimal(38, ${Math.min(length, 38)})` : type;
}

/** The server converts values for these types itself. */
const unconverted = /^(?:n?text|xml|json|vector|sql_variant|udt|geometry|geography|hierarchyid)\b/i;

/** PostgreSQL can't compare or can't sort these types. The second group belongs to extensions, which may be in any schema. */
const incomparable =
    /^(?:json|jsonpath|xml|point|line|lseg|box|path|polygon|circle|aclitem|refcursor|txid_snapshot|pg_snapshot|(?:.+\.)?(?:hstore|lquery|ltxtquery|query_int|box[23]d|raster))$/;

const asPgsqlText = (name: string, { type }: ValueColumn): StandIn | undefined =>
    incomparable.test(type) ? { name: `${name}::text`, column: { type: "text", kind: "text" } } : undefined;

/** Style 121 writes and reads times in ISO format, whatever the login's language. Other types have other styles. */
const mssqlStyle = ({ type, kind }: ValueColumn): string =>
    type === "sql_variant" || ["date", "time", "timestamp", "instant"].includes(kind) ? ", 121" : "";

const toMssqlText = (name: string, column: ValueColumn): string => `CONVERT(nvarchar(max), ${name}${mssqlStyle(column)})`;

/** SQL Server can't compare the old long types, documents, vectors and shapes. In a sql_variant, it sorts every number after every text. */
function comparableInMssql(name: string, column: ValueColumn): StandIn | undefined {
    if (/^(?:image|geometry|geography)$/i.test(column.type)) {
        return { name: `CONVERT(varbinary(max), ${name})`, column: { type: "varbinary(max)", kind: "binary" } };
    }
    return /^(?:n?text|xml|json|vector|sql_variant)\b/i.test(column.type)
        ? { name: toMssqlText(name, column), column: { type: "nvarchar(max)", kind: "text" } }
        : undefined;
}

/**
 * By default, a session sorts by the rules of the server's language but compares by bytes. Then the next page would leave rows out or repeat
 * them, and no index on a text could be used for sorting.
 */
const oracleOrder = "ALTER SESSION SET NLS_COMP = BINARY NLS_SORT = BINARY";

/** In seconds. */
const longestLock = 10;

/** A longer text might not fit into a VARCHAR2. */
const mostOracleLetters = 1000;

/** The values of a column with long texts, which TO_CHAR would refuse. */
function oracleLongText(name: string, type: string): string | undefined {
    switch (type.toUpperCase()) {
        case "CLOB":
        case "NCLOB":
            return name;
        case "XMLTYPE":
            return `XMLSERIALIZE(CONTENT ${name} AS CLOB)`;
        case "JSON":
            return `JSON_SERIALIZE(${name} RETURNING CLOB)`;
        default:
            return undefined;
    }
}

/** Oracle can't compare long texts. */
function asOracleText(name: string, { type }: ValueColumn): StandIn | undefined {
    const text = oracleLongText(name, type);
    return text === undefined
        ? undefined
        : { name: `DBMS_LOB.SUBSTR(${text}, ${mostOracleLetters}, 1)`, column: { type: "VARCHAR2", kind: "text" } };
}

const placedBy =
    (standIn: typeof asPgsqlText) =>
    (name: string, column: ValueColumn): Placing | undefined => {
        const text = standIn(name, column);
        return text && { ...text, value: text.name };
    };

const mysqlNumber: ValueColumn = { type: "double", kind: "number" };
/** MySQL sorts texts and bytes only by their first 1024 bytes, and a character takes up to four of them. */
const orderedLetters = 250;
const mostOrderedLetters = 512;

/**
 * In bytes. The longest key has 3072, and the sort key of a character may be longer than the character itself. The buffer must hold some
 * of the longer rows.
 */
const forWholeKeys = ["max_sort_length = 8192", "sort_buffer_size = 4194304"];

/** MariaDB evaluates the first comment, and MySQL the second one. */
function mysqlByWholeKeys(query: string, key: readonly ResultColumn[]): string {
    const isLong = key.some(({ type }) => Number(/^var(?:char|binary)\((\d+)\)/.exec(type)?.[1]) > orderedLetters);
    const hints = forWholeKeys.map((setting) => `SET_VAR(${setting})`).join(" ");
    return isLong ? `/*M! SET STATEMENT ${forWholeKeys.join(", ")} FOR */ ${query.replace("SELECT", `SELECT /*+ ${hints} */`)}` : query;
}

/** In seconds. Clocks are never set back by more than this. */
const mostSetBack = 3 * 3600;
const lastMysqlSecond = 2 ** 31 - 1;

function mysqlAsShown(name: string, { type, kind }: ValueColumn): StandIn | undefined {
    if (type.startsWith("float")) {
        return { name: `(CONCAT(${name}) + 0)`, column: mysqlNumber };
    }
    // MySQL can't sort or compare these types as they are.
    if (kind === "spatial" || type.startsWith("vector")) {
        return { name: `CAST(${name} AS BINARY)`, column: { type: "blob", kind: "binary" } };
    }
    return type === "json" ? { name: `CONCAT(${name})`, column: { type: "text", kind: "text" } } : undefined;
}

function mysqlPlacing(name: string, column: ValueColumn): Placing | undefined {
    const { type } = column;
    // In the hour when the clocks are set back, two different times look the same.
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
    // These types are sorted by number, but compared with a text by their letters. A float is also rounded to six digits when written.
    if (/^(?:enum|set|bit|float)\b/.test(type)) {
        return { name, column: mysqlNumber, value: `${name} + 0` };
    }
    const [, length] = /^var(?:char|binary)\((\d+)\)/.exec(type) ?? [];
    const shown = mysqlAsShown(name, column);
    if (shown || Number(length) > mostOrderedLetters || /^(?:medium|long)?(?:text|blob)$/.test(type)) {
        const beginning = `LEFT(${shown?.name ?? name}, ${orderedLetters})`;
        return { name: beginning, column: shown?.column ?? column, value: beginning, isPart: true };
    }
    return undefined;
}

/**
 * Returns a literal instead of a parameter. The driver would escape texts by rules that may differ from the server's, and would treat every
 * `?` in the user's own SQL as a parameter.
 */
function mysqlValue(column: ValueColumn, value: NonNullable<Cell>): string {
    const { type, kind, isAssigned = false } = column;
    if (typeof value !== "string") {
        // BIT values equal numbers, but not binary strings.
        return type.startsWith("bit") ? String(BigInt(`0x0${Buffer.from(value).toString("hex")}`)) : binaryValueSql("mysql", value);
    }
    refuseUnclearTime(column, value);
    if ((kind === "integer" || kind === "number" || kind === "boolean") && isPlainNumber(value)) {
        // Without the cast, the number would be compared with more digits than a float has. MySQL 5.7 doesn't know it.
        return type.startsWith("float") && !isAssigned ? `CAST(${value} AS FLOAT)` : value;
    }
    const truth = kind === "boolean" ? booleanSql("mysql", value) : undefined;
    return truth ?? (/^[\w .:+-]*$/.test(value) ? `'${value}'` : `_utf8mb4 X'${Buffer.from(value).toString("hex")}'`);
}

/**
 * Declared column types don't restrict values in SQLite. So each value is written with the storage class of the previous one or, in a
 * column without a type, of the other values. The leading `+` prevents the column from converting it.
 */
function sqliteValue(column: ValueColumn, value: NonNullable<Cell>, values: StatementValues): string {
    const { type, kind, storage } = column;
    if (typeof value !== "string") {
        return binaryValueSql("sqlite", value);
    }
    refuseComma(column, value);
    if (value.includes("\0")) {
        return textInSql("sqlite", value);
    }
    if (/^-?Infinity$/.test(value) && (storage === "real" || (storage === undefined && kind === "number"))) {
        return value.replace("Infinity", "9e999");
    }
    const parameter = `?${numberOf(values, value)}`;
    const isNumber = storage === undefined ? type === "" && kind === "number" : storage === "integer" || storage === "real";
    // A number with more digits than SQLite can store stays a text.
    if (!isNumber || !/^-?\d/.test(value) || !isSqliteNumber(value)) {
        return parameter;
    }
    return `+CAST(${parameter} AS ${/^-?\d+$/.test(value) && storage !== "real" ? "INTEGER" : "REAL"})`;
}

/** After the transaction, a connection pooler gives the session to others, who must not lose it. So the transaction's start is included. */
const pgsqlSession = "pid || ' ' || extract(epoch from xact_start)";

const longPgsqlText = /^(?:text|character varying|jsonb?|xml)$/;
const longMysqlText = /^(?:(?:medium|long)?text|json)$/;

export const explorerProviders: Record<EngineId, TableExplorerProvider> = {
    pgsql: {
        nullsFirst: false,
        dropsNullOrder: false,
        // The server infers the type from the column.
        value(column, value, values) {
            refuseUnclearTime(column, value);
            return `$${numberOf(values, typeof value === "string" ? value : `${column.kind === "binary" ? "\\x" : ""}${hexadecimal(value)}`)}`;
        },
        first: limited,
        placing: placedBy(asPgsqlText),
        beginning: (name, { type }, letters) => (longPgsqlText.test(type) ? `left(${name}::text, ${letters})` : undefined),
        asShown: asPgsqlText,
        hasLaterYears: true,
        // The other types that are texts to the grid, such as uuid and inet, can't be compared with a pattern.
        textOf: (name, { type }) => (/^(?:text|character)\b/.test(type) ? name : `${name}::text`),
        like: (text, pattern) => `${text} ILIKE ${pattern} ESCAPE '!'`,
        ...transactionWords.pgsql,
        lostSession: {
            name: `SELECT ${pgsqlSession} FROM pg_stat_activity WHERE pid = pg_backend_pid()`,
            end: (name) => `SELECT pg_terminate_backend(pid) FROM pg_stat_activity WHERE ${pgsqlSession} = ${textInSql("pgsql", name)}`,
        },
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
        textOf(name, { type, kind }) {
            const isBit = type.startsWith("bit");
            if (kind === "binary" || kind === "spatial") {
                return `HEX(${isBit ? `CAST(${name} AS BINARY)` : name})`;
            }
            return kind === "text" ? name : `CAST(${name}${isBit ? " + 0" : ""} AS CHAR)`;
        },
        like: (text, pattern) => `${text} LIKE ${pattern} ESCAPE '!'`,
        reads: withZeroDates,
        // Also keeps a 0 that the user enters, instead of replacing it with the next number. MySQL would round 23:59:59.9 to the next day.
        strictly:
            "SET SESSION sql_mode = CONCAT_WS(',', NULLIF(@@sql_mode, ''), 'STRICT_ALL_TABLES,NO_AUTO_VALUE_ON_ZERO' /*!80000 , 'TIME_TRUNCATE_FRACTIONAL' */)",
        ...transactionWords.mysql,
        rollback: "ROLLBACK",
        locked: (query) => `${clauses(query)} FOR UPDATE`,
    },
    sqlite: {
        nullsFirst: true,
        dropsNullOrder: false,
        value: sqliteValue,
        first: limited,
        textOf: (name) => `CASE WHEN typeof(${name}) = 'blob' THEN hex(${name}) ELSE ${name} END`,
        uncut,
        // Any column may contain long texts.
        beginning: (name, _, letters) =>
            `CASE WHEN typeof(${name}) = 'text' AND substr(${name}, ${letters + 1}, 1) <> '' THEN substr(${name}, 1, ${letters}) ELSE ${uncut(name)} END`,
        holdsAnyText: true,
        foldsOnlyAscii: true,
        like: (text, pattern) => `${text} LIKE ${pattern} ESCAPE '!'`,
        foreignKeys: {
            on: "PRAGMA foreign_keys = ON",
            off: "PRAGMA foreign_keys = OFF",
            tried: (path) => `EXPLAIN DELETE FROM ${path}`,
        },
        ...transactionWords.sqlite,
        rollback: "ROLLBACK",
        locked: clauses,
    },
    mssql: {
        nullsFirst: true,
        dropsNullOrder: false,
        value(column, value, values) {
            const { type, kind, codePage, collation, isAssigned = false } = column;
            if (typeof value !== "string") {
                return binaryValueSql("mssql", value);
            }
            refuseOtherNumber(column, value);
            refuseUnclearTime(column, value);
            const parameter = `@p${numberOf(values, kind === "xml" ? withoutEncoding(value) : value)}`;
            // The server itself converts a text to the column's collation.
            const isKept = unconverted.test(type) || kind === "binary" || (isAssigned && kind === "text");
            // Without its letters, the text would match others.
            const isForeign = codePage !== undefined && !hasLetters(codePage, value);
            if (isKept || isForeign) {
                return parameter;
            }
            // CONVERT would lose the letters that the database's own collation doesn't have.
            const text = collation === undefined ? parameter : `${parameter} COLLATE ${collation}`;
            const converted = (to: string): string => `CONVERT(${to}, ${text}${mssqlStyle(column)})`;
            return isTooExact(type, value) ? `CONVERT(${type}, ${converted("datetime2")})` : converted(mssqlType(type, value));
        },
        first: ({ select, ...query }, rows) => clauses({ ...query, select: `TOP (${rows}) ${select}` }),
        placing: placedBy(comparableInMssql),
        beginning: (name, column, letters) =>
            /^(?:n?text|n?varchar\(max\)|json|vector\b.*)$/i.test(column.type)
                ? // In the old types, SUBSTRING returns no more than 8000 bytes, and the newest ones must be converted.
                  `SUBSTRING(${/char/i.test(column.type) ? name : toMssqlText(name, column)}, 1, ${letters})`
                : undefined,
        asShown: comparableInMssql,
        ownClock: (name, { kind }) => (kind === "instant" ? `CONVERT(datetime2, ${name})` : undefined),
        textOf(name, column) {
            if (column.kind === "binary") {
                // Style 1 writes bytes as the table shows them.
                return `CONVERT(nvarchar(max), CONVERT(varbinary(max), ${name}), 1)`;
            }
            // The server would write only two decimal places of an amount of money, and six digits of a float.
            if (/money$/i.test(column.type)) {
                return `CONVERT(nvarchar(max), ${name}, 2)`;
            }
            if (/^(?:float|real)$/i.test(column.type)) {
                return `FORMAT(${name}, 'R', 'en-US')`;
            }
            return /char|text/i.test(column.type) ? name : toMssqlText(name, column);
        },
        hasLetterChoices: true,
        like: (text, pattern) => `${text} LIKE ${pattern} ESCAPE '!'`,
        ...transactionWords.mssql,
        rollback: "IF @@TRANCOUNT > 0 ROLLBACK TRANSACTION",
        locked: ({ from, ...query }) => clauses({ ...query, from: from.endsWith(inMemoryHint) ? from : `${from} WITH (UPDLOCK)` }),
    },
    oracle: {
        emptyIsNull: true,
        nullsFirst: false,
        dropsNullOrder: false,
        value(column, value, values) {
            const { type, kind, isAssigned = false } = column;
            refuseUnclearTime(column, value);
            // A literal equals a CHAR without its trailing spaces, while a parameter would need them.
            if (/^n?char\b/i.test(type) && !isAssigned && typeof value === "string") {
                return quotedText("oracle", value);
            }
            // Columns of the types XMLTYPE and JSON accept no parameter of more than 4000 bytes.
            const isPlain = kind === "text" || (kind === "json" && type !== "JSON");
            if (typeof value !== "string" || !isPlain || isNationalText("oracle", type, value)) {
                const written = valueSql("oracle", { kind, type }, value);
                // If a DATE column were compared with a timestamp, its index couldn't be used.
                return /^date$/i.test(type) ? `CAST(${written} AS DATE)` : written;
            }
            return `:${numberOf(values, value)}`;
        },
        // FETCH FIRST would not accept LONG columns, which many old tables and system views have.
        first: ({ where, ...query }, rows) =>
            query.order
                ? // Without the hint, the server may sort the whole table for the first page instead of reading the key's index.
                  `SELECT /*+ FIRST_ROWS(${rows}) */ * FROM (${clauses({ ...query, where })}) WHERE ROWNUM <= ${rows}`
                : clauses({ ...query, where: `${where ? `(${where}) AND ` : ""}ROWNUM <= ${rows}` }),
        placing: placedBy(asOracleText),
        asShown: asOracleText,
        ownClock: (name, { kind, type }) =>
            // Times in the local zone arrive in the database's own, whatever the session's is.
            kind === "instant" ? `CAST(${name}${/local/i.test(type) ? " AT TIME ZONE DBTIMEZONE" : ""} AS TIMESTAMP(9))` : undefined,
        beginning: (name, { type }, letters) =>
            /^n?clob$/i.test(type) && letters <= mostOracleLetters ? `DBMS_LOB.SUBSTR(${name}, ${letters}, 1)` : undefined,
        textOf: (name, { type, kind }) =>
            oracleLongText(name, type) ?? (kind === "text" ? name : `${kind === "binary" ? "RAWTOHEX" : "TO_CHAR"}(${name})`),
        reads: `${oracleOrder} NLS_NUMERIC_CHARACTERS = '.,' NLS_DATE_FORMAT = 'YYYY-MM-DD HH24:MI:SS' NLS_TIMESTAMP_FORMAT = 'YYYY-MM-DD HH24:MI:SS.FF'
            NLS_TIMESTAMP_TZ_FORMAT = 'YYYY-MM-DD HH24:MI:SS.FF TZH:TZM'`,
        strictly: oracleOrder,
        like: (text, pattern) => `UPPER(${text}) LIKE UPPER(${pattern}) ESCAPE '!'`,
        ...transactionWords.oracle,
        rollback: "ROLLBACK",
        // Changes of scripts stay open until someone commits them, so the rows may be locked for hours.
        locked: (query) => `${clauses(query)} FOR UPDATE WAIT ${longestLock}`,
    },
};
