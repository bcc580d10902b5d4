import { stringOpening } from "../../grammars/plpgsql/routineBodies.ts";
import { routineText } from "../checks/routineText.ts";
import type { EngineId } from "../engines.ts";
import { statementStarts, wordsIn, type ScriptReader, type Span, type Word } from "../reader/index.ts";
import type { Column } from "./queryNames.ts";
import { asQuery } from "./routineCode.ts";
import { variablesIn } from "./variables.ts";

/** In characters. Text further back has little influence on what may follow, and a whole package body would take too long. */
const longestBeginning = 10_000;

/** In characters. A batch may contain a whole dump, and names that far away are hardly needed. */
const farthestName = 15_000;

/** In characters: the beginning of a routine, with its parameters and variables. */
export const longestHead = 5000;

/** In characters: a dollar quote with its tag. */
const longestOpening = 100;

/** In characters: from CREATE to TRIGGER, with its DEFINER. */
const longestTriggerHead = 100;

const typedName = /[\w@#$\u0080-\uFFFF]*$/;

/** The statement around a cursor. Empty if the cursor is after a complete one. */
export interface Place {
    text: string;
    statement: Span;
    /** The start of the word that is being typed. */
    start: number;
    /** Names declared around the text. */
    parameters: Column[];
    isInRoutine: boolean;
    isTrigger: boolean;
    /** The table of a trigger in PostgreSQL, which its function doesn't name. */
    changed?: string[];
}

/** In characters: a CREATE TRIGGER up to its EXECUTE. */
const longestTrigger = 500;

/** Finds `CREATE TRIGGER g AFTER INSERT ON t FOR EACH ROW EXECUTE FUNCTION f()` by its function. */
function tableOfTrigger(text: string, head: string): string[] | undefined {
    const [, name = ""] = /\bfunction\s+(?:\w+\.)?(\w+)/i.exec(head) ?? [];
    const call = text.search(new RegExp(String.raw`\bexecute\s+(?:function|procedure)\s+(?:\w+\.)?${name}\b`, "i"));
    const trigger = text.slice(Math.max(0, call - longestTrigger), Math.max(0, call));
    return /.*\btrigger\b.*?\bon\s+([\w.]+)/is.exec(trigger)?.[1]!.split(".");
}

export function placeIn(reader: ScriptReader, engine: EngineId, offset: number): Place | undefined {
    const { text } = reader;
    const typed = typedName.exec(text.slice(Math.max(0, offset - 200), offset))![0];
    const start = offset - typed.length;
    const piece = reader.pieceAt(start);
    const isInside = piece !== undefined && piece.start <= start && start <= piece.end;
    const isOpen = piece !== undefined && piece.end < start && text.slice(piece.end, start).trim() === "";
    // An A may become ALTER, although SQL*Plus reads it as a command.
    if ((piece?.kind === "command" && isInside && piece.start < start) || /^\d/.test(typed)) {
        return undefined;
    }
    const whole = isInside || isOpen ? { start: piece.start, end: Math.max(piece.end, start) } : { start, end: start };
    const statement = { start: Math.max(whole.start, start - farthestName), end: Math.min(whole.end, start + farthestName) };
    if (!reader.isQuiet(start)) {
        // The first declarations of a long routine are valid in all of it.
        const head = Math.min(statement.start, whole.start + longestHead);
        const parameters = head > whole.start ? variablesIn(text, engine, wordsIn(text, engine, whole.start, head)) : [];
        const isTrigger = /\btrigger\b/i.test(text.slice(whole.start, whole.start + longestTriggerHead));
        return { text, statement, start, parameters, isInRoutine: false, isTrigger };
    }
    // The text of a routine is a string, but still code.
    const own = text.slice(whole.start, whole.end);
    const body = engine === "pgsql" ? routineText(own) : undefined;
    if (!body || start < whole.start + body.start || start > whole.start + body.end) {
        return undefined;
    }
    const opening = stringOpening(own.slice(body.start, body.start + longestOpening)).length;
    const first = whole.start + body.start + opening;
    const near = Math.max(first, start - farthestName);
    const head = Math.min(near, first + longestHead);
    const isTrigger = /\btrigger\b/i.test(own.slice(0, body.start));
    const changed = isTrigger ? tableOfTrigger(text, own.slice(0, body.start)) : undefined;
    return {
        text,
        statement: { start: near, end: Math.min(Math.max(start, whole.start + body.end - opening), start + farthestName) },
        start,
        parameters: [...variablesIn(own, engine, wordsIn(own, engine)), ...variablesIn(text, engine, wordsIn(text, engine, first, head))],
        isInRoutine: true,
        isTrigger,
        ...(changed && { changed }),
    };
}

/** Returns the start of the words that decide what may follow. */
export function beginningOf({ text, statement, start, isInRoutine }: Place, engine: EngineId): number {
    if (!isInRoutine && start - statement.start < longestBeginning) {
        return statement.start;
    }
    if (engine === "mssql") {
        return statementStarts(text, { start: statement.start, end: start }).at(-1) ?? start;
    }
    const words = wordsIn(text, engine, Math.max(statement.start, start - longestBeginning), start);
    return words[lastStatement(words)]?.start ?? start;
}

/** Returns the start of a routine's last statement. THEN and ELSE in a CASE or MERGE don't start one. */
export function lastStatement(words: readonly Word[]): number {
    let first = 0;
    let cases = 0;
    for (const [at, { key }] of words.entries()) {
        const isWithin = cases > 0 || words[first]?.key === "MERGE";
        if (/^(?:;|BEGIN|LOOP|DECLARE)$/.test(key) || (/^(?:THEN|ELSE)$/.test(key) && !isWithin)) {
            first = at + 1;
            cases = 0;
        } else if (key === "CASE" && at > first) {
            cases += 1;
        } else if (key === "END" && cases > 0) {
            cases -= 1;
        }
    }
    return first;
}

const lastIndex = (text: string, pattern: RegExp): number => Array.from(text.matchAll(pattern), ({ index }) => index).at(-1) ?? -1;

const openings: Record<"mysql" | "oracle", readonly (readonly [goesOn: RegExp, opening: string])[]> = {
    oracle: [
        [/^EXCEPTION$/i, "NULL; "],
        [/^WHEN$/i, "NULL; EXCEPTION "],
        [/^EL(?:SIF|SE)$/i, "IF a THEN NULL; "],
    ],
    mysql: [
        [/^EL(?:SEIF|SE)$/i, "IF a THEN DO 1; "],
        [/^WHEN$/i, "CASE a WHEN 1 THEN DO 1; "],
        [/^UNTIL$/i, "REPEAT DO 1; "],
    ],
};

/** Returns the code before a position in a form that a parser can read without the text further up. */
export function codeBefore({ text, statement, start, isInRoutine }: Place, beginning: number, engine: EngineId): string {
    const code = text.slice(beginning, start);
    if (isInRoutine) {
        return asQuery(code);
    }
    if (engine === "mssql") {
        // In a trigger, the first one is a condition. The grammar lacks the second one in front of most constraints.
        return code.replace(/\b(IF|AND|OR|NOT)\s+UPDATE\s*\([^()]*\)/gi, "$1 1 = 1").replace(/\bWITH\s+(?:NO)?CHECK\s+(?=ADD\b)/gi, "");
    }
    const before = beginning > statement.start ? text.slice(statement.start, beginning) : "";
    if (before === "" || (engine !== "oracle" && engine !== "mysql")) {
        return code;
    }
    const declares = lastIndex(before, /\bdeclare\b|\b(?:procedure|function)\b[^;]*?\b(?:is|as)\b/gi) > lastIndex(before, /\bbegin\b/gi);
    // Words that continue a block or an IF need something before them.
    const [first = ""] = /^\w*/.exec(code)!;
    const isBehindOne = engine === "oracle" && !declares && before.trimEnd().endsWith(";");
    const opening = openings[engine].find(([goesOn]) => goesOn.test(first))?.[1] ?? (isBehindOne ? "NULL; " : "");
    return engine === "mysql" ? `CREATE PROCEDURE p() BEGIN ${opening}${code}` : `${declares ? "DECLARE" : "BEGIN"} ${opening}${code}`;
}
