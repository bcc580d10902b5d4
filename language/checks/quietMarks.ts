import type { DialectId } from "../../grammars/dialects.ts";
import type { EngineId } from "../engines.ts";
import { wordsIn, type Span, type Word } from "../reader/index.ts";
import { codeIn } from "./codeIn.ts";
import { openBracket } from "./openParts.ts";
import { quietForms, rareStatements } from "./quietForms.ts";
import type { Mistake, StatementFacts } from "./statementErrors.ts";

/** A text, and the positions of words that replace something else. */
export interface JudgedText {
    text: string;
    variables: readonly Span[];
    share?: number;
}

const escaped = (text: string): string => text.replaceAll(/[$()*+.?[\\\]^{|}]/g, "\\$&");

/** Parts of a form with a special meaning, as patterns for words that are each followed by a space. */
const meanings: Record<string, string> = {
    "*": "(?:.* )?",
    "**": "\\* ",
    x: '(?:[^ ]*[\\w\\u0080-\\uFFFF][^ ]*|"") ',
    "@x": "@[^ ]+ ",
    "(...)": "\\( (?:.* )?\\) ",
};

const mostNested = 4;

/** Words and complete parentheses, up to the end of the surrounding ones. */
const inBracket = Array.from({ length: mostNested }).reduce<string>((inner) => `(?:(?![()] )[^ ]+ |\\( ${inner}\\) )*`, "");

/** A form with a place for the error also matches inside another statement. */
function patternOf(form: string): RegExp {
    const hasMark = form.includes("»");
    const parts = form.split(" ");
    const first = hasMark && parts[0] === "*" ? 1 : 0;
    const last = parts.at(-1) === "*" ? parts.length - 1 : parts.length;
    const sources = parts.slice(first, last).map((part, index) => {
        const at = first + index;
        const isInBracket = part === "*" && parts[at - 1] === "(" && parts[at + 1] === "»";
        return isInBracket ? inBracket : (meanings[part] ?? `(?:${part.split("|").map(escaped).join("|")}) `);
    });
    return new RegExp(`${hasMark ? "(?:^| )" : "^"}${sources.join("")}${last < parts.length ? "" : "$"}`);
}

/** A form without such a place matches wherever the error is. */
const patternsOf = (forms: string): RegExp[] =>
    forms
        .split("\n")
        .map((form) => form.trim())
        .filter(Boolean)
        .map(patternOf);

const patterns = new Map<DialectId, RegExp[]>();

/** In words: how much of a long statement is read at its start, and before and after an error. */
const mostAtStart = 20;
const mostBefore = 300;
const mostBehind = 300;

/** A table's special properties say nothing about its columns. */
const kindOfTable = /CREATE (?:(?:BLOCKCHAIN|DUPLICATED|GLOBAL|IMMUTABLE|LOCAL|PRIVATE|SHARDED|TEMP|TEMPORARY|UNLOGGED) )+TABLE /;

/** No form contains a longer word. */
const longestWord = 40;

const written = ({ kind, key }: Word): string => (kind === "string" ? "''" : key.slice(0, longestWord) || '""');

/** Returns how many of the sorted places come before another one. */
function countBefore(places: readonly number[], place: number): number {
    let low = 0;
    let high = places.length;
    while (low < high) {
        const middle = (low + high) >> 1;
        if (places[middle]! < place) {
            low = middle + 1;
        } else {
            high = middle;
        }
    }
    return low;
}

/** Returns the words of a statement with a » at the error. */
function markedWords(words: readonly Word[], first: number, at: number): string {
    const start = words.slice(first, Math.min(first + mostAtStart, at));
    const before = words.slice(Math.max(first + start.length, at - mostBefore), at);
    const rest = words.slice(at, at + mostBehind);
    const end = rest.findIndex(({ key, kind }) => kind === "sign" && key === ";");
    const behind = end < 0 ? rest : rest.slice(0, end);
    const marked = [...[...start, ...before].map(written), "»", ...behind.map(written), ""].join(" ");
    return marked.replace(kindOfTable, "CREATE TABLE ");
}

/** Whether a variable is inside a string. */
export const isInText = (text: string, engine: EngineId, { start, end }: Span): boolean =>
    wordsIn(text, engine).some((word) => word.kind === "string" && word.start < start && end < word.end);

/** In words. These are enough to recognize the kind of a statement. */
const longestHead = 5;

/**
 * Returns a function that checks whether the grammar only partly supports the statement at a position. The text is read once for all
 * positions.
 */
export function rareStatementsIn(dialect: DialectId, engine: EngineId, text: string): (place: number) => boolean {
    const { words, starts } = codeIn(text, engine);
    const ends = words.map(({ end }) => end);
    return (place) => {
        const start = starts[countBefore(starts, place + 1) - 1] ?? 0;
        const first = countBefore(ends, start + 1);
        const head = words.slice(first, first + longestHead).map(written);
        return rareStatements[dialect].test(head.join(" "));
    };
}

/**
 * Separates real mistakes from errors in valid SQL that the grammar doesn't support, and counts the statements with the latter. After the
 * first such error, the parser is no longer reliable, so the rest of the statement isn't checked.
 */
export function siftMarks(
    dialect: DialectId,
    engine: EngineId,
    { text, variables }: JudgedText,
    marks: readonly Mistake[],
): StatementFacts {
    if (marks.length === 0) {
        return { errors: [], unchecked: 0 };
    }
    const forms = patterns.get(dialect) ?? patternsOf(quietForms[dialect]);
    patterns.set(dialect, forms);
    const { words, starts } = codeIn(text, engine);
    const ends = words.map(({ end }) => end);
    const unchecked = new Set<number>();
    const hasOpenBracket = variables.length > 0 && openBracket(words)?.opens;

    function isQuiet({ message, start: place }: Mistake): boolean {
        const index = countBefore(starts, place + 1) - 1;
        const start = starts[index] ?? 0;
        // At this point, the parser is still recovering.
        const isFirstWord = place === start && unchecked.has(starts[index - 1] ?? -1);
        if (isFirstWord || unchecked.has(start)) {
            return true;
        }
        const at = countBefore(ends, place + 1);
        // In a loop, `END p` isn't valid: the END LOOP is missing.
        if (words[at - 1]?.key === "END" && /; expected '(?:CASE|IF|LOOP)'\.$/.test(message)) {
            return false;
        }
        const marked = markedWords(words, countBefore(ends, start + 1), at);
        const bare = marked.replace("» ", "");
        // A variable may represent several words, or none, but hardly the end of a bracket.
        const isAtVariable =
            !hasOpenBracket
            && words
                .slice(Math.max(at - 1, 0), at + 1)
                .some(
                    (word) =>
                        word.kind !== "string" && variables.some((variable) => variable.start < word.end && word.start < variable.end),
                );
        if (isAtVariable || forms.some((form) => form.test(form.source.includes("»") ? marked : bare))) {
            unchecked.add(start);
            return true;
        }
        return false;
    }

    const errors = marks.filter((mark) => !isQuiet(mark));
    return { errors, unchecked: unchecked.size };
}
