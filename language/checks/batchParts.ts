import type { ParsedScript } from "../../grammars/common/parse.ts";
import { simpleStatements, wordsIn, type Span, type Word } from "../reader/index.ts";
import { Excerpt } from "./excerpt.ts";
import { laxitiesIn } from "./laxities.ts";
import type { ParserText } from "./parserText.ts";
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

    private partOf(text: string, reading: Reading): Part {
        return this.parts.of(reading === this.first ? `${text}\0` : text, () => {
            const parsed = reading.parse(text);
            const isSound = parsed.errors.length === 0;
            return { isSound, mistakes: isSound ? this.pass(parsed, text) : [] };
        });
    }

    public judge({ text, variables }: ParserText): StatementFacts {
        const words = wordsIn(text, "mssql");
        const statements = statementsToTakeOut(words);
        const readingAt = (place: number): Reading => (place <= (words[0]?.start ?? 0) ? this.first : this.behind);
        const sliceOf = ({ start, end }: Span): string => text.slice(start, end);

        const found: StatementFacts[] = [];
        const doubtful: Span[] = [];
        for (const [index, statement] of statements.entries()) {
            const { isSound, mistakes } = this.partOf(sliceOf(statement), readingAt(statement.start));
            if (!isSound) {
                // Something valid may be unknown to the grammar.
                const alone = this.judgeRegion(text, words, statement, variables, readingAt(statement.start));
                if (alone.errors.length === 0) {
                    found.push(alone);
                    continue;
                }
            }
            if (isSound) {
                found.push({ errors: mistakes.map((mistake) => moved(mistake, statement.start)), unchecked: 0 });
                continue;
            }
            // Words alone may have parted what belongs together.
            const isBeside = (one: Span | undefined, other: Span | undefined): boolean =>
                one !== undefined
                && other !== undefined
                && !words.some(({ key, start }) => one.end <= start && start < other.start && key !== ";");
            const before = statements[index - 1];
            const behind = statements[index + 1];
            const region = {
                start: isBeside(before, statement) ? before!.start : statement.start,
                end: isBeside(statement, behind) ? behind!.end : statement.end,
            };
            const last = doubtful.at(-1);
            if (last && last.end > region.start) {
                last.end = region.end;
            } else {
                doubtful.push(region);
            }
        }
        for (const region of doubtful) {
            found.push(this.judgeRegion(text, words, region, variables, readingAt(region.start)));
        }
        const frame = frameOf(text, words, statements);
        const { errors, unchecked } = this.judged.of(frame.text, () =>
            this.first.judge.judge({ text: frame.text, closing: "", variables: [] }, this.first.parse(frame.text).errors),
        );
        const inText = (error: Mistake): Mistake => {
            const { start, end } = frame.sourceOf(error);
            const [own] = /^\S*/.exec(text.slice(start, end))!;
            return {
                message: error.message.replace(`Unexpected '${anyStatement}'`, `Unexpected '${own}'`),
                start,
                end: start + own.length,
            };
        };
        found.push({ errors: errors.map(inText), unchecked });
        const all = sum(...found);
        return all.errors.length > 0 || all.unchecked > 0 ? all : { errors: laxitiesIn(text, "mssql", words), unchecked: 0 };
    }

    private judgeRegion(
        text: string,
        words: readonly Word[],
        { start, end }: Span,
        variables: readonly Span[],
        reading: Reading,
    ): StatementFacts {
        const own = text.slice(start, end);
        const inside = variables
            .filter((variable) => start <= variable.start && variable.end <= end)
            .map((variable) => ({ start: variable.start - start, end: variable.end - start }));
        const judge = (): StatementFacts => reading.judge.judge({ text: own, closing: "", variables: inside }, reading.parse(own).errors);
        const { errors, unchecked } = inside.length > 0 ? judge() : this.judged.of(`${own}\0`, judge);
        const next = words.find((word) => word.start >= end);
        return {
            errors: errors.map((error) => {
                const isAtEnd = next && error.start >= own.length;
                const message = isAtEnd
                    ? error.message.replace(/^Unexpected end of the script/, `Unexpected '${text.slice(next.start, next.end)}'`)
                    : error.message;
                return isAtEnd ? { message, start: next.start, end: next.end } : { ...moved(error, start) };
            }),
            unchecked,
        };
    }
}
