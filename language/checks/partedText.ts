import { commonEnds } from "../commonEnds.ts";
import type { EngineId } from "../engines.ts";
import { wordsIn, type Span, type Word } from "../reader/index.ts";
import { Excerpt } from "./excerpt.ts";
import { openBracket } from "./openParts.ts";

/** How the statements of a language are parted, and read on their own. */
export interface PartLanguage {
    engine: EngineId;
    /** Those that hold no others. */
    statementsIn: (words: readonly Word[]) => Span[];
    /** A statement that fits wherever one does. */
    anyStatement: string;
    /** What has to stand around one to read it alone. The first words of a text may have none. */
    around: readonly [before: string, behind: string];
    isFirstAlone?: boolean;
    /** Other words for some of what holds the statements, where the grammar knows only those. */
    spell?: (words: readonly Word[], at: number) => string | undefined;
}

/** A text without the statements in it. Of several in a row two are left, since an IF may take one of them. */
function frameOf(text: string, words: readonly Word[], statements: readonly Span[], { anyStatement, spell }: PartLanguage): Excerpt {
    const frame = new Excerpt(text);
    let next = 0;
    let inRow = 0;
    let last = 0;
    const separate = (to: number): void => {
        // `f(x)END` is two words without the bracket.
        if (to > last || inRow > 0) {
            frame.write(text.slice(last, to).includes("\n") ? "\n" : " ", { start: last, end: to });
        }
    };
    for (const [at, word] of words.entries()) {
        const statement = statements[next];
        if (statement && word.start >= statement.end) {
            next += 1;
        }
        const around = statements[next];
        if (!around || word.start < around.start) {
            // That of a statement which is left out goes with it.
            if (word.key !== ";" || inRow <= 2) {
                const other = spell?.(words, at);
                separate(word.start);
                if (other === undefined) {
                    frame.copy(word.start, word.end);
                } else {
                    frame.write(other, word);
                }
                inRow = word.key === ";" ? inRow : 0;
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

/** How a text is parted. */
export interface PartedText {
    text: string;
    /** Where its first word begins. */
    start: number;
    statements: readonly Span[];
    frame: Excerpt;
    openBracket: Span | undefined;
}

/** How many texts are remembered: those of the scripts that somebody edits in turn. */
const mostRemembered = 4;

const movedSpan = ({ start, end }: Span, by: number): Span => ({ start: start + by, end: end + by });

/** Parts texts. After a change within a statement only that and its neighbours are read again. */
export class TextParter {
    private readonly language: PartLanguage;
    private last: PartedText[] = [];

    public constructor(language: PartLanguage) {
        this.language = language;
    }

    public part(text: string): PartedText {
        const known = this.last.find((one) => one.text === text);
        const parted = known ?? this.changed(text) ?? this.read(text);
        this.last = [parted, ...this.last.filter((one) => one !== known)].slice(0, mostRemembered);
        return parted;
    }

    private read(text: string): PartedText {
        const words = wordsIn(text, this.language.engine);
        const statements = this.language.statementsIn(words);
        const bracket = openBracket(words);
        return {
            text,
            start: words[0]?.start ?? 0,
            statements,
            frame: frameOf(text, words, statements, this.language),
            openBracket: bracket?.opens ? bracket.word : undefined,
        };
    }

    /** What becomes of a text that was parted before, if it has changed within one of its statements. */
    private changed(text: string): PartedText | undefined {
        for (const before of this.last) {
            const by = text.length - before.text.length;
            const { first: from, last } = commonEnds(before.text, text);
            const end = before.text.length - last;
            const at = before.statements.findIndex((statement) => statement.start < from && end <= statement.end);
            const isSame = at >= 0 && !before.openBracket && this.isSameAround(before, text, at, by);
            if (isSame) {
                const { start, end: ownEnd } = before.statements[at]!;
                return {
                    ...before,
                    text,
                    statements: before.statements.map((statement, index) =>
                        index < at ? statement : index === at ? { start, end: ownEnd + by } : movedSpan(statement, by),
                    ),
                    frame: before.frame.changedTo(text, start, by),
                };
            }
        }
        return undefined;
    }

    /** Whether a statement that has changed is still one, and those beside it stay what they were. */
    private isSameAround({ text: before, statements }: PartedText, text: string, at: number, by: number): boolean {
        // Without semicolons the words of one statement tell where the next begins.
        const first = statements[this.language.engine === "mssql" ? Math.max(0, at - 1) : at]!;
        const last = statements[Math.min(at + 2, statements.length - 1)]!;
        const [start, end] = [first.start, last.end];
        const partsOf = (stretch: string): Span[] => {
            const words = wordsIn(`BEGIN ${stretch}`, this.language.engine);
            return words.some(({ depth }, index) => depth > 0 && index === words.length - 1) ? [] : this.language.statementsIn(words);
        };
        const old = partsOf(before.slice(start, end));
        const now = partsOf(text.slice(start, end + by));
        const place = statements[at]!.start - start + "BEGIN ".length;
        const changed = old.findIndex((statement) => statement.start === place);
        return (
            changed >= 0
            && old.length === now.length
            && now.every(
                (statement, index) =>
                    statement.start === old[index]!.start + (index > changed ? by : 0)
                    && statement.end === old[index]!.end + (index >= changed ? by : 0),
            )
        );
    }
}
