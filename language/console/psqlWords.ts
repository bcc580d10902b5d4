import { wordJoint } from "../reader/index.ts";

const parts = /\s+|'((?:''|\\[^]|[^'\\])*)'|"[^"]*"|[^\s'"\0]+|[^]/g;
const escapes = /''|\\(?:x([\da-f]{1,2})|([0-7]{1,3})|([^]))/gi;
const letters: Record<string, string> = { n: "\n", t: "\t", b: "\b", r: "\r", f: "\f" };

const unescaped = (_: string, hex?: string, octal?: string, letter?: string): string =>
    hex || octal ? String.fromCharCode(hex ? parseInt(hex, 16) : parseInt(octal!, 8)) : letter ? (letters[letter] ?? letter) : "'";

/** What psql makes of a command's arguments. Single quotes open and close within a word and go away; double ones stay. */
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

/** Whether the arguments hold a program in backquotes, whose output would take their place. */
export const runsProgram = (given: string): boolean =>
    Array.from(given.matchAll(parts), ([part]) => part).some((part) => !/^['"]/.test(part) && part.includes("`"));

/** How psql reads the value of one of its own settings; one that is taken away is off. */
export const isOff = (value: string | undefined): boolean => value === undefined || /^(?:off?|f(?:a(?:l(?:se?)?)?)?|no?|0)$/i.test(value);

const begins = /^(?:begin|start\s+transaction)\b/i;
const ends = /^(?:commit|end|rollback|abort|prepare\s+transaction)\b(?!.*\b(?:to|prepared|and\s+chain)\b)/is;
const neverWithin =
    /^(?:vacuum|(?:create|drop)\s+(?:database|tablespace|(?:unique\s+)?index\s+concurrently)|reindex\s.*\b(?:concurrently|database|system)|cluster$|alter\s+system|discard\s+all|(?:commit|rollback)\s+prepared)\b/is;

/** What a statement does to transactions: begins one, ends it, can't run within one, or runs in whichever there is. */
export function transactionPart(statement: string): "begins" | "ends" | "outside" | "within" {
    const beginning = statement.slice(0, 200).replace(/^\/\*\+.*?\*\/\s*/s, "");
    return begins.test(beginning) ? "begins" : ends.test(beginning) ? "ends" : neverWithin.test(beginning) ? "outside" : "within";
}
