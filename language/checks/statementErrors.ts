import type { ParsedScript, ScriptError } from "../../grammars/common/parse.ts";
import type { DialectId } from "../../grammars/dialects.ts";
import type { EngineId } from "../engines.ts";
import { unclosedIn } from "../reader/index.ts";
import type { ParserText } from "./parserText.ts";
import { siftMarks, type JudgedText } from "./quietMarks.ts";
import { routineText } from "./routineText.ts";

/** An error and where it stands, in UTF-16 units. */
export type Mistake = Pick<ScriptError, "message" | "start" | "end">;

export interface StatementFacts {
    errors: Mistake[];
    /** How many statements were not checked whole. */
    unchecked: number;
}

/**
 * Parses a statement that stands alone. Most grammars want a semicolon behind it, which people leave out, or write as a
 * slash or another mark of their console. An error there would be about something that isn't in the script, so the
 * statement is then read as it stands.
 */
export function parseStatement<Parsed extends ParsedScript>(parse: (text: string) => Parsed, { text, closing }: ParserText): Parsed {
    const isWhole = closing !== "" || text.endsWith(";");
    const parsed = parse(isWhole ? text + closing : `${text}\n;`);
    return isWhole || parsed.errors.every(({ start }) => start < text.length) ? parsed : parse(text);
}

const sum = (...facts: StatementFacts[]): StatementFacts => ({
    errors: facts.flatMap(({ errors }) => errors),
    unchecked: facts.reduce((all, { unchecked }) => all + unchecked, 0),
});

/** Errors in a routine's text are judged by the words there, and a text in another language than SQL isn't checked. */
function judgeRoutine(judged: JudgedText, errors: readonly Mistake[]): StatementFacts {
    const body = routineText(judged.text);
    if (!body) {
        return siftMarks("plpgsql", "pgsql", judged, errors);
    }
    const { start, end, isSql } = body;
    const isInside = (error: Mistake): boolean => start < error.start && error.start < end;
    const [, opening = "'"] = /^(\$\w*\$)/.exec(judged.text.slice(start, end)) ?? [];
    const text = judged.text.slice(start + opening.length, end - opening.length);
    const by = start + opening.length;
    const moved = (error: Mistake, by: number): Mistake => ({ ...error, start: error.start + by, end: error.end + by });
    const inside = siftMarks(
        "plpgsql",
        "pgsql",
        { text, variables: [] },
        errors.filter(isInside).map((error) => moved(error, -by)),
    );
    return sum(
        siftMarks(
            "plpgsql",
            "pgsql",
            judged,
            errors.filter((error) => !isInside(error)),
        ),
        { ...inside, errors: inside.errors.map((error) => moved(error, by)) },
        { errors: [], unchecked: isSql ? 0 : 1 },
    );
}

/** What is wrong with a statement, as far as a parser's errors tell. */
export function judge(
    dialect: DialectId,
    engine: EngineId,
    statement: ParserText,
    errors: readonly Mistake[],
    parse: (text: string) => ParsedScript,
): StatementFacts {
    const { text } = statement;
    const sift = (judged: JudgedText, found: readonly Mistake[]): StatementFacts =>
        engine === "pgsql" ? judgeRoutine(judged, found) : siftMarks(dialect, engine, judged, found);
    const mark = errors.length > 0 ? unclosedIn(text, engine) : undefined;
    if (!mark) {
        return sift(statement, errors);
    }
    // Nothing behind it can be told.
    const before = text.slice(0, mark.start).trimEnd();
    const found = parse(before).errors.filter(({ start }) => start < before.length);
    const unclosed = { message: `This ${text.slice(mark.start, mark.end)} is never closed.`, ...mark };
    return sum(sift({ ...statement, text: before }, found), { errors: [unclosed], unchecked: 0 });
}
