import { commonEnds } from "../commonEnds.ts";
import type { EngineId } from "../engines.ts";
import { unclosedIn, type Span } from "../reader/index.ts";
import { readWithout } from "./longQueries.ts";
import { longestWhole, type Mistake, type StatementFacts } from "./statementErrors.ts";
import { GapFinder, type Gap } from "./statementGaps.ts";

/** In characters. Shorter texts are always read in full. */
const shortest = 4 * longestWhole;

/**
 * In characters: how much is read before and after a change. Even if a new END hides everything behind it, the rest still counts as a long
 * text, which is read in another way than a short one.
 */
const beforeChange = 1.1 * longestWhole;
const behindChange = 0.4 * longestWhole;
/** In characters: how much of that must be left after further changes. */
const leastBeside = 2000;

/** In characters: how much is read before and after an earlier mistake. */
const besideMistake = 1000;
/** With more mistakes, a text is always read in full. */
const mostMistakes = 20;

/** Returns the parts between some gaps that a text can do without if the parts in `kept` must stay. */
function omittedFrom(all: readonly Gap[], kept: readonly Span[]): Span[] {
    const omitted: Span[] = [];
    const begun = new Set<Gap["list"]>();
    let gaps = all;
    for (const { start, end } of [...kept.toSorted((one, other) => one.start - other.start), { start: Infinity, end: Infinity }]) {
        const between = gaps.filter(({ at }) => at <= start);
        const lasts = new Map(between.map(({ list }, index) => [list, index]));
        for (let index = 0; index < between.length; index++) {
            const { at, list } = between[index]!;
            // Some messages are about the first statement of a list.
            if (begun.has(list)) {
                index = lasts.get(list)!;
                omitted.push({ start: at, end: between[index]!.at });
            }
            begun.add(list);
        }
        gaps = gaps.filter(({ at }) => at > start && at >= end);
    }
    return omitted.filter(({ start, end }) => end > start);
}

/** Whether a text without these parts is much shorter, but still read as a long one. */
function isUseful(text: string, omitted: readonly Span[]): boolean {
    const length = omitted.reduce((rest, { start, end }) => rest - (end - start), text.length);
    return longestWhole < length && length < shortest;
}

/** The errors of a text in their order. */
const toldBy = ({ errors }: StatementFacts): string =>
    errors
        .map(({ message, start, end }) => `${start} ${end} ${message}`)
        .toSorted()
        .join("\n");

/** What a text can do without while the changes stay in one place. */
interface Place {
    /** The text from before these changes. */
    text: string;
    omitted: readonly Span[];
    /** If a block isn't complete: the mistakes, which may hide others in the omitted parts. */
    hiding: readonly Mistake[];
    /** The number of statements in the omitted parts that were not fully checked. */
    unchecked: number;
}

/** Reads long routines. After a change, only the statements around it are read, and the beginnings and ends of those that contain them. */
export class LongRoutines {
    private readonly engine: EngineId;
    private readonly gaps: GapFinder;
    private last: { text: string; facts: StatementFacts } | undefined;
    private place: Place | undefined;
    /** The number of mistakes when no such place was found. With the same ones, another search would only take time. */
    private failedWith: number | undefined;

    public constructor(engine: EngineId) {
        this.engine = engine;
        this.gaps = new GapFinder(engine);
    }

    public read(text: string, read: () => StatementFacts, readExcerpt: (text: string) => StatementFacts): StatementFacts {
        if (text.length < shortest) {
            return read();
        }
        let omitted = this.leftOut(text);
        if (!omitted) {
            this.place = this.placeOf(text, readExcerpt) ?? this.place;
            omitted = this.leftOut(text);
        }
        const facts = omitted && readWithout(text, omitted, readExcerpt);
        // The text behind an open quote isn't read. Without the omitted parts, another quote could be taken for the open one.
        const mark = facts && unclosedIn(text, this.engine);
        const isSame = !mark || (this.place!.unchecked === 0 && facts.errors.some(({ start }) => start === mark.start));
        const hasSolved = facts && this.hasSolved(text, facts);
        const isSure = facts && isSame && !hasSolved && facts.errors.length <= mostMistakes;
        const found = isSure ? { ...facts, unchecked: facts.unchecked + this.place!.unchecked } : read();
        this.last = { text, facts: found };
        this.place = hasSolved ? undefined : this.place;
        if (!this.place) {
            // Otherwise, the first key press would have to wait for this.
            this.gaps.gapsIn(text);
        }
        return found;
    }

    /** Whether a mistake is gone that may have hidden others. */
    private hasSolved(text: string, { errors }: StatementFacts): boolean {
        const { text: before, hiding } = this.place!;
        const { first } = commonEnds(before, text);
        const by = text.length - before.length;
        const isThere = (place: number): boolean => errors.some(({ start }) => start === place);
        return hiding.some(({ start }) => !isThere(start < first ? start : start + by));
    }

    /** Returns what a text can still do without, unless the changes have left their place, or a string or comment now ends outside of it. */
    private leftOut(text: string): Span[] | undefined {
        const { text: before = "", omitted = [], unchecked = 0 } = this.place ?? {};
        const { first, last } = commonEnds(before, text);
        const by = text.length - before.length;
        const left = omitted
            .filter(({ start, end }) => end <= first - leastBeside || start >= before.length - last + leastBeside)
            .map(({ start, end }) => (start < first ? { start, end } : { start: start + by, end: end + by }));
        const from = left.findLast(({ end }) => end <= first)?.end;
        const to = left.find(({ start }) => start > first)?.start;
        const isSame = left.length === omitted.length || unchecked === 0;
        const endsOutside = unclosedIn(text.slice(from, to), this.engine) && !unclosedIn(text, this.engine);
        return isSame && isUseful(text, left) && !endsOutside ? left : undefined;
    }

    /** Finds the parts that the last text could do without around the next change. Without them, it must have the same mistakes. */
    private placeOf(text: string, read: (text: string) => StatementFacts): Place | undefined {
        const { text: before = "", facts } = this.last ?? {};
        const { first, last } = commonEnds(before, text);
        const isInVain = facts && (facts.errors.length > mostMistakes || facts.errors.length === this.failedWith);
        if (!facts || isInVain || first + last < text.length / 2 || unclosedIn(text, this.engine)) {
            return undefined;
        }
        const kept = [
            { start: first - beforeChange, end: Math.max(before.length - last + behindChange, beforeChange) },
            ...facts.errors.map(({ start, end }) => ({ start: start - besideMistake, end: end + besideMistake })),
        ];
        const omitted = omittedFrom(this.gaps.gapsIn(before), kept);
        const found = isUseful(before, omitted) && readWithout(before, omitted, read);
        const isSame = found && toldBy(found) === toldBy(facts);
        this.failedWith = isSame ? undefined : facts.errors.length;
        const hiding = this.gaps.isComplete ? [] : facts.errors;
        return isSame ? { text: before, omitted, hiding, unchecked: facts.unchecked - found.unchecked } : undefined;
    }
}
