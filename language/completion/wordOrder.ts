import type { EngineId } from "../engines.ts";
import { piecesOf, wordsIn, type Word } from "../reader/index.ts";
import type { Keywords } from "./keywords.ts";
import { types } from "./types.ts";

/** These represent any name and any type. */
export const aName = ":name";
export const aType = ":type";

const clauseWords = new Set(
    `ALTER BEGIN CASE CREATE DECLARE DELETE DROP EXEC EXECUTE FROM GRANT GROUP HAVING INSERT JOIN MERGE ON ORDER SELECT SET UPDATE VALUES WHEN
    WHERE WITH`.split(/\s+/),
);

/** Walks through words and knows the context at each position. */
class ContextReader {
    private readonly keywords: Keywords;
    private readonly types: ReadonlySet<string>;
    /** The clause at each level of parentheses. */
    private clauses = [""];
    private last = "";
    private beforeLast = "";

    public constructor(engine: EngineId, keywords: Keywords) {
        this.keywords = keywords;
        this.types = new Set(types[engine]);
    }

    /** Returns the contexts before the current position, the most specific first. */
    public get contexts(): string[] {
        const clause = this.clauses.at(-1)!;
        return [`${this.beforeLast} ${this.last}|${clause}`, `${this.last}|${clause}`, this.last, ""];
    }

    public meaningOf({ kind, key }: Word): string {
        if (kind !== "word") {
            return kind === "sign" ? key : `:${kind}`;
        }
        if (this.types.has(key)) {
            return aType;
        }
        const isKeyword = this.keywords.keywords.has(key) || this.keywords.functions.has(key);
        return isKeyword ? key : /^\d/.test(key) ? ":number" : aName;
    }

    public pass(word: Word): void {
        const meaning = this.meaningOf(word);
        if (meaning === "(") {
            this.clauses.push(`(${this.last}`);
        } else if (meaning === ")") {
            this.clauses.length = Math.max(1, this.clauses.length - 1);
        } else if (meaning === ";") {
            this.clauses = [""];
        } else if (clauseWords.has(meaning)) {
            this.clauses[this.clauses.length - 1] = meaning;
        }
        this.beforeLast = this.last;
        this.last = meaning;
    }
}

/** A context that was seen less often is ignored. */
const leastSeen = 3;
/** The weight of each further context relative to the previous one. */
const share = 0.2;

/** The usual word order, learned from scripts. */
export class WordOrder {
    private readonly newReader: () => ContextReader;
    private readonly followers = new Map<string, Map<string, number>>();
    private readonly seen = new Map<string, number>();

    public constructor(engine: EngineId, keywords: Keywords, scripts: readonly string[]) {
        this.newReader = () => new ContextReader(engine, keywords);
        for (const script of scripts) {
            for (const piece of piecesOf(script, engine)) {
                if (piece.kind === "statement") {
                    this.learn(wordsIn(script, engine, piece.start, piece.end));
                }
            }
        }
    }

    private learn(words: readonly Word[]): void {
        const reader = this.newReader();
        for (const word of words) {
            const meaning = reader.meaningOf(word);
            for (const context of reader.contexts) {
                const followers = this.followers.get(context) ?? new Map<string, number>();
                // Common types are also counted separately.
                for (const one of meaning === aType ? [aType, word.key] : [meaning]) {
                    followers.set(one, (followers.get(one) ?? 0) + 1);
                }
                this.followers.set(context, followers);
                this.seen.set(context, (this.seen.get(context) ?? 0) + 1);
            }
            reader.pass(word);
        }
    }

    /** Returns how likely words are after others, from 0 to about 100. With `anywhere`, it includes words that were never seen there. */
    public likelihoods(words: readonly Word[], anywhere: boolean): Map<string, number> {
        const reader = this.newReader();
        words.forEach((word) => reader.pass(word));
        const found = new Map<string, number>();
        let weight = 100;
        for (const context of reader.contexts.filter((one) => anywhere || one !== "")) {
            const seen = this.seen.get(context) ?? 0;
            if (seen >= leastSeen) {
                for (const [word, count] of this.followers.get(context)!) {
                    found.set(word, (found.get(word) ?? 0) + (weight * count) / seen);
                }
                weight *= share;
            }
        }
        return found;
    }
}
