import type { ParsedScript } from "../../grammars/common/parse.ts";
import { unclosedIn, wordsIn, type Span } from "../reader/index.ts";
import { laxitiesIn } from "./laxities.ts";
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
    /** Mistakes that the grammar lets pass. */
    mistakes: Mistake[];
}

/** A text that is cut short has no mistakes at its end. */
interface Batch extends PartedText {
    variables: readonly Span[];
    closing: string;
    isCut: boolean;
}

const textBetween = (text: string, one: Span, other: Span): string => text.slice(one.end, Math.max(one.end, other.start)).trim();

/** In characters, with a comment between. */
const farthestWord = 2000;

/**
 * Judges a text by the statements in it, each of which is parsed on its own, and by what is around them. So a mistake, or
 * something that the grammar doesn't know, has no effect on the rest, and a key press costs one statement.
 */
export class PartJudge {
    private readonly language: PartLanguage;
    private readonly parse: (text: string) => ParsedScript;
    private readonly whole: StatementJudge;
    private readonly pass: (parsed: ParsedScript, text: string) => Mistake[];
    private readonly parter: TextParter;
    /** What was found in the first statement of those that differ only in their values. */
    private readonly shapes = new PartMemory<PartFacts>();
    private readonly parts = new PartMemory<PartFacts>();
    private readonly judged = new PartMemory<StatementFacts>();
    /** What a parser has found in the last part with mistakes, which is looked at closely at once. */
    private lastFaulty: { text: string; errors: readonly Mistake[] } | undefined;

    /** The last one finds mistakes that a grammar lets pass. */
    public constructor(
        language: PartLanguage,
        parse: (text: string) => ParsedScript,
        judge: StatementJudge,
        pass: (parsed: ParsedScript, text: string) => Mistake[] = () => [],
    ) {
        this.language = language;
        this.parter = new TextParter(language);
        this.parse = parse;
        this.whole = judge;
        this.pass = pass;
    }

    public judge({ text, closing, variables }: ParserText): StatementFacts {
        const mark = unclosedIn(text, this.language.engine);
        // Nothing behind it can be told.
        const own = mark ? text.slice(0, mark.start).trimEnd() : text;
        const batch = { ...this.parter.part(own), variables, closing, isCut: mark !== undefined };
        const found = this.judgeParts(batch);
        if (mark) {
            const unclosed = { message: `This ${text.slice(mark.start, mark.end)} is never closed.`, ...mark };
            return sum(found, { errors: [unclosed], unchecked: 0 });
        }
        // Words may part a long text wrongly. Nobody waits for a parser at each key, but when the text is new.
        const isInDoubt =
            found.errors.length > 0 && batch.isNew && batch.parts.length > 1 && text.length > longestWhole && text.length < longestRead;
        if (isInDoubt && parseStatement(this.parse, { text, closing, variables }).errors.length === 0) {
            this.pardon(batch);
            return this.judgeParts(batch);
        }
        return found;
    }

    private judgeParts(batch: Batch): StatementFacts {
        const { facts, broken, readTo } = this.judgeStatements(batch);
        const { errors, unchecked } = this.judgeFrame(batch, broken);
        return sum(facts, { errors: errors.filter(({ start }) => start < readTo), unchecked });
    }

    /** Remembers that all parts of a text are sound. */
    private pardon(batch: Batch): void {
        for (const part of batch.parts) {
            if (!this.partOf(batch, part).isSound) {
                this.parts.put(this.textOf(batch, part), { isSound: true, mistakes: [] });
            }
        }
        this.judged.put(batch.frame.text, { errors: [], unchecked: 0 });
    }

    /** A part with what has to stand around it. */
    private textOf(batch: Batch, part: Part): string {
        const [before, behind] = this.around(batch, part);
        return before + batch.text.slice(part.start, part.end) + behind;
    }

