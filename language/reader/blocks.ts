import type { EngineId } from "../engines.ts";
import { pastBlanksAndComments } from "./blanks.ts";
import { lexisOf } from "./lexes.ts";
import { commentEnd, isWordPart, quietEnd, withGaps } from "./quietStretches.ts";

/** An engine whose routines contain semicolons. In SQL Server, a routine ends with its batch. */
export type EngineWithBlocks = Exclude<EngineId, "mssql">;

const isAt = (pattern: RegExp, text: string, at: number): boolean => {
    pattern.lastIndex = at;
    return pattern.test(text);
};

/** Returns the end of the next words if they match, after any comments. */
function nextEnd(pattern: RegExp, text: string, at: number, engine: EngineWithBlocks): number | undefined {
    return isAt(pattern, text, pastBlanksAndComments(text, at, lexisOf[engine])) ? pattern.lastIndex : undefined;
}

/** No word that opens or closes a block is longer. */
const longestWord = 9;

/** Reads through a statement that contains others, and knows whether a semicolon belongs to one of them. */
export interface Blocks {
    readonly isOpen: boolean;
    /** Reads the word, sign, string or comment at a position. Returns its end. */
    pass(text: string, at: number): number;
}

abstract class WordBlocks implements Blocks {
    readonly #engine: EngineWithBlocks;
    #brackets = 0;
    /** The previous word or sign, in lower case. It is "'" for a long word and for anything in quotes. */
    protected before = "";

    public constructor(engine: EngineWithBlocks) {
        this.#engine = engine;
    }

    public get isOpen(): boolean {
        return this.#brackets > 0;
    }

