import type { EngineId } from "../engines.ts";
import { wordsIn, type Span } from "../reader/index.ts";
import { Excerpt } from "./excerpt.ts";
import { longestRead, moved, type StatementFacts } from "./statementErrors.ts";

const isQuery = /^(?:; )?(?:SELECT|WITH|(?:ALTER|CREATE) (?:.* )?VIEW) /;
/** In characters, including a comment in front. */
const longestHead = 5000;
/** In words. */
const mostInHead = 10;
/** Scripts with several statements are checked statement by statement. */
const isScript = /^[ \t]*(?:begin|declare|delete|exec|if|insert|print|set|update)\b/im;
/** A list may follow each of these. */
const clause = /^(?:FROM|GROUP|HAVING|INTO|ORDER|SELECT|VALUES|WHERE|WITH)$/;
const setOperator = /^(?:EXCEPT|INTERSECT|MINUS|UNION)$/;

/** A few semicolons may be mistakes. */
const mostStatements = 4;

/** How many items are read before and after each one that has changed. */
const mostBeside = 10;

/** With more mistakes, a query is always read in full. */
const mostMistakes = 20;

/** A part that a query can do without, and its text after the word that its list belongs to. */
interface Item extends Span {
    key: string;
}

/** Where the last item of a list began. Undefined in the first one, which is always needed. */
interface List {
    head: string;
    begin?: number;
}

/**
 * Returns the items of a query's lists, each with the comma before it, and the queries of a UNION, except for the first and the last one. An
 * item comes before those inside it.
 */
function itemsIn(text: string, engine: EngineId): Item[] {
    const items: Item[] = [];
    /** By depth. */
    let lists: (List | undefined)[] = [];
    let queries: (List | undefined)[] = [];
    const pass = (list: List, end: number): void => {
        if (list.begin !== undefined) {
            items.push({ start: list.begin, end, key: list.head + text.slice(list.begin, end) });
        }
        list.begin = end;
    };
    for (const { key, depth, start } of wordsIn(text, engine)) {
        const list = lists[depth];
        if (key === "(") {
            lists[depth + 1] = undefined;
            queries[depth + 1] = undefined;
        } else if (key === ";") {
            // It may be a mistake in the middle of a list.
            lists = lists.map((one) => one && { head: one.head });
            queries = [];
        } else if (key === "," && list) {
            pass(list, start);
        } else if (clause.test(key)) {
            lists[depth] = { head: key };
        } else if (setOperator.test(key)) {
            pass((queries[depth] ??= { head: "" }), start);
        }
    }
    return items.toSorted((one, other) => one.start - other.start || other.end - one.end);
}

/** Reads long queries. Items that were correct before are left out, so a key press only costs as much as the new ones. */
export class LongQueries {
    private readonly engine: EngineId;
    private correct: ReadonlySet<string> = new Set();

    public constructor(engine: EngineId) {
        this.engine = engine;
    }

    public read(text: string, read: (text: string) => StatementFacts): StatementFacts {
        const head = wordsIn(text, this.engine, 0, longestHead).slice(0, mostInHead);
        const mayBeQuery = text.length < longestRead && isQuery.test(`${head.map(({ key }) => key).join(" ")} `);
        if (!mayBeQuery || isScript.test(text) || text.split(";", mostStatements + 1).length > mostStatements) {
            return read(text);
        }
        const items = itemsIn(text, this.engine);
        const known = items.map(({ key }) => this.correct.has(key));
        // Several mistakes are only told apart if they aren't too close to each other.
        const isApart = (_: Item, index: number): boolean =>
            known.slice(Math.max(0, index - mostBeside), index + mostBeside + 1).every(Boolean);
        const facts = readWithout(text, items.filter(isApart), read);
        const { errors, unchecked } = facts;
        if (unchecked > 0 || errors.length > mostMistakes || (errors.length > 0 && known.includes(true))) {
            return facts;
        }
        const faulty = items.filter(({ start, end: last }) => errors.some((error) => error.start <= last && start <= error.end));
        // After a mistake, the parser may have skipped some of the text.
        const isRestCorrect = errors.length === 0 || readWithout(text, faulty, read).errors.length === 0;
        this.correct = new Set(isRestCorrect ? items.filter((item) => !faulty.includes(item)).map(({ key }) => key) : []);
        return facts;
    }
}

/** Reads a text without some of its parts. */
export function readWithout(text: string, omitted: readonly Span[], read: (text: string) => StatementFacts): StatementFacts {
    const excerpt = new Excerpt(text);
    let copied = 0;
    for (const { start, end } of omitted) {
        if (start >= copied) {
            excerpt.copy(copied, start);
            copied = end;
        }
    }
    const { length } = excerpt.copy(copied, text.length).text;
    const { errors, unchecked } = read(excerpt.text);
    // An error may be at the semicolon behind the text.
    return {
        errors: errors.map((error) =>
            error.start >= length ? moved(error, text.length - length) : { ...error, ...excerpt.sourceOf(error) },
        ),
        unchecked,
    };
}
