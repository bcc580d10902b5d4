import type { DialectId } from "../../grammars/dialects.ts";
import type { EngineId } from "../engines.ts";
import { statementStarts, wordsIn, type Span, type Word } from "../reader/index.ts";
import { openBracket } from "./openParts.ts";
import { quietForms, rareStatements } from "./quietForms.ts";
import type { Mistake, StatementFacts } from "./statementErrors.ts";

/** A text, and where words stand in it for something else. */
export interface JudgedText {
    text: string;
    variables: readonly Span[];
}

const escaped = (text: string): string => text.replaceAll(/[$()*+.?[\\\]^{|}]/g, "\\$&");

/** Parts of a form that stand for more than themselves, as patterns of words with a blank behind each. */
const meanings: Record<string, string> = { "*": "(?:.* )?", x: '(?:[^ ]*[\\w\\u0080-\\uFFFF][^ ]*|"") ', "(...)": "\\( .* \\) " };

const mostNested = 4;

/** Words and whole brackets, up to the end of the bracket around them. */
const inBracket = Array.from({ length: mostNested }).reduce<string>((inner) => `(?:(?![()] )[^ ]+ |\\( ${inner}\\) )*`, "");

/** A form with a place for the mark fits within another statement, too. */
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

/** A form without a place for the mark fits wherever the mark stands. */
const patternsOf = (forms: string): RegExp[] =>
    forms
        .split("\n")
        .map((form) => form.trim())
        .filter(Boolean)
        .map(patternOf);

const patterns = new Map<DialectId, RegExp[]>();

/** In words: of a long statement its beginning, and what stands in front of a mark and behind it. */
const mostAtStart = 20;
const mostBefore = 300;
const mostBehind = 300;

/** What is special about a table says nothing about its columns. */
const kindOfTable = /CREATE (?:(?:BLOCKCHAIN|DUPLICATED|GLOBAL|IMMUTABLE|LOCAL|PRIVATE|SHARDED|TEMP|TEMPORARY|UNLOGGED) )+TABLE /;

/** No form has a longer word. */
const longestWord = 40;

const written = ({ kind, key }: Word): string => (kind === "string" ? "''" : key.slice(0, longestWord) || '""');

/** How many of sorted places come before another. */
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

/** The words of a statement with » where a mark stands. */
function markedWords(words: readonly Word[], first: number, at: number): string {
    const start = words.slice(first, Math.min(first + mostAtStart, at));
    const before = words.slice(Math.max(first + start.length, at - mostBefore), at);
    const rest = words.slice(at, at + mostBehind);
    const end = rest.findIndex(({ key, kind }) => kind === "sign" && key === ";");
    const behind = end < 0 ? rest : rest.slice(0, end);
    const marked = [...[...start, ...before].map(written), "»", ...behind.map(written), ""].join(" ");
    return marked.replace(kindOfTable, "CREATE TABLE ");
}

/** Where the statements of a text begin. */
const startsIn = (text: string, engine: EngineId, words: readonly Word[]): number[] =>
    engine === "mssql"
        ? statementStarts(text, { start: 0, end: text.length })
        : words.filter((_, index) => index === 0 || words[index - 1]!.key === ";").map(({ start }) => start);

/** Whether a variable stands in a text between quotes. */
export const isInText = (text: string, engine: EngineId, { start, end }: Span): boolean =>
    wordsIn(text, engine).some((word) => word.kind === "string" && word.start < start && end < word.end);

/** In words: so many tell what kind a statement is of. */
const longestHead = 5;

/** Tells whether the statement at a place of a text is one that the grammar knows only in part. The text is read once for all places. */
export function rareStatementsIn(dialect: DialectId, engine: EngineId, text: string): (place: number) => boolean {
    const words = wordsIn(text, engine);
    const starts = startsIn(text, engine, words);
    const ends = words.map(({ end }) => end);
    return (place) => {
        const start = starts[countBefore(starts, place + 1) - 1] ?? 0;
        const first = countBefore(ends, start + 1);
        const head = words.slice(first, first + longestHead).map(written);
        return rareStatements[dialect].test(head.join(" "));
    };
}

/**
 * Tells mistakes from marks at valid SQL that the grammar doesn't know, and in how many statements those stood. Behind
 * the first such mark the parser has lost its way, so the rest of the statement isn't judged.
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
    const words = wordsIn(text, engine);
    const ends = words.map(({ end }) => end);
    const starts = startsIn(text, engine, words);
    const unchecked = new Set<number>();
    const hasOpenBracket = variables.length > 0 && openBracket(words)?.opens;

    function isQuiet({ start: place }: Mistake): boolean {
        const index = countBefore(starts, place + 1) - 1;
        const start = starts[index] ?? 0;
        // There the parser is still looking for its way.
        const isFirstWord = place === start && unchecked.has(starts[index - 1] ?? -1);
        if (isFirstWord || unchecked.has(start)) {
            return true;
        }
        const at = countBefore(ends, place + 1);
        const marked = markedWords(words, countBefore(ends, start + 1), at);
        const bare = marked.replace("» ", "");
        // A variable may stand for several words, or for none, but hardly for the end of a bracket.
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
