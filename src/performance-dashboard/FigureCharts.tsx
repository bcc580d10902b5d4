/*
 * Draws a group of line charts that share one pointed moment. FigureCharts holds that moment and
 * hands it to each chart with its setter, so pointing in one chart highlights the same time in all
 * of them. Each chart converts between moments in ms and LineChart's places from 0 to 1.
 */
import { useMemo, useState, type ReactNode } from "react";
import type { Figure, SeriesId } from "../../backend/performance-dashboard/figures.ts";
import type { PerformanceNews } from "../../backend/performance-dashboard/requests.ts";
import { LineChart, type ChartLine } from "../pieces/LineChart.tsx";
import { pointAt, stretchesOf, type Stretch } from "./lines.ts";
import { clock, scaleOf, valueText } from "./values.ts";

interface Props {
    figure: Figure;
    points: NonNullable<PerformanceNews["points"]>;
    /**
     * Both ends are moments in ms. They must differ, because places are computed by dividing by
     * their distance.
     */
    shown: Stretch;
    /** The moment that is highlighted in all charts. */
    pointed: number | undefined;
    point: (at: number | undefined) => void;
}

function FigureChart({ figure, points, shown, pointed, point }: Props): ReactNode {
    const { title, unit, explanation } = figure;
    // The order of the entries matters: the first series supplies the caption's value unless the
    // figure is summed.
    const series = Object.entries(figure.series) as [SeriesId, string][];
    const { from, to } = shown;
    const lines = useMemo(
        () => series.map(([id, name]): ChartLine => ({ name, stretches: stretchesOf(points[id] ?? [], id, { from, to }) })),
        // oxlint-disable-next-line react-hooks/exhaustive-deps -- the figure's own series never change
        [figure, points, from, to],
    );
    // Starts from 0, so a chart without points gets a finite maximum. It is recomputed only when
    // the lines change, not whenever the pointed moment moves.
    const largest = useMemo(() => Math.max(0, ...lines.flatMap(({ stretches }) => stretches.flat().map(([, value]) => value))), [lines]);
    const top = scaleOf(unit, largest);
    const write = valueText[unit];
    const valuesAt = (at: number): string =>
        series
            .flatMap(([id, name]) => {
                // A series with no point that counts for this moment is left out. If that is true
                // of all of them, the text is "not read".
                const value = pointAt(points[id] ?? [], id, at)?.[1];
                return value === undefined ? [] : [`${series.length > 1 ? `${name} ` : ""}${write(value)}`];
            })
            .join(", ") || "not read";
    // A summed figure adds up its series: latest values of 30 and 12 give 42. Series without a
    // current point are dropped, so the list can be empty, and the caption checks its length
    // because reduce without a start value throws on an empty list.
    const latest = (figure.isSummed ? series : series.slice(0, 1)).flatMap(([id]) => pointAt(points[id] ?? [], id, to)?.[1] ?? []);
    return (
        <LineChart
            lines={lines}
            top={top}
            scale={write(top)}
            ends={[clock(from), "now"]}
            label={`${title}: now ${valuesAt(to)}. ${explanation}`}
            read={(place) => {
                // The inverse of the conversion for `pointed` below. Changing one without the
                // other would shift the highlight away from the pointer.
                const at = from + place * (to - from);
                return { at: clock(at, true), values: valuesAt(at) };
            }}
            pointed={pointed === undefined ? undefined : (pointed - from) / (to - from)}
            point={(place) => point(place === undefined ? undefined : from + place * (to - from))}
        >
            <figcaption data-hint={explanation}>
                {title}
                {latest.length > 0 && <strong>{write(latest.reduce((sum, value) => sum + value))}</strong>}
            </figcaption>
        </LineChart>
    );
}

/** Charts that highlight the same moment. */
export function FigureCharts({ figures, ...shared }: { figures: Figure[] } & Pick<Props, "points" | "shown">): ReactNode {
    // Stored as a moment, not as a place. Undefined means that no chart is pointed at.
    const [pointed, setPointed] = useState<number>();
    return (
        <div className="performance-charts">
            {figures.map((figure) => (
                <FigureChart key={figure.title} {...shared} figure={figure} pointed={pointed} point={setPointed} />
            ))}
        </div>
    );
}
