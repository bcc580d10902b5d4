import type { EngineId } from "../../language/engines.ts";

/** No two parts of this pattern can match the same characters, so a text with many comments is read only once. */
export const blankOrComment = String.raw`(?:\s|(?:--|#)[^\n]*\n|/\*[^*]*(?:\*(?!/)[^*]*)*\*/)`;
/** Matches everything before a statement's first word. */
export const beforeFirstWord = `^(?:;|${blankOrComment})*`;
const beginning = new RegExp(String.raw`${beforeFirstWord}(\w*)`);

/**
 * Returns the first word of a statement after its comments, in lower case. Only use it to describe a statement, never to decide what may
 * run.
 */
export const firstWord = (text: string): string => beginning.exec(text)![1]!.toLowerCase();

const changing = new Set(["insert", "update", "delete", "replace", "merge", "load", "with"]);

/** Whether the user expects to see how many rows the statement changed, even if there were none. */
export const changesData = (text: string): boolean => changing.has(firstWord(text));

const structural = new Set(["create", "alter", "drop", "rename", "comment"]);

/**
 * For SQL Server, where a batch can have many statements. Temporary tables don't count, since no other session sees them. Neither do
 * databases: reading one that was just reserved for a single user would keep the user from restoring it.
 */
const structuralInBatch =
    /\b(?:create|alter|drop)\s+(?!database\b|table\s+(?:if\s+exists\s+)?#)|(?<!\b(?:insert|merge)\s+)\binto\s+(?![#@])|\bsp_rename\b/i;

/** Whether a statement may have changed the structure of the database. A false alarm only costs another look at it. */
export function changesStructure(text: string, engine: EngineId): boolean {
    if (engine === "mssql") {
        return structuralInBatch.test(text);
    }
    const word = firstWord(text);
    return structural.has(word) || (engine === "pgsql" && word === "select" && /\binto\s/i.test(text));
}
