import type { EngineId } from "../../language/engines.ts";
import { quotedText } from "../../language/sqlTexts.ts";
import type { Cell } from "../sessions/engineSession.ts";

/** How a column is asked for whose values would lose something on their way. */
export interface ExactColumn {
    asked: (name: string) => string;
    /** Makes the wanted text of what the server sends. */
    read?: (text: string) => string;
}

/** The shortest text of a number with 24 bits that no other one has. */
export function shortFloat(text: string): string {
    const number = Number(text);
    for (let digits = 6; digits < 9; digits++) {
        const short = Number(number.toPrecision(digits));
        if (Math.fround(short) === number) {
            return String(short);
        }
    }
    return text;
}

/** SQLite takes a text for a column's value as it is, and makes a number of it only where the column's type says so. */
export const sqliteAffinity = (type: string): "text" | "number" | "none" =>
    /int/i.test(type) ? "number" : /char|clob|text/i.test(type) ? "text" : type === "" || /^any$|blob/i.test(type) ? "none" : "number";

/** Texts that look like numbers stand in quotes, and so do those that begin with one. */
const told = (name: string): string =>
    `CASE WHEN typeof(${name}) = 'text' AND (${name} GLOB '''*' OR ${name} GLOB '*Infinity' OR ${name} GLOB '*[0-9]*'`
    + ` AND (substr(${name}, 2) NOT GLOB '*[^0-9.e+]*' OR ${name} GLOB '*[0-9]e-[0-9]*')) THEN quote(${name}) ELSE ${name} END`;

/** The text that stands in quotes, as an expression. */
export function toldText(value: Cell): string | undefined {
    const [, text] = (typeof value === "string" && /^'((?:[^']|'')*)'$/.exec(value)) || [];
    return text === undefined ? undefined : quotedText("sqlite", text.replaceAll("''", "'"));
}

export function exactColumn(engine: EngineId, type: string, other: { engine: EngineId; type: string }): ExactColumn | undefined {
    // The server shows six digits of these; as a double the number has all of them.
    if (engine === "mysql" && /^float/i.test(type)) {
        return { asked: (name) => `${name} + 0e0`, read: shortFloat };
    }
    if (engine === "pgsql" && other.engine !== "pgsql" && /^money\b/.test(type)) {
        return { asked: (name) => `${name}::numeric` };
    }
    // Elsewhere a row of bits is a number.
    if (engine === "mysql" && other.engine !== "mysql" && /^bit\((?!1\))/i.test(type)) {
        return { asked: (name) => `${name} + 0` };
    }
    if (engine === "sqlite" && other.engine !== "sqlite" && /^bool/i.test(type)) {
        return {
            asked: (name) => `CASE lower(${name}) WHEN 't' THEN 1 WHEN 'true' THEN 1 WHEN 'f' THEN 0 WHEN 'false' THEN 0 ELSE ${name} END`,
        };
    }
    const areLoose =
        [engine, other.engine].every((one) => one === "sqlite") && [type, other.type].every((one) => sqliteAffinity(one) === "none");
    return areLoose ? { asked: told } : undefined;
}
