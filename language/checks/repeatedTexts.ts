import type { EngineId } from "../engines.ts";
import { Excerpt } from "./excerpt.ts";
import { LongQueries } from "./longQueries.ts";
import type { ParserText } from "./parserText.ts";
import { PartMemory } from "./partMemory.ts";
import type { StatementFacts } from "./statementErrors.ts";

/** How an engine writes strings, everything else that may contain their quotes, and how all of these start. */
interface Quotes {
    text: string;
    others: string;
    openings: string;
}

// Written so that long strings don't need memory for each character: with `(?:[^"]|"")*`, 10 MB are too many.
const name = String.raw`"[^"]*(?:""[^"]*)*"`;
const comment = String.raw`--[^\n]*|/\*[^]*?\*/`;
const plainText = String.raw`'[^']*(?:''[^']*)*'`;
const openings = String.raw`['"]|/\*`;
const quotes: Record<EngineId, Quotes> = {
    mssql: { text: plainText, others: String.raw`${name}|\[[^\]]*\]|${comment}`, openings: String.raw`${openings}|\[` },
    oracle: {
        text: plainText,
        others: String.raw`\bn?q'(?:\[[^]*?\]|\([^]*?\)|\{[^]*?\}|<[^]*?>|(?<mark>[^\s[({<])[^]*?\k<mark>)'|${name}|${comment}`,
        openings: String.raw`\bn?q'|${openings}`,
    },
    pgsql: {
        text: plainText,
        others: String.raw`\be'[^'\\]*(?:(?:\\[^]|'')[^'\\]*)*'|${name}|${comment}`,
        openings: String.raw`\be'|${openings}`,
    },
    mysql: {
        text: String.raw`'[^'\\]*(?:(?:\\[^]|'')[^'\\]*)*'`,
        others: String.raw`"[^"\\]*(?:(?:\\[^]|"")[^"\\]*)*"|\x60[^\x60]*\x60|--\s[^\n]*|#[^\n]*|/\*[^]*?\*/`,
        openings: String.raw`${openings}|\x60`,
    },
    sqlite: { text: plainText, others: `${name}|${comment}`, openings },
};
/** Strings that can't be told from code without reading what comes before. A script that contains them is read as it is. */
const otherQuotes: Partial<Record<EngineId, RegExp>> = { pgsql: /\$\w*\$/ };
/** All other quoted texts are names or comments. */
const isString = /^(?:e|n?q)?'/i;

/** In characters. Shorter texts are parsed in full. */
const shortest = 20_000;
/** The number of items that are kept of a list. */
const mostKept = 20;

/** Finds long lists of plain values, and statements that differ only in such values. */
class Repetitions {
    private readonly engine: EngineId;
    /** An item of a list that is followed by others. */
    private readonly listed: RegExp;
    /** A comma outside of quotes and comments. */
    private readonly comma: RegExp;
    private readonly quoted: RegExp;

    public constructor(engine: EngineId) {
        const { text, others, openings } = quotes[engine];
        // An unclosed quote takes the rest of the text. Searching from each further opening would take quadratic time.
        const quoted = `${text}|${others}|(?<open>${openings})[^]*`;
        const constant = String.raw`(?:N?${text}|[-+]?[\d.]+|NULL|DEFAULT|TRUE|FALSE|0x[\da-f]*)`;
        const row = String.raw`\(\s*${constant}(?:\s*,\s*${constant})*\s*\)`;
        this.engine = engine;
        this.listed = new RegExp(String.raw`\s*,\s*(?:${constant}|${row})(?=\s*,)`, "iy");
        this.comma = new RegExp(`${quoted}|,`, "gi");
        this.quoted = new RegExp(quoted, "gi");
    }

    /**
     * Returns a text with its long lists reduced to some of their values, or undefined if it has none. The removed values couldn't contain
     * mistakes.
     */
    public withoutLongLists(text: string): Excerpt | undefined {
        if (otherQuotes[this.engine]?.test(text)) {
            return undefined;
        }
        const { listed, comma } = this;
        const excerpt = new Excerpt(text);
        let copied = 0;
        comma.lastIndex = 0;
        for (let found = comma.exec(text); found; found = comma.exec(text)) {
            if (found[0] !== ",") {
                continue;
            }
            let start = found.index;
            let end = found.index;
            for (let items = 0; ; items++) {
                listed.lastIndex = end;
                if (!listed.test(text)) {
                    break;
                }
                end = listed.lastIndex;
                start = items < mostKept ? end : start;
            }
            if (end > start) {
                excerpt.copy(copied, start);
                copied = end;
            }
            comma.lastIndex = Math.max(end, found.index + 1);
        }
        return copied > 0 ? excerpt.copy(copied, text.length) : undefined;
    }

    /** Returns the form that a statement shares with all others that differ only in their values. */
    public shapeOf(text: string): string {
        if (otherQuotes[this.engine]?.test(text)) {
            return text;
        }
        return text
            .replace(this.quoted, (own: string, ...found: unknown[]) =>
                isString.test(own) && !(found.at(-1) as { open?: string }).open ? "''" : own,
            )
            .replace(/\d+/g, "0");
    }
}

const known = new Map<EngineId, Repetitions>();

/** Finds repetitions in an engine's scripts. */
export function repetitionsOf(engine: EngineId): Repetitions {
    const repetitions = known.get(engine) ?? new Repetitions(engine);
    known.set(engine, repetitions);
    return repetitions;
}

/** The text of a routine is a string, but still code. */
const mayHoldCode = /\blanguage\b|^do\b/i;

/** Reads only parts of long lists, and only the first of several statements that differ in their values alone. A dump has thousands. */
export function readOnce(engine: EngineId, read: (statement: ParserText) => StatementFacts): (statement: ParserText) => StatementFacts {
    const sound = new PartMemory<boolean>();
    const repetitions = repetitionsOf(engine);
    const queries = new LongQueries(engine);
    const readLong = (statement: ParserText): StatementFacts => {
        const excerpt = repetitions.withoutLongLists(statement.text);
        const { errors, unchecked } = read(excerpt ? { ...statement, text: excerpt.text } : statement);
        return { errors: excerpt ? errors.map((error) => ({ ...error, ...excerpt.sourceOf(error) })) : errors, unchecked };
    };
    return (statement) => {
        const { text, closing, variables } = statement;
        if (mayHoldCode.test(text)) {
            return read(statement);
        }
        if (text.length > shortest) {
            return variables.length > 0 ? read(statement) : queries.read(text, (own) => readLong({ ...statement, text: own }));
        }
        let facts: StatementFacts | undefined;
        const isSound = sound.of(repetitions.shapeOf(text) + closing, () => {
            facts = read(statement);
            return facts.errors.length === 0 && facts.unchecked === 0;
        });
        return facts ?? (isSound ? { errors: [], unchecked: 0 } : read(statement));
    };
}
