import type { ScriptError } from "../grammars/common/parse.ts";
import { commonEnds } from "./commonEnds.ts";
import { placedErrors, type ParsedPart } from "./placedErrors.ts";

/** What a parser says of a part of a script. */
export interface Reading {
    errors: ScriptError[];
    /** Whether the last statement may go on behind the part. */
    isOpen: boolean;
}

/** In characters; some tens of milliseconds' work for a parser. */
const usualPart = 32_000;

/** Most likely the end of a statement: a semicolon ends its line, perhaps a slash stands in the next one, and then a line begins without a blank. */
const likelyEnd = /;[^\S\n]*\n(?:\/?[^\S\n]*\n)*(?!end\b)(?=[a-z-]|\/\*)/gi;

/** A mark that opens a string or a comment. Where it is a mistake alone, its other end may come much later. */
const opening = /['"`]|\$\w*\$|\/\*|(?<=\/)\*/y;

const sameErrors = (some: ScriptError[], others: ScriptError[]): boolean =>
    some.length === others.length
    && some.every(
        ({ start, end, message }, index) =>
            start === others[index]!.start && end === others[index]!.end && message === others[index]!.message,
    );

/**
 * A script at one moment, in a dialect whose statements end with semicolons. A long one is parsed in parts: where none of
 * them has an error, the whole has none. A part that has one, or ends within a statement, is parsed again with more of the
 * text behind it until that changes nothing, so a cut may be a bad guess. Parts that the last change left alone are not
 * parsed again.
 */
export class StatementScript {
    private readonly text: string;
    private readonly read: (text: string) => Reading;
    /** Where parts begin, in ascending order, and where the last one ends. */
    private readonly cuts = [0];
    /** What was read, and from where to where. */
    private readonly readings: { from: number; to: number; reading: Reading }[] = [];

    public constructor(text: string, read: (text: string) => Reading, before?: StatementScript, partLength = usualPart) {
        this.text = text;
        this.read = read;
        if (before) {
            this.keep(before, partLength);
        }
        this.cutUpTo(text.length, partLength);
    }

    private keep(before: StatementScript, partLength: number): void {
        const { first, last } = commonEnds(before.text, this.text);
        const lastStart = before.text.length - last;
        const shift = this.text.length - before.text.length;
        for (const cut of before.cuts) {
            // The end of the former text ended no statement: a comment there may go on now.
            const isBefore = cut <= first && cut < before.text.length;
            if (isBefore || cut >= lastStart) {
                this.cutUpTo(isBefore ? cut : cut + shift, partLength);
            }
        }
        for (const { from, to, reading } of before.readings) {
            if (to <= first) {
                this.readings.push({ from, to, reading });
            } else if (from >= lastStart) {
                this.readings.push({ from: from + shift, to: to + shift, reading });
            }
        }
    }

    /** Makes a cut, and others before it where the part would be a long one. */
    private cutUpTo(end: number, partLength: number): void {
        for (let start = this.cuts.at(-1)!; start < end; start = this.cuts.at(-1)!) {
            likelyEnd.lastIndex = start + partLength;
            const isLong = end - start > 2 * partLength && likelyEnd.test(this.text);
            this.cuts.push(isLong ? Math.min(likelyEnd.lastIndex, end) : end);
        }
    }

    private readingOf(from: number, to: number): Reading {
        const known = this.readings.find((one) => one.from === from && one.to === to);
        if (known) {
            return known.reading;
        }
        const reading = this.read(this.text.slice(from, to));
        this.readings.push({ from, to, reading });
        return reading;
    }

    /** All syntax errors. Pauses after each part, since a whole script may take long. */
    public *errors(): Generator<undefined, ScriptError[]> {
        const parts: ParsedPart[] = [];
        for (let cut = 0; cut < this.cuts.length - 1;) {
            const { errors, next } = yield* this.readFrom(cut);
            parts.push({ start: this.cuts[cut]!, errors });
            cut = next;
        }
        return placedErrors(this.text, parts);
    }

    /** Reads from a cut to the next at which more text changes nothing. */
    private *readFrom(cut: number): Generator<undefined, { errors: ScriptError[]; next: number }> {
        const last = this.cuts.length - 1;
        let errorsBefore: ScriptError[] | undefined;
        for (let next = cut, more = 1; ; more *= 2) {
            next = Math.min(next + more, last);
            const { errors, isOpen } = this.readingOf(this.cuts[cut]!, this.cuts[next]!);
            yield;
            const isSettled = errors.length === 0 || (errorsBefore && sameErrors(errorsBefore, errors));
            if (next === last || (isSettled && !isOpen)) {
                return { errors, next };
            }
            if (this.hasOpening(errors, this.cuts[cut]!, this.cuts[next]!)) {
                more = last;
            }
            errorsBefore = errors;
        }
    }

    /** Whether an error of a part is a mark that opens something. */
    private hasOpening(errors: ScriptError[], start: number, partEnd: number): boolean {
        return errors.some((error) => {
            opening.lastIndex = start + error.start;
            const end = start + error.end;
            return opening.test(this.text) && (opening.lastIndex >= end || end === partEnd);
        });
    }
}
