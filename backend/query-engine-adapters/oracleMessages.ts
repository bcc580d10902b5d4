import { wordsIn } from "../../language/reader/index.ts";
import type { Message, Place } from "../sessions/engineSession.ts";
import { beforeFirstWord, blankOrComment } from "./firstWord.ts";
import type { OracleFailure } from "./oraclePort.ts";
import { placeAt, placeOfLine, startOfLine } from "./places.ts";

const programDoesNotCompile = "ORA-06550";
/** Extended statistics are hidden columns, which the server calls virtual ones. */
const usedByHidden = "a virtual column or extended statistics use the column. DBMS_STATS.DROP_EXTENDED_STATS removes the statistics";
const openElsewhere = "another session has changes there that aren't committed yet, perhaps one of your scripts";
/** Errors whose own words don't help. */
const plainWords: Partial<Record<string, string>> = {
    "ORA-00054": openElsewhere,
    "ORA-01461": "a text is too long for its column",
    "ORA-04068": "a package was changed after this session had used it, so its variables are lost. Run the statement again",
    "ORA-30006": openElsewhere,
    "ORA-54031": usedByHidden,
    "ORA-54032": usedByHidden,
    "ORA-54033": usedByHidden,
    "NJS-098": "bind variables such as :id have no value here. Write &id instead to be asked for it, with quotes around a text",
};
/** Errors that mean that the session has ended, whatever the statement was. */
const endOfSession = new Set(["ORA-00028", "ORA-01012", "ORA-02396", "ORA-02399", "ORA-03113", "ORA-03114", "ORA-03135", "NJS-500"]);

export const endsOracleSession = ({ code = "" }: OracleFailure): boolean => endOfSession.has(code);

function placeIn(text: string, { code = "", message, offset = 0 }: OracleFailure): Place | undefined {
    // The words depend on the server's language.
    const [, line, column] = /ORA-06550: \D*(\d+)\D+(\d+):/.exec(message) ?? [];
    if (code === programDoesNotCompile && line && column) {
        return placeAt(text, startOfLine(text, Number(line)) + Number(column) - 1);
    }
    // In a PL/SQL block of the script itself, these lines name no program.
    const [, at] = /ORA-06512: [^"\d\n]*(\d+)/.exec(message) ?? [];
    if (at) {
        return placeOfLine(text, Number(at));
    }
    // Position 0 is only meaningful for syntax errors.
    return offset > 0 || code.startsWith("ORA-009") ? placeAt(text, Buffer.from(text).subarray(0, offset).toString().length) : undefined;
}

export function oracleError(failure: OracleFailure, text: string): Message {
    const { code } = failure;
    // The driver puts "connection was broken" before the server's own reason, such as "your session has been killed".
    const message = failure.message.replace(/^NJS-500: .*\n(?:ORA-\d+: )?(?!Help: )/, "");
    const lines = message.split("\n").filter((line) => !line.startsWith("Help: "));
    if (code === programDoesNotCompile) {
        // The first line only contains the position.
        lines.shift();
    }
    const [first = message, ...more] = lines;
    const place = placeIn(text, failure);
    return {
        severity: "error",
        text: plainWords[code ?? ""] ?? first.replace(`${code}: `, ""),
        ...(code && { code }),
        ...(more.length > 0 && { detail: more.join("\n") }),
        ...(place && { place }),
    };
}

/** A program that the statement creates or compiles. */
export interface StoredProgram {
    /** Undefined for the current schema. */
    owner?: string;
    name: string;
    /** A pattern: ALTER ... COMPILE may compile a package or type with its body. */
    type: string;
    /** Where the text begins whose lines the server counts. Undefined if the statement doesn't contain the program. */
    start?: number;
}

const name = String.raw`("[^"]+"|[\w$#]+)`;
const words = String.raw`create(?: or replace)?(?: (?:non)?editionable)?(?: (?:no |no)?force)?|(alter)`;
const types = "package body|type body|package|type|procedure|function|trigger|view|library";
const creation = new RegExp(
    beforeFirstWord
        + `(?:${words}) (?=(${types}) (?:if (?:not )?exists )?(?:${name}\\s*\\.\\s*)?${name})`.replaceAll(" ", `(?:${blankOrComment})+`),
    "i",
);
/** In a trigger, the server counts the lines from here. */
const triggerBodies = new Set(["DECLARE", "BEGIN", "COMPOUND", "CALL"]);

const plain = (written: string): string => (written.startsWith('"') ? written.slice(1, -1) : written.toUpperCase());

export function storedProgram(text: string): StoredProgram | undefined {
    const found = creation.exec(text);
    if (!found) {
        return undefined;
    }
    const [before, alter, written = "", owner, own = ""] = found;
    const type = written.toUpperCase().replace(/^(\w+)\W.*\W(?=BODY$)/s, "$1 ");
    const program = { ...(owner && { owner: plain(owner) }), name: plain(own) };
    if (alter) {
        return { ...program, type: `${type}%` };
    }
    const body = type === "TRIGGER" ? wordsIn(text, "oracle").find(({ key, depth }) => depth === 0 && triggerBodies.has(key)) : undefined;
    return { ...program, type, start: body?.start ?? before.length };
}

/** Selects the errors of a stored program. */
export const programErrors =
    "select line, position, attribute, text, type from all_errors where owner = nvl(:1, sys_context('USERENV', 'CURRENT_SCHEMA')) and name = :2 and type like :3 order by type, sequence";

export function programError(
    [line, position, attribute, words = "", type = ""]: string[],
    text: string,
    { start }: StoredProgram,
): Message {
    const severity = attribute === "WARNING" ? "warning" : "error";
    if (start === undefined) {
        return { severity, text: `Line ${line} of the ${type.toLowerCase()}: ${words.trim()}` };
    }
    const source = text.slice(start);
    const { from, to } = placeAt(source, startOfLine(source, Number(line)) + Math.max(0, Number(position) - 1));
    return {
        severity,
        text: words.trim(),
        ...(to > from && { place: { from: start + from, to: start + to } }),
    };
}
