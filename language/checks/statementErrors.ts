import type { ParsedScript, ScriptError } from "../../grammars/common/parse.ts";
import { codeOf } from "../../grammars/plpgsql/routineBodies.ts";
import type { DialectId } from "../../grammars/dialects.ts";
import type { EngineId } from "../engines.ts";
import { unclosedIn, wordsIn } from "../reader/index.ts";
import { CauseFinder } from "./causes.ts";
import type { ParserText } from "./parserText.ts";
import { laxitiesIn } from "./laxities.ts";
import { isInText, rareStatementsIn, siftMarks, type JudgedText } from "./quietMarks.ts";
import { routineText } from "./routineText.ts";

/** In characters. Longer texts are always read in parts. */
export const longestWhole = 20_000;

/** In characters. Reading more at once takes too much time and memory. */
export const longestRead = 400_000;
/** In characters. How much of a longer statement is read. */
const longestBeginning = 50_000;

/** The most errors that the window marks. After that many, a text isn't read any further. */
export const mostErrors = 500;

/** An error and its position, in UTF-16 units. */
export type Mistake = Pick<ScriptError, "message" | "start" | "end">;

export interface StatementFacts {
    errors: Mistake[];
    /** The number of statements that were not fully checked. */
    unchecked: number;
}

/**
 * Parses a single statement. Most grammars need a semicolon at its end, but people leave it out, or use a slash or another mark of their
 * console. If that causes an error at the end, it isn't about anything in the script, so the statement is parsed again as it is.
 */
export function parseStatement<Parsed extends ParsedScript>(parse: (text: string) => Parsed, { text, closing }: ParserText): Parsed {
    const lastLine = text.slice(text.lastIndexOf("\n") + 1);
    const isWhole = closing !== "" || (text.endsWith(";") && !/--|#/.test(lastLine));
    const parsed = parse(isWhole ? text + closing : `${text}\n;`);
    return isWhole || parsed.errors.every(({ start }) => start < text.length) ? parsed : parse(text);
}

export const sum = (facts: readonly StatementFacts[]): StatementFacts => ({
    errors: facts.flatMap(({ errors }) => errors),
    unchecked: facts.reduce((all, { unchecked }) => all + unchecked, 0),
});

export const moved = (error: Mistake, by: number): Mistake => ({ ...error, start: error.start + by, end: error.end + by });

/** Evaluates the parser's errors in the statements of one kind of SQL. */
export class StatementJudge {
    private readonly dialect: DialectId;
    private readonly engine: EngineId;
    private readonly parse: (text: string) => ParsedScript;
    private readonly causes: CauseFinder;

    public constructor(dialect: DialectId, engine: EngineId, keywords: ReadonlySet<string>, parse: (text: string) => ParsedScript) {
        this.dialect = dialect;
        this.engine = engine;
        this.parse = parse;
        this.causes = new CauseFinder(
            engine,
            keywords,
            parse,
            (text, errors) => siftMarks(dialect, engine, { text, variables: [] }, errors).errors,
        );
    }

    /** Returns the mistakes in a statement, based on the parser's errors. */
    public judge(statement: ParserText, errors: readonly Mistake[]): StatementFacts {
        const { text } = statement;
        if (errors.length === 0) {
            return { ...this.sift(statement, errors), errors: laxitiesIn(text, this.engine) };
        }
        const mark = unclosedIn(text, this.engine);
        if (!mark) {
            return this.sift(statement, errors);
        }
        const unclosed = { message: `This ${text.slice(mark.start, mark.end)} is never closed.`, ...mark };
        return sum([this.judgeUpTo(statement, mark.start), { errors: [unclosed], unchecked: 0 }]);
    }

    /** Returns the mistakes at the beginning of a statement that is too long to parse. */
    public judgeBeginning(statement: ParserText): StatementFacts {
        const { start } = wordsIn(statement.text, this.engine, 0, longestBeginning).at(-1)!;
        return sum([this.judgeUpTo(statement, start), { errors: [], unchecked: 1 }]);
    }

    /** The text after the given position can't be checked. */
    private judgeUpTo(statement: ParserText, end: number): StatementFacts {
        if (end > longestRead) {
            return this.judgeBeginning(statement);
        }
        const before = statement.text.slice(0, end).trimEnd();
        // Text directly before the end may belong to what follows, as in 'it's'.
        const found = this.parse(before).errors.filter((error) => error.end < before.length);
        return this.sift({ ...statement, text: before }, found);
    }

    private sift(judged: JudgedText, errors: readonly Mistake[]): StatementFacts {
        const body = this.engine === "pgsql" ? routineText(judged.text) : undefined;
        if (!body) {
            return this.siftText(judged, errors);
        }
        // Errors in a routine's text are evaluated with the words in that text. Only SQL is checked there.
        const { start, end, isSql } = body;
        const isInside = (error: Mistake): boolean => start < error.start && error.start < end;
        const text = codeOf(judged.text, body);
        const ownErrors = errors.filter(isInside).map((error) => moved(error, -start));
        const inside = this.siftText({ text, variables: [] }, ownErrors);
        const outside = errors.filter((error) => !isInside(error));
        return sum([
            this.siftText(judged, outside),
            { ...inside, errors: inside.errors.map((error) => moved(error, start)) },
            { errors: [], unchecked: isSql ? 0 : 1 },
        ]);
    }

    private siftText(judged: JudgedText, errors: readonly Mistake[]): StatementFacts {
        const { dialect, engine } = this;
        const sifted = siftMarks(dialect, engine, judged, errors);
        const explained = this.causes.explain(judged.text, sifted.errors, judged.share);
        // Errors in the words that replace a console's variables don't count.
        const isVariable = ({ start, end }: Mistake): boolean =>
            judged.variables.some((variable) => variable.start < end && start < variable.end && !isInText(judged.text, engine, variable));
        const isRare = explained.some(({ isUnexplained }) => isUnexplained) ? rareStatementsIn(dialect, engine, judged.text) : () => false;
        const certain = explained.filter((error) => !isVariable(error) && !(error.isUnexplained && isRare(error.start)));
        return {
            errors: certain.map(({ message, start, end }) => ({ message, start, end })),
            unchecked: sifted.unchecked + (certain.length < explained.length ? 1 : 0),
        };
    }
}
