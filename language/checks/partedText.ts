import { commonEnds } from "../commonEnds.ts";
import type { EngineId } from "../engines.ts";
import { wordsIn, type Span, type Word } from "../reader/index.ts";
import { Excerpt } from "./excerpt.ts";
import { openBracket } from "./openParts.ts";

/**
 * The kinds of parts: statements that contain no others, the conditions of IF and WHILE, the ranges of FOR loops, and variables. The open
 * ones contain the next statement as well, since their THEN, LOOP or BEGIN is missing.
 */
export type PartKind = "statement" | "condition" | "loop" | "declaration" | "openBegin" | "openFor" | "openIf" | "openWhen" | "openWhile";

export interface Part extends Span {
    kind: PartKind;
}

/** What a part needs around it to be parsed on its own, and what replaces it in the rest. */
export interface PartForm {
    around: readonly [before: string, behind: string];
    standIn: string;
}

/** How texts in a language are split into parts. */
export interface PartLanguage {
    engine: EngineId;
    partsIn: (words: readonly Word[]) => Part[];
    forms: Partial<Record<PartKind, PartForm>> & Record<"statement", PartForm>;
    /** Whether the first statement needs nothing around it. */
    isFirstAlone?: boolean;
    /** Returns other words for the code around the parts, if the grammar only supports those. */
    spell?: (words: readonly Word[], at: number) => string | undefined;
}

const semicolon = /\s*;/y;

/**
 * Returns a text without its statements. Of several in a row, only the first is replaced, so typing another one doesn't change the result.
 * In T-SQL, an IF or ELSE takes the first, so there the next one is replaced, too.
 */
function frameOf(text: string, words: readonly Word[], parts: readonly Part[], { engine, forms, spell }: PartLanguage): Excerpt {
    const frame = new Excerpt(text);
    const mostAfterBranch = engine === "mssql" ? 2 : 1;
    let next = 0;
    /** How many more parts of this row are replaced. */
    let room = 1;
    let isOmitted = false;
    let kind: PartKind | undefined;
    let last = 0;
    let isBesidePart = false;
    const separate = (to: number): void => {
        // Without the parentheses, `f(x)END` and `IF(x)THEN` are several words.
        if (to > last || isBesidePart) {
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
            if (word.key !== ";" || !isOmitted) {
                const other = spell?.(words, at);
                separate(word.start);
                if (other === undefined) {
                    frame.copy(word.start, word.end);
                } else {
                    frame.write(other, word);
                }
                isBesidePart = false;
            }
            if (word.key !== ";") {
                room = word.key === "ELSE" ? mostAfterBranch : 1;
                kind = undefined;
                isOmitted = false;
            }
            last = word.end;
        } else if (word.start === around.start) {
            if (around.kind !== kind) {
                room = kind === "condition" ? mostAfterBranch : around.kind === "openBegin" ? 1 : room;
                kind = around.kind;
            }
            semicolon.lastIndex = around.end;
            isOmitted = room === 0 && (engine === "mssql" || semicolon.test(text));
            if (!isOmitted) {
                room = Math.max(0, room - 1);
                isBesidePart = last > 0;
                separate(word.start);
                frame.write(forms[around.kind]!.standIn, around);
                isBesidePart = true;
            }
            last = around.end;
        }
    }
    // An error at the end isn't about the last word that was copied.
    return isOmitted ? frame.write("", { start: last, end: last }) : frame;
}

/** These words are never in parentheses, except for EXECUTE AS. */
const endsBracket = /^(?:BEGIN|DECLARE|EXEC|EXECUTE|IF|PRINT|RETURN|WHILE)$/;

/**
 * Closes each open bracket before the next statement. Otherwise, it would hide all statements after it. Only PostgreSQL has statements in
 * parentheses, in its rules.
 */
export function withClosedBrackets(words: readonly Word[], engine: EngineId): readonly Word[] {
    const hasRules = engine === "pgsql" && words.some(({ key }) => key === "RULE");
    const endsAt = (index: number): boolean => {
        const { key } = words[index]!;
        return key === ";" ? !hasRules : engine === "mssql" && endsBracket.test(key) && words[index + 1]?.key !== "AS";
    };
    if (!words.some((word, index) => word.depth > 0 && endsAt(index))) {
        return words;
    }
    const closed: Word[] = [];
    let depth = 0;
    for (const [index, word] of words.entries()) {
        const outer = endsAt(index) ? 0 : depth;
        const { end } = words[index - 1] ?? word;
        while (depth > outer) {
            depth -= 1;
            closed.push({ kind: "sign", key: ")", content: ")", start: end, end, depth });
        }
        depth -= word.key === ")" && depth > 0 ? 1 : 0;
        closed.push(word.depth === depth ? word : { ...word, depth });
        depth += word.key === "(" ? 1 : 0;
    }
    return closed;
}

/** A text that has been split into parts. */
export interface PartedText {
    text: string;
    /** The newest version of the text. Only some of its parts may have been read. */
    newest: string;
    /** The start of its first word. */
    start: number;
    parts: readonly Part[];
    frame: Excerpt;
    openBracket: Span | undefined;
    /** Whether it isn't just a changed version of an earlier text. */
    isNew: boolean;
    /** Whether the parts were found to be wrong, in this text or an earlier version. */
    isMisread: boolean;
}

/** In characters: how much code between two parts is compared after each change. */
const longestGap = 2000;

/** The number of texts to remember, for users who switch between several scripts. */
const mostRemembered = 4;

