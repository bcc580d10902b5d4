import type { EngineId } from "../language/engines.ts";
import { binaryValueSql } from "./binary-value/binaryValueSql.ts";
import { quoteIdentifier } from "./identifierQuoting.ts";
import type { Cell, ResultColumn, ValueKind } from "./sessions/engineSession.ts";

/** A name as the engine's SQL writes it. */
export const nameSql = (engine: EngineId, name: string): string =>
    engine === "mssql" ? `[${name.replaceAll("]", "]]")}]` : quoteIdentifier(name, engine === "mysql" ? "`" : '"');

const quoted = (text: string): string => `'${text.replaceAll("'", "''")}'`;

/** Oracle's text literals end at 4000 bytes; a character of UTF-8 takes at most three for each of its units. */
const longestOracleText = 1300;

const texts: Record<EngineId, (text: string) => string> = {
    mssql: (text) => `N${quoted(text)}`,
    mysql: (text) => quoted(text.replaceAll("\\", "\\\\").replaceAll("\0", "\\0")),
    pgsql: quoted,
    // A literal ends at a zero.
    sqlite: (text) => (text.includes("\0") ? `cast(${binaryValueSql("sqlite", Buffer.from(text))} as text)` : quoted(text)),
    oracle: (text) =>
        text.length <= longestOracleText
            ? quoted(text)
            : (text.match(/[^]{1,1300}(?![\udc00-\udfff])/g) ?? []).map((part) => `to_clob(${quoted(part)})`).join(" || "),
};

/** A zero in front, or a sign before it, would be lost. */
const plainNumber = /^(?!-0$)-?(?:0|[1-9]\d*|(?=\.))(?:\.\d+)?(?:e[-+]?\d+)?$/i;

/** Whether SQLite keeps a number whole when it takes the text for one. */
export function isSqliteNumber(text: string): boolean {
    const same = /^-?\d+$/.test(text) ? BigInt.asIntN(64, BigInt(text)) : Number(text);
    return String(same) === text.replace(/\.0$/, "");
}

function numberSql(engine: EngineId, text: string): string {
    if (engine === "sqlite") {
        if (/^-?Infinity$/.test(text)) {
            return text.replace("Infinity", "9e999");
        }
        // A column may hold any text, and one that looks like a number becomes one unless that gives the same text.
        return isSqliteNumber(text) ? text : quoted(text);
    }
    return plainNumber.test(text) ? text : quoted(text);
}

/** What is neither true nor false is a text like others, for the server to judge. */
export function booleanSql(engine: EngineId, text: string): string | undefined {
    const isTrue = /^(?:true|1)$/i.test(text);
    return isTrue || /^(?:false|0)$/i.test(text) ? (engine === "pgsql" ? String(isTrue) : isTrue ? "1" : "0") : undefined;
}

/** Oracle reads a time by the session's settings unless a literal names its kind. */
function oracleTime(text: string, kind: ValueKind): string {
    const isPlain = /^\d{4}-\d\d-\d\d/.test(text);
    return isPlain && kind !== "time" ? `${kind === "date" && text.length === 10 ? "date" : "timestamp"} ${quoted(text)}` : quoted(text);
}

/** SQL Server reads a date with a blank behind it by the session's settings, one with a T always in the same way. */
const mssqlTime = (text: string): string => quoted(text.replace(/^(\d{4}-\d\d-\d\d) (\d\d:\d\d:\d\d(?:\.\d+)?) ?/, "$1T$2"));

/** A value of a result as an expression of its engine's SQL that gives the same value. */
export function valueSql(engine: EngineId, { kind }: Pick<ResultColumn, "kind">, value: Cell): string {
    if (value === null) {
        return "NULL";
    }
    if (typeof value !== "string") {
        return engine === "pgsql" && kind === "spatial" ? quoted(Buffer.from(value).toString("hex")) : binaryValueSql(engine, value);
    }
    switch (kind) {
        case "integer":
        case "number":
            return numberSql(engine, value);
        case "boolean":
            return booleanSql(engine, value) ?? texts[engine](value);
        case "date":
        case "time":
        case "timestamp":
        case "instant":
            return engine === "oracle" ? oracleTime(value, kind) : engine === "mssql" ? mssqlTime(value) : quoted(value);
        default:
            return texts[engine](value);
    }
}
