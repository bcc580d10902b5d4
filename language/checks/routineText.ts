import { wordsIn, type Span, type Word } from "../reader/index.ts";

/** Returns the language that a PostgreSQL statement names for the text in it, in upper case. For a DO without one, that is PL/pgSQL. */
function languageOf(words: readonly Word[]): string | undefined {
    const at = words.findIndex(({ key, kind }) => kind === "word" && key === "LANGUAGE");
    return at < 0 ? (words[0]?.key === "DO" ? "PLPGSQL" : undefined) : words[at + 1]?.content;
}

/** Returns the text of a routine in a PostgreSQL statement: the position of its string, and whether its language can be checked here. */
export function routineText(statement: string): (Span & { isSql: boolean }) | undefined {
    if (!/^(?:create|do)\b/i.test(statement)) {
        return undefined;
    }
    const words = wordsIn(statement, "pgsql");
    const isRoutine = words[0]!.key === "DO" || words.slice(1, 4).some(({ key }) => /^(?:FUNCTION|PROCEDURE)$/.test(key));
    const language = isRoutine ? languageOf(words) : undefined;
    const body = words.find(({ kind }, index) => {
        const { key, content } = words[index - 1] ?? {};
        // The language may be in quotes, too.
        return kind === "string" && (key === "AS" || key === "DO" || content === "PLPGSQL");
    });
    // The text may still be incomplete, with its language to follow.
    const isOpen = isRoutine && body !== undefined && body === words.at(-1);
    return body && (language || isOpen) ? { start: body.start, end: body.end, isSql: language === "SQL" } : undefined;
}