/** Whether the texts have at least nine tenths in common. */
function isVersionOf(before: string, text: string): boolean {
    const { first, last } = commonEnds(before, text);
    return first + last > 0.9 * Math.max(before.length, text.length);
}

/** Returns the text that must come before a part so that it is recognized. For a condition, that is its IF, WHILE or similar. */
function leadOf(text: string, { kind, start }: Part): string {
    const [word = ""] = /\w+(?=\s*$)/.exec(text.slice(Math.max(0, start - 30), start)) ?? [];
    return kind === "declaration" ? "DECLARE " : kind === "statement" ? "BEGIN " : `BEGIN ${word} `;
}

/** Returns an earlier text after a change that moved some of its parts. */
function movedTo(before: PartedText, text: string, place: number, same: readonly Part[], later: readonly Part[]): PartedText {
    const by = text.length - before.text.length;
    return {
        ...before,
        text,
        newest: text,
        isNew: false,
        start: before.start > place ? before.start + by : before.start,
        parts: [...same, ...later.map(({ kind, start, end }) => ({ kind, start: start + by, end: end + by }))],
        frame: before.frame.changedTo(text, place, by),
    };
}

/** Splits texts into parts. After a change inside a statement, only that one and its neighbours are read again. */
export class TextParter {
    private readonly language: PartLanguage;
    private last: PartedText[] = [];

    public constructor(language: PartLanguage) {
        this.language = language;
    }

    /** Whether a text is a version of one that was split before. */
    public knows(text: string): boolean {
        return this.last.some((one) => isVersionOf(one.newest, text));
    }

    /** Remembers a text that is read in another way, so that later versions of it are recognized. */
    public follow(text: string): void {
        const before = this.last.find((one) => isVersionOf(one.newest, text));
        if (before) {
            before.newest = text;
        }
    }

    public part(text: string): PartedText {
        const known = this.last.find((one) => one.text === text);
        const parted = known ?? this.changed(text) ?? this.read(text);
        this.last = [parted, ...this.last.filter((one) => one !== known)].slice(0, mostRemembered);
        return parted;
    }

    private read(text: string): PartedText {
        const written = wordsIn(text, this.language.engine);
        const words = withClosedBrackets(written, this.language.engine);
        const parts = this.language.partsIn(words);
        const bracket = openBracket(written);
        const isInPart = bracket && parts.some(({ start, end }) => start <= bracket.word.start && bracket.word.end <= end);
        const before = this.last.find((one) => isVersionOf(one.newest, text));
        return {
            text,
            newest: text,
            start: words[0]?.start ?? 0,
            parts,
            frame: frameOf(text, words, parts, this.language),
            openBracket: bracket?.opens && !isInPart ? bracket.word : undefined,
            isNew: !before,
            isMisread: before?.isMisread ?? false,
        };
    }

    /** Returns an updated version of an earlier text that has changed inside one of its statements, or in blanks or comments. */
    private changed(text: string): PartedText | undefined {
        for (const before of this.last.filter((one) => !one.openBracket)) {
            const { parts } = before;
            const by = text.length - before.text.length;
            const { first: from, last } = commonEnds(before.text, text);
            const end = before.text.length - last;
            const at = parts.findIndex((part) => part.start < from && end <= part.end);
            if (at >= 0 && this.isSameAround(before, text, at, by)) {
                const own = parts[at]!;
                return movedTo(before, text, own.start, [...parts.slice(0, at), { ...own, end: own.end + by }], parts.slice(at + 1));
            }
            const next = parts.findIndex(({ start }) => start >= end);
            const behind = next < 0 ? parts.length : next;
            const gap = { start: parts[behind - 1]?.end ?? 0, end: parts[behind]?.start ?? before.text.length };
            // Words next to each other can't be told apart by the position of the change.
            const isAtBlank = /\s/.test(before.text.slice(Math.max(0, from - 1), from + 1));
            const isBetween = isAtBlank && gap.start <= from && gap.end - gap.start < longestGap;
            if (isBetween && this.isSameCode(before.text.slice(gap.start, gap.end), text.slice(gap.start, gap.end + by))) {
                const place = /\s/.test(before.text[from - 1] ?? "") ? from - 1 : from;
                return movedTo(before, text, place, parts.slice(0, behind), parts.slice(behind));
            }
        }
        return undefined;
    }

    /** Whether two texts between parts differ only in blanks and comments. Positions of errors also depend on new lines. */
    private isSameCode(before: string, text: string): boolean {
        const codeOf = (gap: string): string => {
            let code = "";
            let at = 0;
            // The last sign is missing if the text ends inside a comment.
            const whole = `${gap};`;
            for (const { start, end } of wordsIn(whole, this.language.engine)) {
                const blank = whole.slice(at, start);
                code += (blank.includes("\n") ? "\n" : blank && " ") + whole.slice(start, end);
                at = end;
            }
            return code;
        };
        return codeOf(before) === codeOf(text);
    }

    /** Whether a changed part is still a single one, and the parts after it stay the same. */
    private isSameAround({ text: before, parts }: PartedText, text: string, at: number, by: number): boolean {
        // Without semicolons, the words of one statement decide where the next one starts.
        const first = parts[this.language.engine === "mssql" ? Math.max(0, at - 1) : at]!;
        const last = parts[Math.min(at + 2, parts.length - 1)]!;
        const lead = leadOf(before, first);
        const partsOf = (stretch: string): Part[] => {
            const words = wordsIn(lead + stretch, this.language.engine);
            return this.language.partsIn(withClosedBrackets(words, this.language.engine));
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
