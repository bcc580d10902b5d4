import { commonEnds } from "../commonEnds.ts";
import type { EngineId } from "../engines.ts";
import { wordsIn, type Span, type Word } from "../reader/index.ts";
import { Excerpt } from "./excerpt.ts";
import { openBracket } from "./openParts.ts";

/** What a text is parted into: statements that hold no others, what an IF or WHILE asks, what a FOR goes through, variables. */
export type PartKind = "statement" | "condition" | "loop" | "declaration";

export interface Part extends Span {
    kind: PartKind;
}

/** How a part is read on its own, and what is left in its place. */
export interface PartForm {
    around: readonly [before: string, behind: string];
    standIn: string;
}

/** How the texts of a language are parted. */
export interface PartLanguage {
    engine: EngineId;
    partsIn: (words: readonly Word[]) => Part[];
    forms: Partial<Record<PartKind, PartForm>> & Record<"statement", PartForm>;
    /** Whether nothing has to stand around the first statement. */
    isFirstAlone?: boolean;
    /** Other words for some of what holds the parts, where the grammar knows only those. */
    spell?: (words: readonly Word[], at: number) => string | undefined;
}

/** A text without the statements in it. Of several in a row two are left, since an IF may take one of them. */
function frameOf(text: string, words: readonly Word[], parts: readonly Part[], { forms, spell }: PartLanguage): Excerpt {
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
        const part = parts[next];
        if (part && word.start >= part.end) {
            next += 1;
        }
        const around = parts[next];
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
            inRow = around.kind === "statement" ? inRow + 1 : 0;
            if (inRow <= 2) {
                separate(word.start);
                frame.write(forms[around.kind]!.standIn, around);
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
    parts: readonly Part[];
    frame: Excerpt;
    openBracket: Span | undefined;
    /** Whether it isn't just another state of a text before. */
    isNew: boolean;
}

/** How many texts are remembered: those of the scripts that somebody edits in turn. */
const mostRemembered = 4;

/** What has to stand in front of a part so that it is found as one: for a condition its IF, WHILE or the like. */
function leadOf(text: string, { kind, start }: Part): string {
    const [word = ""] = /\w+(?=\s*$)/.exec(text.slice(Math.max(0, start - 30), start)) ?? [];
    return kind === "declaration" ? "DECLARE " : kind === "statement" ? "BEGIN " : `BEGIN ${word} `;
}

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
        const parts = this.language.partsIn(words);
        const bracket = openBracket(words);
        return {
            text,
            start: words[0]?.start ?? 0,
            parts,
            frame: frameOf(text, words, parts, this.language),
            openBracket: bracket?.opens ? bracket.word : undefined,
            isNew: true,
        };
    }

    /** What becomes of a text that was parted before, if it has changed within one of its statements. */
    private changed(text: string): PartedText | undefined {
        for (const before of this.last) {
            const by = text.length - before.text.length;
            const { first: from, last } = commonEnds(before.text, text);
            const end = before.text.length - last;
            const at = before.parts.findIndex((part) => part.start < from && end <= part.end);
            const isSame = at >= 0 && !before.openBracket && this.isSameAround(before, text, at, by);
            if (isSame) {
                const own = before.parts[at]!;
                return {
                    ...before,
                    text,
                    isNew: false,
                    parts: before.parts.map((part, index) =>
                        index < at ? part : { kind: part.kind, start: part.start + (index > at ? by : 0), end: part.end + by },
                    ),
                    frame: before.frame.changedTo(text, own.start, by),
                };
            }
        }
        return undefined;
    }

    /** Whether a part that has changed is still one, and those behind it stay what they were. */
    private isSameAround({ text: before, parts }: PartedText, text: string, at: number, by: number): boolean {
        // Without semicolons the words of one statement tell where the next begins.
        const first = parts[this.language.engine === "mssql" ? Math.max(0, at - 1) : at]!;
        const last = parts[Math.min(at + 2, parts.length - 1)]!;
        const lead = leadOf(before, first);
        const partsOf = (stretch: string): Part[] => {
            const words = wordsIn(lead + stretch, this.language.engine);
            return openBracket(words)?.opens ? [] : this.language.partsIn(words);
        };
        const old = partsOf(before.slice(first.start, last.end));
        const now = partsOf(text.slice(first.start, last.end + by));
        const place = parts[at]!.start - first.start + lead.length;
        const changed = old.findIndex(({ start }) => start === place);
        return (
            changed >= 0
            && old.length === now.length
            && now.every(
                (part, index) =>
                    part.kind === old[index]!.kind
                    && part.start === old[index]!.start + (index > changed ? by : 0)
                    && part.end === old[index]!.end + (index >= changed ? by : 0),
            )
        );
    }
}
