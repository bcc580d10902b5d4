import type { EngineId } from "../../language/engines.ts";

/** Written so that nothing here fits the same characters in two ways: a text of many comments is read once. */
const beginning = /^(?:\s|;|(?:--|#).*\n|\/\*[^*]*(?:\*(?!\/)[^*]*)*\*\/)*(\w*)/;

/** The word that a statement begins with behind its comments, in small letters. It tells what may be said of a statement, never what may run. */
export const firstWord = (text: string): string => beginning.exec(text)![1]!.toLowerCase();

const changing = new Set(["insert", "update", "delete", "replace", "merge", "load", "with"]);

/** Whether people expect to read how many rows a statement changed, even when there were none. */
export const changesData = (text: string): boolean => changing.has(firstWord(text));

const structural = new Set(["create", "alter", "drop", "rename", "comment"]);

/** A batch of SQL Server can have many statements. Temporary tables don't count, since no other session sees them. */
const structuralInBatch =
    /\b(?:create|alter|drop)\s+(?!table\s+(?:if\s+exists\s+)?#)|(?<!\b(?:insert|merge)\s+)\binto\s+(?![#@])|\bsp_rename\b/i;

/** Whether a statement may have changed the structure of the database. A false alarm only costs another look at it. */
export function changesStructure(text: string, engine: EngineId): boolean {
    const word = firstWord(text);
    return (
        structural.has(word)
        || (engine === "mssql" && structuralInBatch.test(text))
        || (engine === "pgsql" && word === "select" && /\binto\s/i.test(text))
    );
}
