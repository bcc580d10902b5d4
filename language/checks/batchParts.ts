import type { ParsedScript } from "../../grammars/common/parse.ts";
import { simpleStatements, unclosedIn, wordsIn, type Span, type Word } from "../reader/index.ts";
import { Excerpt } from "./excerpt.ts";
import { laxitiesIn } from "./laxities.ts";
import type { ParserText } from "./parserText.ts";
import { openBracket } from "./openParts.ts";
import { PartMemory } from "./partMemory.ts";
import { moved, sum, type Mistake, type StatementFacts, type StatementJudge } from "./statementErrors.ts";

/** A statement that fits wherever one does. */
const anyStatement = "BREAK";

/** The statements that the frame of a batch can do without. What a function returns says what kind it is, and a view is one query. */
function statementsToTakeOut(words: readonly Word[]): Span[] {
    const [first, ...others] = words.slice(0, 4).map(({ key }) => key);
    if (/^(?:CREATE|ALTER)$/.test(first ?? "") && others.includes("VIEW")) {
        return [];
    }
    const statements = simpleStatements(words);
    const returns = new Set(words.flatMap(({ key, start }) => (key === "RETURN" ? [start] : [])));
    const isReturn = ({ start }: Span): boolean => returns.has(start);
    return statements.filter((statement, index) => !isReturn(statement) && !(index > 0 && isReturn(statements[index - 1]!)));
}

/** A batch without the statements in it. Of several in a row two are left, since an IF takes one of them. */
function frameOf(text: string, words: readonly Word[], statements: readonly Span[]): Excerpt {
    const frame = new Excerpt(text);
    let next = 0;
    let inRow = 0;
    let last = 0;
    const separate = (to: number): void => {
        if (to > last) {
            frame.write(text.slice(last, to).includes("\n") ? "\n" : " ", { start: last, end: to });
        }
    };
    for (const word of words) {
        const statement = statements[next];
        if (statement && word.start >= statement.end) {
            next += 1;
        }
        const around = statements[next];
        if (!around || word.start < around.start) {
            if (word.key !== ";" || inRow === 0) {
                separate(word.start);
                frame.copy(word.start, word.end);
                inRow = 0;
            }
            last = word.end;
        } else if (word.start === around.start) {
            inRow += 1;
            if (inRow <= 2) {
                separate(word.start);
                frame.write(anyStatement, around);
            }
            last = around.end;
        }
    }
    return frame;
}

interface Part {
    isSound: boolean;
    /** Mistakes that the grammar lets pass. */
    mistakes: Mistake[];
}

interface Reading {
    parse: (text: string) => ParsedScript;
    judge: StatementJudge;
}

/** A batch with its words. One that is cut short has no mistakes at its end. */
interface Batch {
    text: string;
    words: readonly Word[];
    variables: readonly Span[];
    isCut: boolean;
}

const textBetween = (text: string, one: Span, other: Span): string => text.slice(one.end, Math.max(one.end, other.start)).trim();

/**
 * Judges a batch by its statements, each of which is parsed on its own, and by what is around them. So a mistake, or
 * something that the grammar doesn't know, has no effect on the rest, and a key press costs one statement.
 */
export class BatchJudge {
    private readonly first: Reading;
    private readonly behind: Reading;
    private readonly pass: (parsed: ParsedScript, text: string) => Mistake[];
    private readonly parts = new PartMemory<Part>();
    private readonly judged = new PartMemory<StatementFacts>();

    /** Statements at the start of a batch are read in another way than those behind them. */
    public constructor(first: Reading, behind: Reading, pass: (parsed: ParsedScript, text: string) => Mistake[]) {
        this.first = first;
        this.behind = behind;
        this.pass = pass;
    }

    public judge({ text, variables }: ParserText): StatementFacts {
        const mark = unclosedIn(text, "mssql");
        // Nothing behind it can be told.
        const own = mark ? text.slice(0, mark.start).trimEnd() : text;
        const batch = { text: own, words: wordsIn(own, "mssql"), variables, isCut: mark !== undefined };
        const statements = statementsToTakeOut(batch.words);
        const { facts, broken } = this.judgeStatements(batch, statements);
        const found = sum(facts, this.judgeFrame(batch, statements, broken));
        if (mark) {
            return sum(found, {
                errors: [{ message: `This ${text.slice(mark.start, mark.end)} is never closed.`, ...mark }],
                unchecked: 0,
            });
        }
        const isSound = found.errors.length === 0 && found.unchecked === 0;
        return isSound ? { errors: laxitiesIn(text, "mssql", batch.words), unchecked: 0 } : found;
    }

