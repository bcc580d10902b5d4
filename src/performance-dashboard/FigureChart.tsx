/*
 * Draws one figure as a line chart with a caption that shows its latest value. The points of each
 * series are cut into stretches wherever readings are too far apart, so the chart shows a gap
 * instead of a line across it. LineChart works with places from 0 to 1, while the props use
 * moments in ms, so this component converts in both directions.
 */
import { useMemo, type ReactNode } from "react";
import type { Figure, SeriesId } from "../../backend/performance-dashboard/figures.ts";
import type { PerformanceNews, Point } from "../../backend/performance-dashboard/requests.ts";
import { LineChart, type ChartLine, type ChartPoint } from "../pieces/LineChart.tsx";
import { clock, scaleOf, valueText } from "./values.ts";

/** A longer way from one point to the next is a gap (ms): three beats, or three notes of the server's own. */
const gap = 16_000;
/**
 * Series that are read less often need a wider limit, or each of their points would stand alone.
 * Other series use `gap`.
 */
const gapOf: Partial<Record<SeriesId, number>> = { processor: 190_000 };

export interface Stretch {
    from: number;
    to: number;
}

/** The latest point at or before a moment that still counts for it. */
const pointAt = (line: readonly Point[], series: SeriesId, at: number): Point | undefined => {
    // findLast gives the latest point only if the points are in order of time.
    const point = line.findLast(([time]) => time <= at);
    // A point at 100,000 still counts at 116,000, as the distance is exactly 16,000, but not at
    // 116,001.
    return point && at - point[0] <= (gapOf[series] ?? gap) ? point : undefined;
};

function stretchesOf(line: readonly Point[], series: SeriesId, { from, to }: Stretch): ChartPoint[][] {
    const stretches: ChartPoint[][] = [];
    // The distance from -Infinity exceeds any limit, so the first shown point opens a stretch and
    // `at(-1)!` below has one to find.
    let before = -Infinity;
    for (const [at, value] of line) {
        if (at >= from) {
            // With points at 5,000, 10,000 and 30,000, the last is 20,000 after its predecessor
            // and opens a second stretch.
            if (at - before > (gapOf[series] ?? gap)) {
                stretches.push([]);
            }
            // From 0 to 300,000, a point at 30,000 lands at place 0.1. `to` must be later than
            // `from`, or this divides by zero.
            stretches.at(-1)!.push([(at - from) / (to - from), value]);
            before = at;
        }
    }
    return stretches;
}

interface Props {
    figure: Figure;
    points: NonNullable<PerformanceNews["points"]>;
    shown: Stretch;
    /** The moment that all charts point to. */
    pointed: number | undefined;
    point: (at: number | undefined) => void;
}

export function FigureChart({ figure, points, shown, pointed, point }: Props): ReactNode {
    const { title, unit, explanation } = figure;
    const series = Object.entries(figure.series) as [SeriesId, string][];
    const { from, to } = shown;
    const lines = useMemo(
        () => series.map(([id, name]): ChartLine => ({ name, stretches: stretchesOf(points[id] ?? [], id, { from, to }) })),
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- the figure's own series never change
        [figure, points, from, to],
    );
    // The 0 keeps the maximum finite when there are no points.
    const top = scaleOf(unit, Math.max(0, ...lines.flatMap(({ stretches }) => stretches.flat().map(([, value]) => value))));
    const write = valueText[unit];
    const valuesAt = (at: number): string =>
        series
            .flatMap(([id, name]) => {
                const value = pointAt(points[id] ?? [], id, at)?.[1];
                // Names are written only if there are several series to tell apart.
                return value === undefined ? [] : [`${series.length > 1 ? `${name} ` : ""}${write(value)}`];
            })
            .join(", ") || "not read";
    // The caption shows the first series only, so a figure needs at least one.
    const [main] = series[0]!;
    const latest = pointAt(points[main] ?? [], main, to);
    return (
        <LineChart
            lines={lines}
            top={top}
            scale={write(top)}
            ends={[clock(from), "now"]}
            label={`${title}: now ${valuesAt(to)}. ${explanation}`}
            read={(place) => {
                // Turns a place into a moment: halfway from 600,000 to 900,000 is 750,000.
                const at = from + place * (to - from);
                return { at: clock(at, true), values: valuesAt(at) };
            }}
            pointed={pointed === undefined ? undefined : (pointed - from) / (to - from)}
            point={(place) => point(place === undefined ? undefined : from + place * (to - from))}
        >
            <figcaption data-hint={explanation}>
                {title}
                {latest && <strong>{write(latest[1])}</strong>}
            </figcaption>
        </LineChart>
    );
}
