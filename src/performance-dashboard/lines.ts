import type { SeriesId } from "../../backend/performance-dashboard/figures.ts";
import type { Point } from "../../backend/performance-dashboard/requests.ts";
import type { ChartPoint } from "../pieces/LineChart.tsx";

/** The distance (ms) between two points from which on there is a gap: three readings, or three of the server's own records. */
const gap = 16_000;
const gapOf: Partial<Record<SeriesId, number>> = { processor: 190_000 };

export interface Stretch {
    from: number;
    to: number;
}

/** The latest point at or before a moment, unless it is too old. */
export const pointAt = (line: readonly Point[], series: SeriesId, at: number): Point | undefined => {
    const point = line.findLast(([time]) => time <= at);
    return point && at - point[0] <= (gapOf[series] ?? gap) ? point : undefined;
};

/** The parts of a line within a period, split at gaps. */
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