    /** What is wrong with the statements, and the stretches that hold a mistake. */
    private judgeStatements(batch: Batch, statements: readonly Span[]): { facts: StatementFacts; broken: Span[] } {
        const found: StatementFacts[] = [];
        const doubtful: Span[] = [];
        for (const [index, statement] of statements.entries()) {
            const { isSound, mistakes } = this.partOf(batch, statement);
            // Something valid may be unknown to the grammar.
            const alone = isSound ? { errors: mistakes, unchecked: 0 } : this.judgeStretch(batch, statement);
            if (isSound || alone.errors.length === 0) {
                found.push(alone);
                continue;
            }
            // Words alone may have parted what belongs together.
            const isBeside = (one: Span, other: Span): boolean =>
                !batch.words.some(({ key, start }) => one.end <= start && start < other.start && key !== ";");
            const [before, behind] = [statements[index - 1], statements[index + 1]];
            const stretch = {
                start: before && isBeside(before, statement) ? before.start : statement.start,
                end: behind && isBeside(statement, behind) ? behind.end : statement.end,
            };
            const last = doubtful.at(-1);
            if (last && last.end > stretch.start) {
                last.end = stretch.end;
            } else {
                doubtful.push(stretch);
            }
        }
        const broken: Span[] = [];
        for (const stretch of doubtful) {
            const facts = this.judgeStretch(batch, stretch);
            const last = broken.at(-1);
            // `CAE WHEN a THEN b ELSE c END` has no statement behind its ELSE.
            const goesOn =
                last && /^(?:ELSE|END|;|\s)+$/i.test(textBetween(batch.text, last, stretch)) && facts.errors[0]?.start === stretch.start;
            if (!goesOn) {
                found.push(facts);
            }
            if (facts.errors.length > 0) {
                broken.push(stretch);
            }
        }
        return { facts: sum(...found), broken };
    }

    /** What is wrong around the statements: with blocks, conditions and the head of a routine. */
    private judgeFrame({ text, words, isCut }: Batch, statements: readonly Span[], broken: readonly Span[]): StatementFacts {
        const frame = frameOf(text, words, statements);
        const { errors, unchecked } = this.judged.of(`${frame.text}${isCut ? "…" : ""}`, () => {
            const marks = this.first.parse(frame.text).errors.filter(({ end }) => !isCut || end < frame.text.length);
            return this.first.judge.judge({ text: frame.text, closing: "", variables: [] }, marks);
        });
        const inText = errors.map(({ message, ...error }) => {
            const { start, end } = frame.sourceOf(error);
            const [own] = /^\S*/.exec(text.slice(start, end))!;
            return { message: message.replace(`Unexpected '${anyStatement}'`, `Unexpected '${own}'`), start, end: start + own.length };
        });
        const bracket = isCut ? undefined : openBracket(words);
        if (bracket?.opens) {
            // It hides the rest.
            const told = inText.filter(({ message }) => message.startsWith("This ("));
            const { start, end } = bracket.word;
            const isTold = told.length > 0 || broken.some((stretch) => stretch.start <= start && end <= stretch.end);
            return { errors: isTold ? told : [{ message: "This ( is never closed.", start, end }], unchecked };
        }
        // Behind a broken statement an END may have lost its BEGIN. What stands beside one may be a part of it.
        const isLeftOver = ({ message, start }: Mistake): boolean =>
            /closes nothing|^Unexpected '(?:TRY|CATCH)'/.test(message) && broken.some(({ end }) => end <= start);
        const isBesideBroken = (error: Mistake): boolean =>
            broken.some(
                (stretch) => error.start <= stretch.end && (error.end >= stretch.start || textBetween(text, error, stretch) === ""),
            );
        return { errors: inText.filter((error) => !isBesideBroken(error) && !isLeftOver(error)), unchecked };
    }

    private readingAt({ words }: Batch, place: number): Reading {
        return place <= (words[0]?.start ?? 0) ? this.first : this.behind;
    }

    private partOf(batch: Batch, { start, end }: Span): Part {
        const text = batch.text.slice(start, end);
        const reading = this.readingAt(batch, start);
        const { isSound, mistakes } = this.parts.of(reading === this.first ? `${text}\0` : text, () => {
            const parsed = reading.parse(text);
            const hasNone = parsed.errors.length === 0;
            return { isSound: hasNone, mistakes: hasNone ? this.pass(parsed, text) : [] };
        });
        return { isSound, mistakes: mistakes.map((mistake) => moved(mistake, start)) };
    }

    private judgeStretch(batch: Batch, { start, end }: Span): StatementFacts {
        const text = batch.text.slice(start, end);
        const variables = batch.variables
            .filter((variable) => start <= variable.start && variable.end <= end)
            .map((variable) => ({ start: variable.start - start, end: variable.end - start }));
        const isOpen = batch.isCut && end >= batch.text.length;
        const reading = this.readingAt(batch, start);
        const judge = (): StatementFacts => {
            const marks = reading.parse(text).errors.filter((mark) => !isOpen || mark.end < text.length);
            return reading.judge.judge({ text, closing: "", variables }, marks);
        };
        const { errors, unchecked } = variables.length > 0 ? judge() : this.judged.of(`${text}\0${isOpen ? "…" : ""}`, judge);
        const next = batch.words.find((word) => word.start >= end);
        const inBatch = (error: Mistake): Mistake => {
            if (!next || error.start < text.length) {
                return moved(error, start);
            }
            const own = batch.text.slice(next.start, next.end);
            return {
                message: error.message.replace(/^Unexpected end of the script/, `Unexpected '${own}'`),
                start: next.start,
                end: next.end,
            };
        };
        return { errors: errors.map(inBatch), unchecked };
    }
}
