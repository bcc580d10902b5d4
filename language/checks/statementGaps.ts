import { commonEnds } from "../commonEnds.ts";
import type { EngineId } from "../engines.ts";
import { startsOfStatements, unclosedIn, wordsIn } from "../reader/index.ts";
import { endsBlock, openedBy } from "./openParts.ts";
import { withClosedBrackets } from "./partedText.ts";

/** The statements of a block, or of one of its branches. */
interface List {
    /** The list that contains the block. */
    around: List | undefined;
    declares: boolean;
}

/** A place between two statements. All text between two places with the same list consists of complete statements. */
export interface Gap {
    at: number;
    list: List;
}

/** After one of these, another list of statements starts. */
const startsList = /^(?:ELSE|ELSEIF|ELSIF|EXCEPTION|WHEN|\$.*)$/;
const beginsRoutine = /^(?:BODY|FUNCTION|PACKAGE|PROCEDURE)$/;
/** No T-SQL statement continues with one of these after its end. */
const tSqlVerbs = /^(?:DECLARE|DELETE|EXEC|EXECUTE|IF|INSERT|PRINT|SELECT|SET|UPDATE|WHILE)$/;

/** Returns the places between the statements from one place to a position, and the list at that position. */
function gapsBetween(text: string, engine: EngineId, { at, list: first }: Gap, to: number): { gaps: Gap[]; last: List } {
    const all = withClosedBrackets(wordsIn(text, engine, at, to), engine);
    const starts = engine === "mssql" ? new Set(startsOfStatements(all)) : undefined;
    const words = all.filter(({ depth }) => depth === 0);
    const gaps: Gap[] = [];
    let list = first;
    let isHead = false;
    /** Whether the next statement belongs to an IF or WHILE. */
    let isBranch = false;
    for (const [index, { key, start, end }] of words.entries()) {
        const before = words[index - 1]?.key ?? "";
        if (starts?.has(start)) {
            if (!isBranch && before !== "ELSE" && tSqlVerbs.test(key)) {
                gaps.push({ at: start, list });
            }
            isBranch = /^(?:IF|WHILE)$/.test(key);
        } else if (!starts && key === ";") {
            gaps.push({ at: end, list });
        }
        const endsHead: boolean = key === "DECLARE" || (isHead && /^(?:AS|IS)$/.test(key) && before !== "SELF");
        isHead = beginsRoutine.test(key) || (isHead && key !== ";" && !endsHead);
        if (key === "BEGIN" && list.declares) {
            list = { around: list.around, declares: false };
        } else if (openedBy(words, index, engine)) {
            list = { around: list, declares: false };
            isBranch = false;
        } else if (engine === "oracle" && endsHead) {
            list = { around: list, declares: true };
        } else if (endsBlock(words, index)) {
            list = list.around ?? { around: undefined, declares: false };
        } else if (!starts && startsList.test(key)) {
            list = { ...list };
        }
    }
    return { gaps, last: list };
}

/** In characters: how much is read again before and after a change. */
const beside = 2000;

/** Finds the places between the statements of a long text. After a change, only the statements around it are read again. */
export class GapFinder {
    /** Whether all blocks of the last text are complete. */
    public isComplete = true;
    private readonly engine: EngineId;
    private text = "";
    private gaps: readonly Gap[] = [];

    public constructor(engine: EngineId) {
        this.engine = engine;
    }

    public gapsIn(text: string): readonly Gap[] {
        if (text !== this.text) {
            this.gaps = this.changed(text) ?? this.read(text);
            this.text = text;
        }
        return this.gaps;
    }

    private read(text: string): Gap[] {
        const start = { at: 0, list: { around: undefined, declares: false } };
        const { gaps, last } = gapsBetween(text, this.engine, start, text.length);
        this.isComplete = last === start.list;
        return gaps;
    }

    /** Reads the statements again that contain a change, between two places with the same list. */
    private changed(text: string): Gap[] | undefined {
        const { gaps } = this;
        const { first, last } = commonEnds(this.text, text);
        const by = text.length - this.text.length;
        const nextIn = new Map<List, number>();
        for (let index = gaps.length - 1; index >= 0 && gaps[index]!.at > this.text.length - last + beside; index--) {
            nextIn.set(gaps[index]!.list, index);
        }
        const begin = gaps.findLastIndex(({ at, list }) => at < first - beside && nextIn.has(list));
        const from = gaps[begin];
        if (!from) {
            return undefined;
        }
        const next = nextIn.get(from.list)!;
        const to = gaps[next]!.at + by;
        // In T-SQL, a place is recognized by the word behind it.
        const end = this.engine === "mssql" ? to + 1 : to;
        const read = unclosedIn(text.slice(from.at, to), this.engine) ? [] : gapsBetween(text, this.engine, from, end).gaps;
        return read.some(({ at, list }) => at === to && list === from.list)
            ? [
                  ...gaps.slice(0, begin + 1),
                  ...read.filter(({ at }) => from.at < at && at < to),
                  ...gaps.slice(next).map(({ at, list }) => ({ at: at + by, list })),
              ]
            : undefined;
    }
}
