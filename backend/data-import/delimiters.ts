import { DelimitedReader } from "./delimitedReader.ts";
import { written, type FileRow, type RowTaker } from "./fileRow.ts";

const delimiters = [",", ";", "\t", "|"];
/** Enough rows to decide, and few enough to try each delimiter quickly. */
const mostRows = 200;
const mostText = 50_000;
/** A comma that belongs neither to a number such as "12,50" nor to a text such as "Smith, Ann". */
const separatingComma = /,(?!\s|(?<=\d,)\d)/;

/** Whether a quote after a backslash may not end its value. It does in "C:\". */
export function hasSlashedQuotes(text: string, delimiter: string): boolean {
    for (let at = text.indexOf('\\"'); at >= 0; at = text.indexOf('\\"', at + 2)) {
        const next = text.charAt(at + 2);
        if (next !== "" && !'"\r\n'.includes(next) && !text.startsWith(delimiter, at + 2)) {
            return true;
        }
    }
    return false;
}

/**
 * Returns the delimiter that gives most rows the same number of values, and more than one. If each line has one value, it is a delimiter
 * that no line contains.
 */
export function guessDelimiter(text: string): string {
    const start = text.slice(0, mostText);
    const score = (delimiter: string, hasSlashes: boolean): number => {
        const counts: number[] = [];
        const take: RowTaker = { row: (row) => isEmptyLine(row) || counts.push(row.count), broken: () => counts.push(0) };
        const reader = new DelimitedReader(delimiter, take, { hasSlashes });
        reader.write(start);
        if (start.length === text.length) {
            reader.end();
        }
        const looked = counts.slice(0, mostRows);
        const usual = usualCount(looked);
        return usual < 2 ? 0 : (looked.filter((count) => count === usual).length / looked.length) * Math.min(usual, 20) ** 0.25;
    };
    const scores = delimiters.map((delimiter) =>
        Math.max(score(delimiter, false), hasSlashedQuotes(start, delimiter) ? score(delimiter, true) : 0),
    );
    // A single column of prices may have a name without a comma above it.
    const mayBeOther = scores.some((score, at) => at > 0 && score > 0) || !/^.*,/.test(start);
    if (mayBeOther && !separatingComma.test(start)) {
        scores[0] = 0;
    }
    const best = Math.max(...scores);
    return best === 0 ? (delimiters.find((delimiter) => !text.includes(delimiter)) ?? ",") : delimiters[scores.indexOf(best)]!;
}

export const isEmptyLine = ({ count, how }: FileRow): boolean => count === 1 && how[0] === written.nothing;

/**
 * Returns the number of values per line: the one with the most values altogether, since a short table may follow a long list of notes.
 * `times` has the number of lines by their number of values.
 */
export function usualWidth(times: ReadonlyMap<number, number>): number {
    const all = [...times];
    const lines = all.reduce((sum, [, count]) => sum + count, 0);
    const [most = 1] = all.toSorted(([one, oneTimes], [other, otherTimes]) => other * otherTimes - one * oneTimes)[0] ?? [];
    return (times.get(1) ?? 0) * 2 > lines ? 1 : most;
}

/** Returns the most frequent count, and the largest if several are equally frequent. */
export function usualCount(counts: readonly number[]): number {
    const times = new Map<number, number>();
    counts.forEach((count) => times.set(count, (times.get(count) ?? 0) + 1));
    return [...times].toSorted(([one, oneTimes], [other, otherTimes]) => otherTimes - oneTimes || other - one)[0]?.[0] ?? 0;
}
