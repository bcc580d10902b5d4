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

const wordOrSign = /[\w@#$\u0080-\uFFFF]+|\S/g;
/** In PostgreSQL, @ and # are operators. */
const wordOrSignOfPostgres = /[\w$\u0080-\uFFFF]+|\S/g;
/** In MySQL, # starts a comment, even directly after a word. */
const wordOrSignOfMySql = /[\w@$\u0080-\uFFFF]+|\S/g;

/** Returns the words and signs in a part of the code. This needs no grammar, so no mistake can stop it. */
export function wordsIn(text: string, engine: EngineId, start = 0, end = text.length): Word[] {
    const lexis = lexisOf[engine];
    const pattern = engine === "pgsql" ? wordOrSignOfPostgres : engine === "mysql" ? wordOrSignOfMySql : wordOrSign;
    const stringQuotes = engine === "mysql" ? "'\"$" : "'$";
    const words: Word[] = [];
    let depth = 0;
    pattern.lastIndex = start;
    for (let found = pattern.exec(text); found && found.index < end; found = pattern.exec(text)) {
        const { 0: own, index: at } = found;
        const mark = own.charAt(0);
        const quiet = /[\w@]/.test(mark) ? at : Math.min(quietEnd(text, at, lexis), end);
        const wordEnd = quiet > at ? quiet : at + own.length;
        pattern.lastIndex = wordEnd;
        if (quiet > at && /[-/#]/.test(mark)) {
            continue;
        }
        depth -= own === ")" && depth > 0 ? 1 : 0;
        const kind =
            quiet > at
                ? stringQuotes.includes(mark)
                    ? "string"
                    : "name"
                : own.length > 1 || /[\w\u0080-\uFFFF]/.test(mark)
                  ? "word"
                  : "sign";
        const content = (quiet > at ? text.slice(at + 1, wordEnd - 1) : own).toUpperCase();
        const before = words.at(-1);
        const isPrefixed = kind === "string" && before?.end === at && /^(?:N|E|Q|NQ)$/.test(before.key);
        const first = isPrefixed ? words.pop()!.start : at;
        words.push({ kind, key: quiet > at ? "" : content, content, start: first, end: wordEnd, depth });
        depth += own === "(" ? 1 : 0;
    }
    return words;
}
