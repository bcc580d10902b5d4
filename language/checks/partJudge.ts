import type { ParsedScript } from "../../grammars/common/parse.ts";
import { unclosedIn, wordsIn, type Span } from "../reader/index.ts";
import { laxitiesIn } from "./laxities.ts";
import { LongRoutines } from "./longRoutines.ts";
import { openBlock } from "./openParts.ts";
import type { ParserText } from "./parserText.ts";
import { TextParter, type Part, type PartedText, type PartLanguage } from "./partedText.ts";
import { PartMemory } from "./partMemory.ts";
import { repetitionsOf } from "./repeatedTexts.ts";
import {
    longestRead,
    longestWhole,
    mostErrors,
    moved,
    parseStatement,
    sum,
    type Mistake,
    type StatementFacts,
    type StatementJudge,
} from "./statementErrors.ts";

interface PartFacts {
    isSound: boolean;
    /** Mistakes that the grammar accepts. */
    mistakes: Mistake[];
    /** 1 if the part is valid, but not supported by the grammar. */
    unchecked: number;
}

const faulty: PartFacts = { isSound: false, mistakes: [], unchecked: 0 };

/** If the text was cut short, errors at its end don't count. */
interface Batch extends PartedText {
    variables: readonly Span[];
    closing: string;
    isCut: boolean;
    share?: number;
}

const textBetween = (text: string, one: Span, other: Span): string => text.slice(one.end, Math.max(one.end, other.start)).trim();

/** In errors: how many are shown around the statements if a block has no END, or an END no block. */
const mostOutOfStep = 2;

/** In characters, including a comment in between. */
const farthestWord = 2000;

/** In characters: how much of a long text shows whether it is SQL at all. */
const longestBeginning = 100_000;

/**
 * Checks a text by parsing each of its statements separately, and then the code around them. So a mistake, or anything that the grammar
 * doesn't support, has no effect on the rest, and each key press only parses one statement.
 */
export class PartJudge {
    private readonly language: PartLanguage;
    private readonly parse: (text: string) => ParsedScript;
    private readonly whole: StatementJudge;
    private readonly pass: (parsed: ParsedScript, text: string) => Mistake[];
    private readonly parter: TextParter;
    private readonly beginnings: TextParter;
    private readonly excerpts: TextParter;
    private readonly long: LongRoutines;
    /** The results of the first statement for all that differ only in their values. */
    private readonly shapes = new PartMemory<PartFacts>();
    private readonly parts = new PartMemory<PartFacts>();
    private readonly judged = new PartMemory<StatementFacts>();
    /** The parser's errors in the last faulty part, which is examined directly afterwards. */
    private lastFaulty: { text: string; errors: readonly Mistake[] } | undefined;

    /** `pass` finds mistakes that the grammar accepts. */
    public constructor(
        language: PartLanguage,
        parse: (text: string) => ParsedScript,
        judge: StatementJudge,
        pass: (parsed: ParsedScript, text: string) => Mistake[] = () => [],
    ) {
        this.language = language;
        this.parter = new TextParter(language);
        this.beginnings = new TextParter(language);
        this.excerpts = new TextParter(language);
        this.long = new LongRoutines(language.engine);
        this.parse = parse;
        this.whole = judge;
        this.pass = pass;
    }

    public judge(readable: ParserText): StatementFacts {
        this.parter.follow(readable.text);
        const readWhole = (): StatementFacts => this.judgeStrange(readable) ?? this.judgeText(readable, this.parter);
        return readable.variables.length > 0
            ? readWhole()
            : this.long.read(readable.text, readWhole, (text) =>
                  this.judgeText(
                      { ...readable, text, share: this.language.engine === "mssql" ? 1 : readable.text.length / text.length },
                      this.excerpts,
                  ),
              );
    }