    /** What is wrong with the statements, the stretches that hold a mistake, and how far the text was read. */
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
            const { isSound, mistakes } = this.partOf(batch, statement);
            // Something valid may be unknown to the grammar.
            const alone = isSound ? { errors: mistakes, unchecked: 0 } : this.judgeStretch(batch, statement);
            if (isSound || alone.errors.length === 0) {
                found.push(alone);
                continue;
            }
            inDoubt += 1;
            // Where no semicolons part them, words may have parted what belongs together.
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
            // `CAE WHEN a THEN b ELSE c END` has no statement behind its ELSE.
            const goesOn =
                last && /^(?:ELSE|END|;|\s)+$/i.test(textBetween(text, last, stretch)) && facts.errors[0]?.start === stretch.start;
            if (!goesOn) {
                found.push(facts);
            }
            if (facts.errors.length > 0) {
                broken.push(stretch);
            }
        }
        return { facts: sum(...found), broken, readTo };
    }

    /** What is wrong around the statements: with blocks, conditions and the head of a routine. */
    private judgeFrame({ text, frame, openBracket: bracket, closing, isCut }: Batch, broken: readonly Span[]): StatementFacts {
        const { errors, unchecked } = this.judged.of(`${frame.text}${isCut ? "…" : ""}`, () => {
            if (frame.text.length > longestRead) {
                return { errors: [], unchecked: 1 };
            }
            const whole = { text: frame.text, closing, variables: [] };
            const parsed = this.language.engine === "mssql" ? this.parse(frame.text) : parseStatement(this.parse, whole);
            const marks = parsed.errors.filter(({ end }) => !isCut || end < frame.text.length);
            return this.whole.judge(whole, marks);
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
            // It hides the rest.
            const told = inText.filter(({ message }) => message.startsWith("This ("));
            const { start, end } = bracket;
            const isTold = told.length > 0 || broken.some((stretch) => stretch.start <= start && end <= stretch.end);
            return { errors: isTold ? told : [{ message: "This ( is never closed.", start, end }], unchecked };
        }
        // Behind a broken statement an END may have lost its BEGIN. What stands beside one may be a part of it.
        const isLeftOver = ({ message, start }: Mistake): boolean =>
            /closes nothing|^Unexpected '(?:TRY|CATCH)'/.test(message) && broken.some(({ end }) => end <= start);
        const isBesideBroken = (error: Mistake): boolean =>
            !error.message.endsWith("never closed.")
            && broken.some(
                (stretch) => error.start <= stretch.end && (error.end >= stretch.start || textBetween(text, error, stretch) === ""),
            );
        return { errors: inText.filter((error) => !isBesideBroken(error) && !isLeftOver(error)), unchecked };
    }

    /** What has to stand in front of a stretch and behind it. */
    private around(batch: Batch, { start, kind }: Part): readonly [string, string] {
        const [before, behind] = this.language.forms[kind]!.around;
        return [start <= batch.start && this.language.isFirstAlone ? "" : before, behind];
    }

    private partOf(batch: Batch, stretch: Part): PartFacts {
        if (stretch.end - stretch.start > longestRead) {
            return { isSound: false, mistakes: [] };
        }
        const [before] = this.around(batch, stretch);
        const text = this.textOf(batch, stretch);
        const read = (): PartFacts => {
            if (this.lastFaulty?.text === text) {
                return { isSound: false, mistakes: [] };
            }
            const parsed = this.parse(text);
            const hasNone = parsed.errors.length === 0;
            this.lastFaulty = hasNone ? undefined : { text, errors: parsed.errors };
            return { isSound: hasNone, mistakes: hasNone ? [...this.pass(parsed, text), ...laxitiesIn(text, this.language.engine)] : [] };
        };
        const shape = this.shapes.of(repetitionsOf(this.language.engine).shapeOf(text), read);
        const { isSound, mistakes } = shape.isSound && shape.mistakes.length === 0 ? shape : this.parts.of(text, read);
        return { isSound, mistakes: mistakes.map((mistake) => moved(mistake, stretch.start - before.length)) };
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
        // Behind something unknown, and in a bracket that is never closed, the parser has lost its way.
        const bracket = errors.find(({ message }) => message.startsWith("This ("));
        const certain = errors.filter(
            (error) => (unchecked === 0 || error.start < ownEnd) && (!bracket || error === bracket || error.end <= bracket.start),
        );
        return { errors: certain.map(inBatch), unchecked };
    }
}
