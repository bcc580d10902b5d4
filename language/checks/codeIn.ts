import type { EngineId } from "../engines.ts";
import { startsOfStatements, wordsIn, type Word } from "../reader/index.ts";

/** The words of a text, and the positions at which its statements start. */
export interface Code {
    words: readonly Word[];
    starts: readonly number[];
}

let last: (Code & { text: string; engine: EngineId }) | undefined;

/** Several checks read the same text one after another. For a long text, that takes as long as parsing it, so the last one is kept. */
export function codeIn(text: string, engine: EngineId): Code {
    if (last?.text !== text || last.engine !== engine) {
        const words = wordsIn(text, engine);
        const starts =
            engine === "mssql"
                ? startsOfStatements(words)
                : words.filter((_, index) => index === 0 || words[index - 1]!.key === ";").map(({ start }) => start);
        last = { text, engine, words, starts };
    }
    return last;
}
