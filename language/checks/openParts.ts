import type { EngineId } from "../engines.ts";
import type { Word } from "../reader/index.ts";

/** A bracket or a block without its other half, and the position where that becomes visible. */
export interface OpenPart {
    word: Word;
    /** True for an opening part that is never closed, false for a closing part that was never opened. */
    opens: boolean;
    shownAt: number;
}

/** Returns the last bracket that is never closed, or else the first one that closes nothing. */
export function openBracket(words: readonly Word[]): OpenPart | undefined {
    const open: Word[] = [];
    let extra: Word | undefined;
    for (const word of words) {
        if (word.kind === "sign" && word.key === "(") {
            open.push(word);
        } else if (word.kind === "sign" && word.key === ")" && !open.pop()) {
            extra ??= word;
        }
    }
    const last = open.at(-1);
    return last ? { word: last, opens: true, shownAt: last.end } : extra && { word: extra, opens: false, shownAt: extra.start };
}

const beginsNoBlock = /^(?:TRAN|TRANSACTION|DISTRIBUTED|DIALOG|CONVERSATION)$/;
const ownEnds = /^(?:IF|LOOP|CASE|WHILE|REPEAT)$/;
/** After one of these, a statement of a routine starts. */
const beforeStatement = /^(?:;|:|>|BEGIN|THEN|ELSE|LOOP|DO|REPEAT|ROW)$/;

/** Returns what a word in a routine opens: the word that follows its END, or BEGIN if none does. */
export function openedBy(words: readonly Word[], at: number, engine: EngineId): string | undefined {
    const { key, kind } = words[at]!;
    const before = words[at - 1]?.key ?? ";";
    // Without semicolons, a block may directly follow another one.
    if (kind !== "word" || (before === "END" && key !== "BEGIN")) {
        return undefined;
    }
    if (key === "BEGIN") {
        return beginsNoBlock.test(words[at + 1]?.key ?? "") ? undefined : "BEGIN";
    }
    if (key === "CASE" || engine === "mssql") {
        return key === "CASE" ? "CASE" : undefined;
    }
    // IF and REPEAT are also functions.
    const isStatement = key === "LOOP" || beforeStatement.test(before);
    return isStatement && ownEnds.test(key) && (key !== "WHILE" || engine === "mysql") ? key : undefined;
}

export const endsBlock = (words: readonly Word[], at: number): boolean =>
    words[at]!.kind === "word" && words[at]!.key === "END" && words[at + 1]?.key !== "CONVERSATION";

/** Returns the first END after a position that belongs to a T-SQL block around these words. */
export function outerEnd(words: readonly Word[], position: number): Word | undefined {
    let depth = 0;
    let isOutside = false;
    for (const [at, word] of words.entries()) {
        if (openedBy(words, at, "mssql")) {
            depth += 1;
        } else if (endsBlock(words, at)) {
            isOutside ||= depth === 0;
            depth = Math.max(0, depth - 1);
            if (isOutside && depth === 0 && word.start > position) {
                return word;
            }
        }
    }
    return undefined;
}

/** Returns the first part of a routine with the wrong end, or the last one without an end, or an END that ends nothing. */
export function openBlock(words: readonly Word[], engine: EngineId): OpenPart | undefined {
    const open: { word: Word; ending: string }[] = [];
    let extra: OpenPart | undefined;
    for (const [at, word] of words.entries()) {
        const ending = openedBy(words, at, engine);
        if (ending) {
            open.push({ word, ending });
        } else if (endsBlock(words, at)) {
            const next = words[at + 1]?.key ?? "";
            const wanted = engine !== "mssql" && ownEnds.test(next) ? next : "BEGIN";
            const last = open.pop();
            // A CASE inside an expression ends with END alone.
            if (last && last.ending !== wanted && !(last.ending === "CASE" && wanted === "BEGIN")) {
                return { word: last.word, opens: true, shownAt: word.start };
            }
            extra ??= last ? undefined : { word, opens: false, shownAt: word.start };
        }
    }
    const last = open.at(-1)?.word;
    return last ? { word: last, opens: true, shownAt: Infinity } : extra;
}
