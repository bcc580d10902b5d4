import { wordJoint } from "../reader/index.ts";

const parts = /\s+|'((?:''|\\[^]|[^'\\])*)'|"[^"]*"|[^\s'"\0]+|[^]/g;
const escapes = /''|\\(?:x([\da-f]{1,2})|([0-7]{1,3})|([^]))/gi;
const letters: Record<string, string> = { n: "\n", t: "\t", b: "\b", r: "\r", f: "\f" };

const unescaped = (_: string, hex?: string, octal?: string, letter?: string): string =>
    hex || octal ? String.fromCharCode(hex ? parseInt(hex, 16) : parseInt(octal!, 8)) : letter ? (letters[letter] ?? letter) : "'";

/** Splits a command's arguments as psql does. Single quotes may open and close within a word and are removed, while double quotes stay. */
export function psqlWords(given: string): string[] {
    const words: string[] = [];
    let isBetween = true;
    for (const [part, quoted] of given.matchAll(parts)) {
        if (part.trim() === "") {
            isBetween = true;
        } else {
            words.push(
                (isBetween ? "" : words.pop()!)
                    + (part === wordJoint ? "" : quoted === undefined ? part : quoted.replaceAll(escapes, unescaped)),
            );
            isBetween = false;
        }
    }
    return words;
}

/** Whether the arguments contain a program in backquotes, which psql would replace by its output. */
export const runsProgram = (given: string): boolean =>
    Array.from(given.matchAll(parts), ([part]) => part).some((part) => !/^['"]/.test(part) && part.includes("`"));

/** Whether psql treats one of its settings as off. A removed setting is off. */
export const isOff = (value: string | undefined): boolean => value === undefined || /^(?:off?|f(?:a(?:l(?:se?)?)?)?|no?|0)$/i.test(value);

const begins = /^(?:begin|start\s+transaction)\b/i;
const ends = /^(?:commit|end|rollback|abort|prepare\s+transaction)\b(?!.*\b(?:to|prepared|and\s+chain)\b)/is;
const neverWithin =
    /^(?:vacuum|(?:create|drop)\s+(?:database|tablespace|(?:unique\s+)?index\s+concurrently)|reindex\s.*\b(?:concurrently|database|system)|cluster$|alter\s+system|discard\s+all|(?:commit|rollback)\s+prepared)\b/is;

/** Returns what a statement does to transactions: it begins one, ends one, can't run inside one, or runs inside or outside. */
export function transactionPart(statement: string): "begins" | "ends" | "outside" | "within" {
    const beginning = statement.slice(0, 200).replace(/^\/\*\+.*?\*\/\s*/s, "");
    return begins.test(beginning) ? "begins" : ends.test(beginning) ? "ends" : neverWithin.test(beginning) ? "outside" : "within";
}
