import type { EngineId } from "../language/engines.ts";
import { quotedText, textInSql } from "../language/sqlTexts.ts";
import { binaryValueSql } from "./binary-value/binaryValueSql.ts";
import type { Cell, ResultColumn, ValueKind } from "./sessions/engineSession.ts";

/** A zero in front, or a sign before it, would be lost. */
const plainNumber = /^(?!-0$)-?(?:0|[1-9]\d*|(?=\.))(?:\.\d+)?(?:e[-+]?\d+)?$/i;

/** Whether SQLite keeps a number whole when it takes the text for one. */
export function isSqliteNumber(text: string): boolean {
    const same = /^-?\d+$/.test(text) ? BigInt.asIntN(64, BigInt(text)) : Number(text);
    return text !== "NaN" && String(same) === text.replace(/\.0$/, "");
}

function numberSql(engine: EngineId, text: string): string {
    if (engine === "sqlite") {
        if (/^-?Infinity$/.test(text)) {
            return text.replace("Infinity", "9e999");
        }
        // A column may hold any text, and one that looks like a number becomes one unless that gives the same text.
        return isSqliteNumber(text) ? text : quotedText(engine, text);
    }
    return plainNumber.test(text) ? text : quotedText(engine, text);
}

/** What is neither true nor false is a text like others, for the server to judge. */
export function booleanSql(engine: EngineId, text: string): string | undefined {
    const isTrue = /^(?:true|1)$/i.test(text);
    return isTrue || /^(?:false|0)$/i.test(text) ? (engine === "pgsql" ? String(isTrue) : isTrue ? "1" : "0") : undefined;
}

/** Oracle reads a time by the session's settings unless a literal names its kind. */
function oracleTime(text: string, kind: ValueKind): string {
    const isPlain = /^\d{4}-\d\d-\d\d/.test(text) && kind !== "time";
    return `${isPlain ? (kind === "date" && text.length === 10 ? "date " : "timestamp ") : ""}${quotedText("oracle", text)}`;
}

/** SQL Server reads a date with a blank behind it by the session's settings, one with a T always in the same way. */
const mssqlTime = (text: string): string => quotedText("mssql", text.replace(/^(\d{4}-\d\d-\d\d) (\d\d:\d\d:\d\d(?:\.\d+)?) ?/, "$1T$2"));

/** A value of a result as an expression of its engine's SQL that gives the same value. */
export function valueSql(engine: EngineId, { kind }: Pick<ResultColumn, "kind">, value: Cell): string {
    if (value === null) {
        return "NULL";
    }
    if (typeof value !== "string") {
        return engine === "pgsql" && kind === "spatial"
            ? quotedText(engine, Buffer.from(value).toString("hex"))
            : binaryValueSql(engine, value);
    }
    switch (kind) {
        case "integer":
        case "number":
            return numberSql(engine, value);
        case "boolean":
            return booleanSql(engine, value) ?? textInSql(engine, value);
        case "date":
        case "time":
        case "timestamp":
        case "instant":
            return engine === "oracle" ? oracleTime(value, kind) : engine === "mssql" ? mssqlTime(value) : quotedText(engine, value);
        default:
            return textInSql(engine, value);
    }
}
