import { wordsIn, type Span, type Word } from "../reader/index.ts";

/** The language that a statement of PostgreSQL names for a text in it, in capitals; PL/pgSQL where a DO names none. */
function languageOf(words: readonly Word[]): string | undefined {
    const at = words.findIndex(({ key, kind }) => kind === "word" && key === "LANGUAGE");
    return at < 0 ? (words[0]?.key === "DO" ? "PLPGSQL" : undefined) : words[at + 1]?.content;
}

/** The text of a routine in a statement of PostgreSQL: where its string stands, and whether anything here reads its language. */
export function routineText(statement: string): (Span & { isSql: boolean }) | undefined {
    if (!/^(?:create|do)\b/i.test(statement)) {
        return undefined;
    }
    const words = wordsIn(statement, "pgsql");
    const isRoutine = words[0]!.key === "DO" || words.slice(1, 4).some(({ key }) => /^(?:FUNCTION|PROCEDURE)$/.test(key));
    const language = isRoutine ? languageOf(words) : undefined;
    const body = words.find(({ kind }, index) => kind === "string" && /^(?:AS|DO)$|^PLPGSQL$/.test(words[index - 1]?.key ?? ""));
    // Whoever still writes the text may name its language behind it.
    const isOpen = isRoutine && body !== undefined && body === words.at(-1);
    return body && (language || isOpen) ? { start: body.start, end: body.end, isSql: language === "SQL" } : undefined;
}