    /** A log or a program in the wrong tab already has more mistakes at its beginning than are shown, so the rest isn't even read. */
    private judgeStrange({ text, variables }: ParserText): StatementFacts | undefined {
        if (text.length <= longestRead || this.parter.knows(text)) {
            return undefined;
        }
        const beginning = text.slice(0, longestBeginning);
        const mark = unclosedIn(beginning, this.language.engine);
        const own = mark ? beginning.slice(0, mark.start).trimEnd() : beginning;
        const facts = this.judgeParts({ ...this.beginnings.part(own), variables, closing: "", isCut: true });
        return facts.errors.length >= mostErrors ? sum([facts, { errors: [], unchecked: 1 }]) : undefined;
    }

    private judgeText({ text, closing, variables, share }: ParserText, parter: TextParter): StatementFacts {
        const mark = unclosedIn(text, this.language.engine);
        // The text after the mark can't be checked.
        const own = mark ? text.slice(0, mark.start).trimEnd() : text;
        const parted = parter.part(own);
        const batch = { ...parted, variables, closing, isCut: mark !== undefined, share };
        const found = this.judgeParts(batch);
        if (mark) {
            const unclosed = { message: `This ${text.slice(mark.start, mark.end)} is never closed.`, ...mark };
            return sum([found, { errors: [unclosed], unchecked: 0 }]);
        }
        // The words may have split a long text in the wrong places. Parsing all of it is too slow for every key press, so this only happens
        // for a new text. An excerpt comes from a text that isn't new.
        const mayBeMisread =
            parter === this.parter
            && found.errors.length > 0
            && (parted.isNew || parted.isMisread)
            && parted.parts.length > 1
            && text.length > longestWhole
            && text.length < longestRead;
        if (mayBeMisread) {
            parted.isNew = false;
            const accepted = laxitiesIn(text, this.language.engine);
            const isInDoubt = found.errors.some(({ start }) => accepted.every((mistake) => mistake.start !== start));
            if (isInDoubt && parseStatement(this.parse, { text, closing, variables }).errors.length === 0) {
                parted.isMisread = true;
                this.acceptParts(batch, accepted);
                return this.judgeParts(batch);
            }
        }
        return found;
    }

    private judgeParts(batch: Batch): StatementFacts {
        const { facts, broken, readTo } = this.judgeStatements(batch);
        const { errors, unchecked } = this.judgeFrame(batch, broken);
        const told = new Set(facts.errors.map(({ start }) => start));
        return sum([facts, { errors: errors.filter(({ start }) => start < readTo && !told.has(start)), unchecked }]);
    }

    /** Remembers that the parts of a text are correct, except for these mistakes. */
    private acceptParts(batch: Batch, mistakes: readonly Mistake[]): void {
        for (const part of batch.parts) {
            if (!this.partOf(batch, part).isSound) {
                const [before] = this.around(batch, part);
                const own = mistakes.filter(({ start }) => part.start <= start && start < part.end);
                this.parts.put(this.textOf(batch, part), {
                    isSound: true,
                    mistakes: own.map((mistake) => moved(mistake, before.length - part.start)),
                    unchecked: 0,
                });
            }
        }
        this.judged.put(batch.frame.text, { errors: laxitiesIn(batch.frame.text, this.language.engine), unchecked: 0 });
    }

    /** Returns a part with the text that must surround it. */
    private textOf(batch: Batch, part: Part): string {
        const [before, behind] = this.around(batch, part);
        return before + batch.text.slice(part.start, part.end) + behind;
    }

    private shapeOf(batch: Batch, part: Part): string {
        return repetitionsOf(this.language.engine).shapeOf(this.textOf(batch, part));
    }

