import type { EngineId } from "../engines.ts";
import { lexisOf } from "./lexes.ts";
import type { Span } from "./pieces.ts";
import { quietEnd } from "./quietStretches.ts";

export interface Word extends Span {
    /** A name is in quotes. `@x`, `#t` and numbers are words. */
    kind: "word" | "name" | "string" | "sign";
    /** The word or sign in upper case. Empty for strings and quoted names, whatever they contain. */
    key: string;
    /** The content in upper case, without quotes. */
    content: string;
    /** The number of open parentheses around it. */
    depth: number;
}

type Sort = "blank" | "word" | "sign";

/** Returns the sort of each ASCII character. All others are parts of words. */
const sortsOf = (inWords: RegExp): Sort[] =>
    Array.from({ length: 128 }, (_, code) => {
        const sign = String.fromCharCode(code);
        return /\s/.test(sign) ? "blank" : inWords.test(sign) ? "word" : "sign";
    });

const usual = sortsOf(/[\w@#$]/);
const sorts: Record<EngineId, readonly Sort[]> = {
    mssql: usual,
    oracle: usual,
    sqlite: usual,
    // In PostgreSQL, @ and # are operators.
    pgsql: sortsOf(/[\w$]/),
    // In MySQL, # starts a comment, even directly after a word.
    mysql: sortsOf(/[\w@$]/),
};

/** Whether a string, a quoted name or a comment may start with an ASCII character. */
const mayOpen = Array.from({ length: 128 }, (_, code) => /['"`[\-/#$]/.test(String.fromCharCode(code)));

/**
 * Returns the words and signs in a part of the code. This needs no grammar, so no mistake can stop it. It has to be fast, because a long
 * script is often read again after a single key press.
 */
export function wordsIn(text: string, engine: EngineId, start = 0, end = text.length): Word[] {
    const lexis = lexisOf[engine];
    const sortsHere = sorts[engine];
    const sortAt = (at: number): Sort => sortsHere[text.charCodeAt(at)] ?? "word";
    const stringQuotes = engine === "mysql" ? "'\"$" : "'$";
    const words: Word[] = [];
    const behind = Math.min(end, text.length);
    let depth = 0;
    for (let at = start, next = start; at < behind; at = next) {
        const sort = sortAt(at);
        next = at + 1;
        if (sort === "blank") {
            continue;
        }
        if (sort === "word") {
            while (next < text.length && sortAt(next) === "word") {
                next++;
            }
        }
        const quiet = mayOpen[text.charCodeAt(at)] ? Math.min(quietEnd(text, at, lexis), end) : at;
        const mark = text.charAt(at);
        if (quiet > at) {
            next = quiet;
            if (/[-/#]/.test(mark)) {
                continue;
            }
            const kind = stringQuotes.includes(mark) ? "string" : "name";
            const before = words.at(-1);
            const isPrefixed = kind === "string" && before?.end === at && /^(?:N|E|Q|NQ)$/.test(before.key);
            const first = isPrefixed ? words.pop()!.start : at;
            words.push({ kind, key: "", content: text.slice(at + 1, next - 1).toUpperCase(), start: first, end: next, depth });
        } else if (next - at > 1 || (sort === "word" && !/[@#$]/.test(mark))) {
            const key = text.slice(at, next).toUpperCase();
            words.push({ kind: "word", key, content: key, start: at, end: next, depth });
        } else {
            depth -= mark === ")" && depth > 0 ? 1 : 0;
            words.push({ kind: "sign", key: mark, content: mark, start: at, end: next, depth });
            depth += mark === "(" ? 1 : 0;
        }
    }
    return words;
}
