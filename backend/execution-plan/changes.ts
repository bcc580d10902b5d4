import type { EngineId } from "../../language/engines.ts";
import { statementStarts, wordsIn, type Word } from "../../language/reader/index.ts";

const changes = new Set(["INSERT", "UPDATE", "DELETE", "MERGE", "REPLACE", "TRUNCATE"]);

/** Statements that name a change without making it: `GRANT DELETE`, `CREATE OR REPLACE VIEW`. */
const definitions = new Set(["CREATE", "ALTER", "GRANT", "REVOKE", "DENY"]);

/** The change that a statement begins with, or contains in a subquery. `FOR UPDATE` and a function named REPLACE don't count. */
export function changeIn(text: string, engine: EngineId): string | undefined {
    const words = wordsIn(text, engine);
    // A SQL Server batch may contain a change after a definition.
    if (engine !== "mssql" && definitions.has(words[0]?.key ?? "")) {
        return undefined;
    }
    return words.find(
        ({ kind, key }, at) =>
            kind === "word" && changes.has(key) && !/^(?:FOR|ON|OR)$/.test(words[at - 1]?.key ?? "") && words[at + 1]?.key !== "(",
    )?.key;
}

const undoable = /^(?:SELECT|INSERT|UPDATE|DELETE|MERGE|REPLACE|WITH)$/;
/** Statements that can be in the same batch without ending the surrounding transaction. */
const harmless = /^(?:INSERT|UPDATE|DELETE|MERGE|WITH|SELECT|DECLARE|SET|PRINT)$/;

function isOne(words: readonly Word[]): boolean {
    const end = words.findIndex(({ key, depth }) => key === ";" && depth === 0);
    return end < 0 || words.slice(end).every(({ key }) => key === ";");
}

/** Whether the text is a single statement. If only the first one is explained, a second one would run. */
export const isOneStatement = (text: string, engine: EngineId): boolean => isOne(wordsIn(text, engine));

/**
 * Whether a rollback undoes everything that a statement does. Others may commit by themselves: definitions, blocks of code, procedure
 * calls, and TRUNCATE in some engines.
 */
export function canBeTakenBack(text: string, engine: EngineId): boolean {
    const words = wordsIn(text, engine);
    if (engine === "mssql") {
        return (
            words.every(({ key }) => !/^(?:EXEC|EXECUTE)$/.test(key))
            && statementStarts(text, { start: 0, end: text.length }).every((start) =>
                harmless.test(words.find((word) => word.start === start)?.key ?? ""),
            )
        );
    }
    // MySQL runs the text inside such a comment.
    const hidesCode = engine === "mysql" && /\/\*M?!/.test(text);
    return !hidesCode && undoable.test(words[0]?.key ?? "") && isOne(words);
}
