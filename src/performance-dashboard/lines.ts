import type { SeriesId } from "../../backend/performance-dashboard/figures.ts";
import type { Point } from "../../backend/performance-dashboard/requests.ts";
import type { ChartPoint } from "../pieces/LineChart.tsx";

/** A longer way from one point to the next is a gap (ms): three beats, or three notes of the server's own. */
const gap = 16_000;
const gapOf: Partial<Record<SeriesId, number>> = { processor: 190_000 };

export interface Stretch {
    from: number;
    to: number;
}

/** The latest point at or before a moment that still counts for it. */
export const pointAt = (line: readonly Point[], series: SeriesId, at: number): Point | undefined => {
    const point = line.findLast(([time]) => time <= at);
    return point && at - point[0] <= (gapOf[series] ?? gap) ? point : undefined;
};

/** What of a line lies within a time, without what wasn't read. */
export function stretchesOf(line: readonly Point[], series: SeriesId, { from, to }: Stretch): ChartPoint[][] {
    const stretches: ChartPoint[][] = [];
    let before = -Infinity;
    for (const [at, value] of line) {
        if (at >= from) {
            if (at - before > (gapOf[series] ?? gap)) {
                stretches.push([]);
            }
            stretches.at(-1)!.push([(at - from) / (to - from), value]);
            before = at;
        }
    }
    return stretches;
}
