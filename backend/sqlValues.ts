import type { EngineId } from "../language/engines.ts";
import { quotedText, textInSql } from "../language/sqlTexts.ts";
import { binaryValueSql } from "./binary-value/binaryValueSql.ts";
import type { Cell, ResultColumn, ValueKind } from "./sessions/engineSession.ts";

/** Excludes numbers with a leading zero and "-0", which would lose characters. */
const plainNumber = /^(?!-0$)-?(?:0|[1-9]\d*|(?=\.))(?:\.\d+)?(?:e[-+]?\d+)?$/i;

/** Whether SQLite can store the text as a number without changing it. */
export function isSqliteNumber(text: string): boolean {
    const same = /^-?\d+$/.test(text) ? BigInt.asIntN(64, BigInt(text)) : Number(text);
    return text !== "NaN" && String(same) === text.replace(/\.0$/, "");
}

function numberSql(engine: EngineId, text: string): string {
    if (engine === "sqlite") {
        if (/^-?Infinity$/.test(text)) {
            return text.replace("Infinity", "9e999");
        }
        // A column may contain any text. One that looks like a number is only written as a number if it doesn't change.
        return isSqliteNumber(text) ? text : quotedText(engine, text);
    }
    return plainNumber.test(text) ? text : quotedText(engine, text);
}

/** Returns undefined for anything that is neither true nor false. It is sent as text, so that the server can decide. */
export function booleanSql(engine: EngineId, text: string): string | undefined {
    const isTrue = /^(?:true|1)$/i.test(text);
    return isTrue || /^(?:false|0)$/i.test(text) ? (engine === "pgsql" ? String(isTrue) : isTrue ? "1" : "0") : undefined;
}

/** Without a type before the literal, Oracle would parse a time by the session's settings. */
function oracleTime(text: string, kind: ValueKind): string {
    const isPlain = /^\d{4}-\d\d-\d\d/.test(text) && kind !== "time";
    return `${isPlain ? (kind === "date" && text.length === 10 ? "date " : "timestamp ") : ""}${quotedText("oracle", text)}`;
}

/**
 * In a `datetime`, SQL Server may read 2027-01-02 as 1 February, depending on the login's language. Only a complete time with a "T" always has
 * the same meaning.
 */
const mssqlTime = (text: string, kind: ValueKind): string =>
    quotedText(
        "mssql",
        kind === "date"
            ? text
            : text.replace(
                  /^(\d{4}-\d\d-\d\d)(?:[ T](\d\d:\d\d)(:\d\d(?:\.\d+)?)?)?(?: ?(?=[-+])|$)/,
                  (_, day: string, minutes = "00:00", seconds = ":00") => `${day}T${minutes}${seconds}`,
              ),
    );

/** Oracle's shapes arrive as the constructor call that creates them. Oracle doesn't convert a text to a shape. */
const isOracleShape = (text: string): boolean =>
    text.startsWith("MDSYS.SDO_GEOMETRY(") && /^[(), ]+$/.test(text.replaceAll(/MDSYS\.SDO_\w+|NULL|-?[\d.]+(?:E[-+]?\d+)?/gi, ""));

/** Returns an expression in the engine's SQL that has the same value. */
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
            return engine === "oracle" ? oracleTime(value, kind) : engine === "mssql" ? mssqlTime(value, kind) : quotedText(engine, value);
        case "spatial":
            return engine === "oracle" && isOracleShape(value) ? value : textInSql(engine, value);
        default:
            return textInSql(engine, value);
    }
}
