import type { EngineId } from "../../language/engines.ts";
import { withShortLines } from "../binary-value/oracleScript.ts";

/** The first line of a script with values. Otherwise the engine's own console may read its letters in the encoding of the terminal. */
export const inUtf8: Partial<Record<EngineId, string>> = { mysql: "SET NAMES utf8mb4;\n", pgsql: "SET client_encoding = 'UTF8';\n" };

/**
 * The first line of a script that changes tables. Otherwise, SQLite's shell would continue after an error, and drop a table whose rows it
 * couldn't copy.
 */
export const stoppingAtErrors: Partial<Record<EngineId, string>> = { sqlite: ".bail on\n" };

/** Statements that begin with these words contain other statements, or must be run alone. */
const programs: Partial<Record<EngineId, RegExp>> = {
    mssql: /^(?:create|alter)\s+(?:or\s+alter\s+)?(?:view|proc|function|trigger|schema)/i,
    mysql: /^create\s+(?:or\s+replace\s+)?(?:definer\s*=\s*(?:`[^`]*`|'[^']*'|[^\s`'])+\s+|aggregate\s+)*(?:function|procedure|trigger|event|package)/i,
    oracle: /^create\s+(?:or\s+replace\s+)?(?:(?:non)?editionable\s+)?(?:function|procedure|trigger|package|type)/i,
};

/** Lets more text follow, which a comment at the end would swallow. */
export const beforeMore = (text: string): string => (/--[^\n]*$/.test(text) ? `${text}\n` : text);

const leadingComments = /^(?:\s+|--[^\n]*(?:\n|$)|\/\*[^]*?\*\/)+/;

export const isProgramOf = (engine: EngineId, statement: string): boolean =>
    programs[engine]?.test(statement.replace(leadingComments, "")) ?? false;

/** Joins statements into a script that the engine's own console and our editor split into the same statements again. */
export function scriptText(engine: EngineId, statements: readonly string[]): string {
    const isProgram = (statement: string): boolean => isProgramOf(engine, statement);
    if (engine === "mssql" && statements.some(isProgram)) {
        return statements.map((statement) => `${statement}\nGO`).join("\n\n");
    }
    return statements
        .map(beforeMore)
        .map((statement) => {
            if (!isProgram(statement)) {
                return `${statement};`;
            }
            if (engine === "oracle") {
                return `${statement}\n/`;
            }
            const end = ["//", "$$", ";;"].find((mark) => !statement.includes(mark)) ?? "$end$";
            return statement.includes(";") ? `DELIMITER ${end}\n${statement}${end}\nDELIMITER ;` : `${statement};`;
        })
        .join("\n\n");
}

/** Matches the end of a line with a minus, but not in a line with a comment. */
const minusAtLineEnd = /-[^\S\n]*\n(?<=[\w)"'] *-\s*)(?<!--.*-\s*)\s*/g;

/**
 * The same for a script that may run elsewhere. Oracle's console would ask for a value at each "&", ignore long lines, drop a minus at the
 * end of a line, stop reading at an empty line, and run what it has read where a line ends with a semicolon, even inside a comment. A view
 * would be created without its last conditions.
 */
export function consoleScript(engine: EngineId, written: readonly string[]): string {
    if (engine !== "oracle") {
        return scriptText(engine, written);
    }
    const isPlain = (statement: string): boolean => !isProgramOf(engine, statement);
    const statements = written.map((statement) =>
        withShortLines(isPlain(statement) ? statement.replaceAll(minusAtLineEnd, "- ") : statement),
    );
    const settings = [
        ...(statements.some((statement) => statement.includes("&")) ? ["DEFINE OFF"] : []),
        ...(statements.some((statement) => /\n\s*\n/.test(statement) && isPlain(statement)) ? ["SQLBLANKLINES ON"] : []),
    ];
    const texts = statements.map((statement) =>
        /;[^\S\n]*$/m.test(statement) && isPlain(statement)
            ? `SET SQLTERMINATOR OFF\n${statement}\n.\n/\nSET SQLTERMINATOR ON`
            : scriptText(engine, [statement]),
    );
    return [...(settings.length > 0 ? [`SET ${settings.join(" ")}`] : []), ...texts].join("\n\n");
}
