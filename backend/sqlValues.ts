import type { EngineId } from "../language/engines.ts";
import { nationalInSql, quotedText, textInSql, withoutPart, withoutReturns } from "../language/sqlTexts.ts";
import { binaryValueSql } from "./binary-value/binaryValueSql.ts";
import type { Cell, ResultColumn, ValueKind } from "./sessions/engineSession.ts";

/** Excludes numbers with a leading zero and "-0", which would lose characters. */
const plainNumber = /^(?!-0$)-?(?:0|[1-9]\d*|(?=\.))(?:\.\d+)?(?:e[-+]?\d+)?$/i;

/** Whether SQLite can store the text as a number without changing it. */
export function isSqliteNumber(text: string): boolean {
    const same = /^-?\d+$/.test(text) ? BigInt.asIntN(64, BigInt(text)) : Number(text);
    return text !== "NaN" && String(same) === text.replace(/\.0$/, "");
}

/** Oracle's names for values of its binary numbers that have no digits. */
const oracleLimits: Partial<Record<string, string>> = {
    Infinity: "BINARY_DOUBLE_INFINITY",
    "-Infinity": "-BINARY_DOUBLE_INFINITY",
    NaN: "BINARY_DOUBLE_NAN",
};

function numberSql(engine: EngineId, text: string, type: string): string {
    if (engine === "sqlite") {
        if (/^-?Infinity$/.test(text)) {
            return text.replace("Infinity", "9e999");
        }
        // A column may contain any text. One that looks like a number is only written as a number if it doesn't change.
        return isSqliteNumber(text) ? text : textInSql(engine, text);
    }
    const isBinary = engine === "oracle" && /^binary_/i.test(type);
    if (isBinary && oracleLimits[text]) {
        return oracleLimits[text];
    }
    // Without an exponent, SQL Server reads a decimal number first, and the last digits may change when it becomes a float. So does Oracle
    // without a d or f, and its decimal numbers have a smaller range. A BINARY_FLOAT equals no number with a d that isn't exactly the same.
    const isFloat = engine === "mssql" && /^(?:float|real|double)/i.test(type);
    const ending = isFloat && !/e/i.test(text) ? "e0" : isBinary && /e/i.test(text) ? (/float/i.test(type) ? "f" : "d") : "";
    return plainNumber.test(text) ? text + ending : quotedText(engine, text);
}

/** Returns undefined for anything that is neither true nor false. It is sent as text, so that the server can decide. */
export function booleanSql(engine: EngineId, text: string): string | undefined {
    const isTrue = /^(?:true|1)$/i.test(text);
    return isTrue || /^(?:false|0)$/i.test(text) ? (engine === "pgsql" ? String(isTrue) : isTrue ? "1" : "0") : undefined;
}

/** Adds what is missing in a written time: the seconds, or all of it. */
const completeTime = (text: string, sign: " " | "T"): string =>
    text.replace(
        /^(\d{4}-\d\d-\d\d)(?:[ T](\d\d:\d\d)(:\d\d(?:\.\d+)?)?)?(?:( ?)(?=[-+])|$)/,
        (_, day: string, minutes = "00:00", seconds = ":00", gap = "") => `${day}${sign}${minutes}${seconds}${sign === "T" ? "" : gap}`,
    );

/**
 * Without a type before the literal, Oracle would parse a time by the session's settings. Such a literal must be complete, also for a DATE,
 * which has a time of day.
 */
function oracleTime(text: string, kind: ValueKind): string {
    if (!/^\d{4}-\d\d-\d\d/.test(text) || kind === "time") {
        return quotedText("oracle", text);
    }
    return kind === "date" && text.length === 10
        ? `date ${quotedText("oracle", text)}`
        : `timestamp ${quotedText("oracle", completeTime(text, " "))}`;
}

/**
 * In a `datetime`, SQL Server may read 2027-01-02 as 1 February, depending on the login's language. Only a complete time with a "T" always has
 * the same meaning.
 */
function mssqlTime(text: string, kind: ValueKind, type: string): string {
    const literal = quotedText("mssql", kind === "date" ? text : completeTime(text, "T"));
    return isTooExact(type, text) ? `cast(cast(${literal} as datetime2) as ${type})` : literal;
}

/** From a text, SQL Server's old types read at most three decimal places of a second. A datetime2 is always written with all of its places. */
export const isTooExact = (type: string, text: string): boolean => /^(?:small)?datetime$/i.test(type) && /\.\d{4}/.test(text);

/** SQL Server's console would replace `$(name)` by a variable, even inside a literal. */
const mssqlLiteral = (text: string): string => withoutPart(text, "$(", "N'$' + N'('", (part) => textInSql("mssql", part));

/** SQL Server joins two lines if the first one ends with a backslash, even inside a literal. */
const mssqlText = (text: string): string =>
    text.includes("\\\n")
        ? `cast(${binaryValueSql("mssql", Buffer.from(text, "utf16le"))} as nvarchar(max))`
        : withoutReturns(text, "nchar", mssqlLiteral);

/** SQL Server refuses an XML text that claims to have another encoding than its own, as most documents from files do. */
export const withoutEncoding = (xml: string): string => xml.replace(/^(\s*<\?xml\b[^>]*?)\s+encoding\s*=\s*(?:"[^"]*"|'[^']*')/i, "$1");

/** Oracle's shapes arrive as the constructor call that creates them. Oracle doesn't convert a text to a shape. */
const isOracleShape = (text: string): boolean =>
    text.startsWith("MDSYS.SDO_GEOMETRY(") && /^[(), ]+$/.test(text.replaceAll(/MDSYS\.SDO_\w+|NULL|-?[\d.]+(?:E[-+]?\d+)?/gi, ""));

/**
 * Oracle converts statements and parameters to the database's own character set, which may not have all letters of an NVARCHAR2. They would
 * be stored as question marks.
 */
export const isNationalText = (engine: EngineId, type: string, text: string): boolean =>
    engine === "oracle" && /^n(?:char|varchar2)\b/i.test(type) && /[\u0080-\uFFFF]/.test(text);

/** Returns an expression in the engine's SQL that has the same value. */
export function valueSql(engine: EngineId, { kind, type = "" }: Pick<ResultColumn, "kind"> & { type?: string }, value: Cell): string {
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
            return numberSql(engine, value, type);
        case "boolean":
            return booleanSql(engine, value) ?? textInSql(engine, value);
        case "date":
        case "time":
        case "timestamp":
        case "instant":
            return engine === "oracle"
                ? oracleTime(value, kind)
                : engine === "mssql"
                  ? mssqlTime(value, kind, type)
                  : textInSql(engine, value);
        case "spatial":
            return engine === "oracle" && isOracleShape(value) ? value : textInSql(engine, value);
        default:
            if (engine === "oracle" && kind === "xml" && value !== "") {
                // Oracle itself only converts short texts.
                return `XMLTYPE(${textInSql(engine, value)})`;
            }
            return engine === "mssql"
                ? mssqlText(kind === "xml" ? withoutEncoding(value) : value)
                : isNationalText(engine, type, value)
                  ? nationalInSql(value)
                  : textInSql(engine, value);
    }
}