    public pass(text: string, at: number): number {
        const code = text.charCodeAt(at);
        if (code <= 32) {
            return at + 1;
        }
        let end = at + 1;
        if (isWordPart(code) && code !== 36) {
            while (isWordPart(text.charCodeAt(end))) {
                end++;
            }
            const word = end - at <= longestWord ? text.slice(at, end).toLowerCase() : "'";
            // After a dot, a word is a name: `new.end`.
            end = this.#brackets > 0 || /^[.$]$/.test(this.before) ? end : this.take(word, text, end);
            this.before = word;
            return end;
        }
        const lexis = lexisOf[this.#engine];
        const quiet = quietEnd(text, at, lexis);
        if (quiet > at) {
            this.before = commentEnd(text, at, lexis) > at ? this.before : "'";
            return quiet;
        }
        const sign = text.charAt(at);
        if (sign === "(" || sign === ")") {
            this.#brackets = Math.max(0, this.#brackets + (sign === "(" ? 1 : -1));
        }
        this.before = sign;
        return end;
    }

    /** Handles a word outside of all parentheses. Returns the end of everything that belongs to it. */
    protected abstract take(word: string, text: string, end: number): number;
}

/** Words that open a block of statements. Only MySQL's routines have more than BEGIN. */
const openings = { mysql: /^(?:begin|case|for|if|loop|repeat|while)$/, pgsql: /^begin$/, sqlite: /^begin$/ };

/** A name or a value follows these, even if it is called BEGIN or IF. */
const beforeName =
    /^(?:and|as|by|default|distinct|event|from|function|having|in|into|is|join|like|not|on|or|procedure|return|select|set|trigger|update|using|when|where|xor|[-!%&(*+,/<=>^|~])$/;
const atomic = /\s+atomic\b/iy;
/** Matches `create procedure if not exists p`, but not `if not exists (`. */
const existence = /\s+(?:not\s+)?exists\s*[^\s(]/iy;
/** Matches MariaDB's `for i in 1..3 do`, but not `for each row`. */
const loopValues = /\s+\S+\s+in\b/iy;
/** Matches the words after the END of a block, but not those in `where a = case b when 1 then 2 end for update`. */
const endedPart = /(?:case|for(?!\s+(?:update|share)\b)|if|loop|repeat|while)\b/iy;

/** The blocks of a routine, a trigger, an event or a rule. */
class RoutineBlocks extends WordBlocks {
    readonly #engine: keyof typeof openings;
    #blocks = 0;
    /** The number of open CASE expressions, which contain no statements. */
    #cases = 0;

    public constructor(engine: keyof typeof openings) {
        super(engine);
        this.#engine = engine;
    }

    public override get isOpen(): boolean {
        return this.#blocks > 0 || super.isOpen;
    }

    protected override take(word: string, text: string, end: number): number {
        if (word === "end") {
            return this.#close(text, end);
        }
        if (!openings[this.#engine].test(word) || (word === "for" && !isAt(loopValues, text, end))) {
            return end;
        }
        // `SELECT SQL_CALC_FOUND_ROWS IF(a, 1, 2)`, but `COMMENT 'x' BEGIN`.
        const isValue = this.#cases > 0 || beforeName.test(this.before) || (this.before === "'" && word !== "begin");
        if (isValue) {
            this.#cases += word === "case" ? 1 : 0;
        } else if (word === "begin" ? this.#engine !== "pgsql" || isAt(atomic, text, end) : word !== "if" || !isAt(existence, text, end)) {
            this.#blocks++;
        }
        return end;
    }

    /** A block's last statement ends with a semicolon, too. Any other END ends an expression, or is a name. */
    #close(text: string, end: number): number {
        const partEnd = this.#engine === "mysql" ? nextEnd(endedPart, text, end, "mysql") : undefined;
        if (partEnd !== undefined || /^(?:;|begin|atomic)$/.test(this.before)) {
            this.#blocks = Math.max(0, this.#blocks - 1);
        } else {
            this.#cases = Math.max(0, this.#cases - 1);
        }
        return partEnd ?? end;
    }
}

/** The open parts in PL/SQL: declarations up to their BEGIN, a block, a CASE, or a package with its members. */
type PlSqlPart = "declarations" | "block" | "case" | "members";

const endedStatement = /(?:if|loop)\b/iy;
const endedCase = /case\b/iy;
/** The body of a routine that is written in another language. */
const callSpecification = /(?:external|mle|language\s+(?:c|java|javascript))\b/iy;

/** Such a body may be right here, up to two braces, with semicolons of its own. */
const inlineBody = /mle\s+language\s+javascript(?:\s+pure)?\s*\{\{/iy;

/** A block of PL/SQL, a routine, a package, a trigger, or a query that declares functions. */
class PlSqlBlocks extends WordBlocks {
    readonly #open: PlSqlPart[] = [];
    /** Set after the start of a routine or package, until its IS. A routine without an IS is only declared. */
    #head: "declarations" | "members" | undefined;
    readonly #isQuery: boolean;
    #isBehindFunction = false;

    public constructor(isQuery: boolean) {
        super("oracle");
        this.#isQuery = isQuery;
    }

    public override get isOpen(): boolean {
        return this.#open.length > 0 || this.#isBehindFunction || super.isOpen;
    }

    protected override take(word: string, text: string, end: number): number {
        const last = this.#open.at(-1);
        if (this.before === ";") {
            this.#head = undefined;
            this.#isBehindFunction = false;
        }
        switch (word) {
            case "function":
            case "procedure":
                this.#head = "declarations";
                break;
            case "package":
            case "body":
                this.#head ??= last ? undefined : "members";
                break;
            case "compound":
                this.#open.push(...(last ? [] : (["members"] as const)));
                break;
            case "is":
            case "as":
                // `return self as result` in an object type, and `before each row is` in a trigger.
                if (nextEnd(callSpecification, text, end, "oracle") !== undefined) {
                    this.#head = undefined;
                    const body = nextEnd(inlineBody, text, end, "oracle");
                    return body === undefined ? end : Math.max(end, text.indexOf("}}", body));
                } else if (this.#head ? this.before !== "self" : last === "members" && /^(?:row|statement)$/.test(this.before)) {
                    this.#open.push(this.#head ?? "declarations");
                    this.#head = undefined;
                }
                break;
            case "declare":
                // A trigger may be for a column called BODY.
                this.#head = undefined;
                this.#open.push("declarations");
                break;
            case "begin":
                this.#head = undefined;
                // A package's own block ends together with the package.
                if (last === "declarations" || last === "members") {
                    this.#open.pop();
                }
                this.#open.push("block");
                break;
            case "case":
                this.#open.push("case");
                break;
            case "end":
                return this.#close(text, end);
        }
        return end;
    }

    #close(text: string, end: number): number {
        const statementEnd = nextEnd(endedStatement, text, end, "oracle");
        if (statementEnd !== undefined) {
            return statementEnd;
        }
        const last = this.#open.pop();
        this.#isBehindFunction = this.#isQuery && this.#open.length === 0 && last === "block";
        return (last === "case" ? nextEnd(endedCase, text, end, "oracle") : undefined) ?? end;
    }
}

/** Source code in another language only ends at a slash, since its rules for strings are unknown. */
const foreignSource: Blocks = { isOpen: true, pass: (_, at) => at + 1 };

const isForeign = withGaps(
    String.raw`create(?: (?:or replace|and (?:resolve|compile)|(?:no)?force|(?:non)?editionable|if not exists))* (?:java|mle)\b`,
);
const isQuery = /with\b/iy;

/** Returns the blocks for a statement that starts at a position and contains others. */
export function blocksAt(text: string, start: number, engine: EngineWithBlocks): Blocks {
    if (engine !== "oracle") {
        return new RoutineBlocks(engine);
    }
    return isAt(isForeign, text, start) ? foreignSource : new PlSqlBlocks(isAt(isQuery, text, start));
}
