import type { EngineId } from "../../language/engines.ts";
import { textInSql } from "../../language/sqlTexts.ts";
import { uncut } from "../query-engine-adapters/sqliteDriver.ts";
import type { Cell } from "../sessions/engineSession.ts";

/** How to query a column whose values would otherwise lose precision. */
export interface ExactColumn {
    asked: (name: string) => string;
    /** Converts the server's text to the exact value. */
    read?: (text: string) => string;
}

/** The shortest text that identifies a 32-bit float. */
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

/** SQLite stores a text value as it is, and converts it to a number only if the column's type says so. */
export const sqliteAffinity = (type: string): "text" | "number" | "none" =>
    /int/i.test(type) ? "number" : /char|clob|text/i.test(type) ? "text" : type === "" || /^any$|blob/i.test(type) ? "none" : "number";

/** Quotes texts that look like numbers, and texts that begin with a quote. Those with a zero character, which would end them, stay unquoted. */
const told = (name: string): string =>
    `CASE WHEN typeof(${name}) = 'text' AND NOT instr(${name}, char(0)) AND (${name} GLOB '''*' OR ${name} GLOB '*Infinity' OR ${name} GLOB '*[0-9]*'`
    + ` AND (substr(${name}, 2) NOT GLOB '*[^0-9.e+]*' OR ${name} GLOB '*[0-9]e-[0-9]*')) THEN quote(${name}) ELSE ${uncut(name)} END`;

/** Returns a quoted text as an SQL expression. */
export function toldText(value: Cell): string | undefined {
    const [, text] = (typeof value === "string" && /^'((?:[^'\0]|'')*)'$/.exec(value)) || [];
    return text === undefined ? undefined : textInSql("sqlite", text.replaceAll("''", "'"));
}

export function exactColumn(engine: EngineId, type: string, other: { engine: EngineId; type: string }): ExactColumn | undefined {
    // MySQL shows only six digits of a float. As a double, the number has all of them.
    if (engine === "mysql" && /^float/i.test(type)) {
        return { asked: (name) => `${name} + 0e0`, read: shortFloat };
    }
    if (engine === "pgsql" && other.engine !== "pgsql" && /^money\b/.test(type)) {
        return { asked: (name) => `${name}::numeric` };
    }
    // Other engines store a MySQL bit string as a number.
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