    /** Returns the errors in the statements, the parts that contain them, and how far the text was read. */
    private judgeStatements(batch: Batch): { facts: StatementFacts; broken: Span[]; readTo: number } {
        const { text, parts } = batch;
        const found: StatementFacts[] = [];
        const doubtful: Part[] = [];
        let inDoubt = 0;
        let readTo = Infinity;
        for (const [index, statement] of parts.entries()) {
            if (inDoubt === mostErrors) {
                found.push({ errors: [], unchecked: 1 });
                readTo = statement.start;
                break;
            }
            const { isSound, mistakes, unchecked } = this.partOf(batch, statement);
            const alone = isSound ? { errors: mistakes, unchecked } : this.judgeStretch(batch, statement);
            if (isSound || alone.errors.length === 0) {
                if (!isSound && batch.variables.length === 0 && !batch.isCut) {
                    const valid = { isSound: true, mistakes: [], unchecked: alone.unchecked };
                    this.shapes.put(this.shapeOf(batch, statement), valid);
                    this.parts.put(this.textOf(batch, statement), valid);
                }
                found.push(alone);
                continue;
            }
            inDoubt += 1;
            // Without semicolons, the words may have separated parts that belong together.
            const isBeside = (one: Part, other: Part): boolean =>
                this.language.engine === "mssql"
                && one.kind === other.kind
                && wordsIn(text, "mssql", one.end, other.start).every(({ key }) => key === ";");
            const [before, behind] = [parts[index - 1], parts[index + 1]];
            const stretch = {
                kind: statement.kind,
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
            // In `CAE WHEN a THEN b ELSE c END`, no statement follows the ELSE.
            const goesOn =
                last && /^(?:ELSE|END|;|\s)+$/i.test(textBetween(text, last, stretch)) && facts.errors[0]?.start === stretch.start;
            if (!goesOn) {
                found.push(facts);
            }
            if (facts.errors.length > 0) {
                broken.push(stretch);
            }
        }
        return { facts: sum(found), broken, readTo };
    }

    /** Returns the errors around the statements: in blocks, conditions and the head of a routine. */
    private judgeFrame(
        { text, frame, openBracket: bracket, variables, closing, isCut, share }: Batch,
        broken: readonly Span[],
    ): StatementFacts {
        const { errors, unchecked } = this.judged.of(`${frame.text}${isCut ? "…" : ""}`, () => {
            if (frame.text.length > longestRead) {
                return { errors: [], unchecked: 1 };
            }
            const whole = { text: frame.text, closing, variables: [], share };
            const parsed = this.language.engine === "mssql" ? this.parse(frame.text) : parseStatement(this.parse, whole);
            const marks = parsed.errors.filter(({ end }) => !isCut || end < frame.text.length);
            const found = this.whole.judge(whole, marks);
            // After a missing or an extra END, the parser takes all that follows for something else.
            const isOutOfStep =
                found.errors.length > mostOutOfStep && openBlock(wordsIn(frame.text, this.language.engine), this.language.engine);
            return isOutOfStep ? { ...found, errors: found.errors.slice(0, mostOutOfStep) } : found;
        });
        const standIns = Object.values(this.language.forms).map(({ standIn }) => standIn.split(" ")[0]!);
        const inText = errors.map(({ message, ...error }) => {
            const { start, end } = frame.sourceOf(error);
            const [own] = /^\S*/.exec(text.slice(start, end))!;
            return {
                message: standIns.reduce((told, standIn) => told.replace(`Unexpected '${standIn}'`, `Unexpected '${own}'`), message),
                start,
                end: start + own.length,
            };
        });
        if (bracket && !isCut) {
            // The open bracket hides all other errors.
            const told = inText.filter(({ message }) => message.startsWith("This ("));
            const { start, end } = bracket;
            const isTold = told.length > 0 || broken.some((stretch) => stretch.start <= start && end <= stretch.end);
            return { errors: isTold ? told : [{ message: "This ( is never closed.", start, end }], unchecked };
        }
        // After a faulty statement, an END may have lost its BEGIN. Anything next to such a statement may be part of it.
        const isLeftOver = ({ message, start }: Mistake): boolean =>
            /closes nothing|^Unexpected '(?:TRY|CATCH)'/.test(message) && broken.some(({ end }) => end <= start);
        const isBesideBroken = (error: Mistake): boolean =>
            !error.message.endsWith("never closed.")
            && broken.some(
                (stretch) => error.start <= stretch.end && (error.end >= stretch.start || textBetween(text, error, stretch) === ""),
            );
        // A variable may represent several words, or none.
        const isAtVariable = (error: Mistake): boolean =>
            variables.some((variable) => variable.start < error.end && textBetween(text, variable, error) === "");
        const certain = inText.filter((error) => error.message.endsWith("never closed.") || !isAtVariable(error));
        return {
            errors: certain.filter((error) => !isBesideBroken(error) && !isLeftOver(error)),
            unchecked: unchecked + (certain.length < inText.length ? 1 : 0),
        };
    }

    /** Returns the text that must come before and after a part. */
    private around(batch: Batch, { start, kind }: Part): readonly [string, string] {
        const [before, behind] = this.language.forms[kind]!.around;
        return [start <= batch.start && this.language.isFirstAlone ? "" : before, behind];
    }

    private partOf(batch: Batch, stretch: Part): PartFacts {
        if (stretch.end - stretch.start > longestRead) {
            return faulty;
        }
        const [before] = this.around(batch, stretch);
        const text = this.textOf(batch, stretch);
        const read = (): PartFacts => {
            if (this.lastFaulty?.text === text) {
                return faulty;
            }
            const parsed = this.parse(text);
            if (parsed.errors.length > 0) {
                this.lastFaulty = { text, errors: parsed.errors };
                return faulty;
            }
            this.lastFaulty = undefined;
            return { isSound: true, mistakes: [...this.pass(parsed, text), ...laxitiesIn(text, this.language.engine)], unchecked: 0 };
        };
        const facts = this.parts.of(text, () => {
            const shape = this.shapes.of(this.shapeOf(batch, stretch), read);
            return shape.isSound && shape.mistakes.length === 0 ? shape : read();
        });
        return { ...facts, mistakes: facts.mistakes.map((mistake) => moved(mistake, stretch.start - before.length)) };
    }

    private judgeStretch(batch: Batch, { start, end, kind }: Part): StatementFacts {
        if (end - start > longestRead) {
            const { errors, unchecked } = this.whole.judgeBeginning({ text: batch.text.slice(start, end), closing: "", variables: [] });
            return { errors: errors.map((error) => moved(error, start)), unchecked };
        }
        const [before, behind] = this.around(batch, { start, end, kind });
        const variables = batch.variables
            .filter((variable) => start <= variable.start && variable.end <= end)
            .map((variable) => ({ start: variable.start - start + before.length, end: variable.end - start + before.length }));
        const isOpen = batch.isCut && end >= batch.text.length;
        const text = before + batch.text.slice(start, end) + (isOpen ? "" : behind);
        const ownEnd = before.length + end - start;
        const judge = (): StatementFacts => {
            const found = this.lastFaulty?.text === text ? this.lastFaulty.errors : this.parse(text).errors;
            const marks = found.filter((mark) => !isOpen || mark.end < text.length);
            return this.whole.judge({ text, closing: "", variables }, marks);
        };
        const { errors, unchecked } = variables.length > 0 ? judge() : this.judged.of(`${text}${isOpen ? "…" : ""}`, judge);
        const isBehind = errors.some((error) => error.start >= ownEnd);
        const [next] = isBehind ? wordsIn(batch.text, this.language.engine, end, end + farthestWord) : [];
        const inBatch = (error: Mistake): Mistake => {
            if (error.start < ownEnd) {
                return moved(error, start - before.length);
            }
            const found = next ? `'${batch.text.slice(next.start, next.end)}'` : "end of the script";
            return {
                message: error.message.replace(/^Unexpected (?:end of the script|'.*?')/, `Unexpected ${found}`),
                start: next?.start ?? batch.text.length,
                end: next?.end ?? batch.text.length,
            };
        };
        // After unsupported code, and inside an unclosed bracket, the parser's other errors aren't reliable.
        const bracket = errors.find(({ message }) => message.startsWith("This ("));
        const certain = errors.filter(
            (error) => (unchecked === 0 || error.start < ownEnd) && (!bracket || error === bracket || error.end <= bracket.start),
        );
        return { errors: certain.map(inBatch), unchecked };
    }
}
