import { memo, useState, type PointerEvent, type ReactNode } from "react";
import "./lineChart.css";

/** The distance from the left, from 0 to 1, and the value. */
export type ChartPoint = readonly [place: number, value: number];

export interface ChartLine {
    name: string;
    /** The line has a gap between two stretches. */
    stretches: readonly (readonly ChartPoint[])[];
}

interface Props {
    lines: readonly ChartLine[];
    /** The values at the upper and lower edge. */
    top: number;
    bottom?: number;
    /** The label at the upper edge. */
    scale: string;
    /** The labels below the left and right ends. */
    ends: [left: string | undefined, right?: string];
    /** The text for screen readers. */
    label: string;
    /** Returns the name of a place and its values as text. */
    read: (place: number) => { at: string | undefined; values: string };
    /** Returns the nearest place that has values. */
    nearest?: (place: number) => number;
    /** For charts that highlight the same place together. */
    pointed?: number | undefined;
    point?: (place: number | undefined) => void;
    /** Shown above the chart. */
    children?: ReactNode;
}

/** There is no room for more names next to the scale. */
const mostBesideScale = 2;

/** The colours of the lines. The first one is the theme's accent. */
export const colourOf = (line: number): string => `var(--series-${line + 1})`;

const x = (place: number): string => (place * 100).toFixed(2);

const Lines = memo(({ lines, top, bottom = 0 }: Pick<Props, "lines" | "top" | "bottom">): ReactNode => {
    const y = (value: number): string => (((top - value) / (top - bottom || 1)) * 100).toFixed(2);
    return lines.map(({ name, stretches }, index) =>
        stretches.map((stretch, part) => {
            const points = (stretch.length === 1 ? [stretch[0]!, stretch[0]!] : stretch)
                .map(([place, value]) => `${x(place)},${y(value)}`)
                .join(" ");
            return (
                <g key={`${name} ${part}`} style={{ color: colourOf(index) }} data-line={index}>
                    {lines.length === 1 && <polygon points={`${x(stretch[0]![0])},${y(0)} ${points} ${x(stretch.at(-1)![0])},${y(0)}`} />}
                    <polyline points={points} data-single={stretch.length === 1 || undefined} />
                </g>
            );
        }),
    );
});

const Legend = ({ lines }: Pick<Props, "lines">): ReactNode => (
    <span className="legend">
        {lines.map(({ name }, index) => (
            <span key={name}>
                <i style={{ color: colourOf(index) }} data-line={index} />
                {name}
            </span>
        ))}
    </span>
);

const asPointed = (place: number): number => place;

/** Lines over time or numbers. Pointing at a place shows its values. */
export function LineChart({ children, lines, top, bottom, scale, ends, label, read, nearest = asPointed, ...shared }: Props): ReactNode {
    const [own, setOwn] = useState<number>();
    const { pointed = own, point = setOwn } = shared;
    const reading = pointed === undefined ? undefined : read(pointed);
    const isLegendBelow = lines.length > mostBesideScale;
    const move = ({ clientX, currentTarget }: PointerEvent): void => {
        const { left, width } = currentTarget.getBoundingClientRect();
        point(nearest(Math.max(0, Math.min(1, (clientX - left) / width))));
    };
    return (
        <figure className="chart" role="img" aria-label={label}>
            {children}
            <small className="scale">
                {scale}
                {reading ? <span>{reading.values}</span> : lines.length > 1 && !isLegendBelow && <Legend lines={lines} />}
            </small>
            <svg viewBox="0 0 100 100" preserveAspectRatio="none" onPointerMove={move} onPointerLeave={() => point(undefined)}>
                <Lines lines={lines} top={top} bottom={bottom} />
                {pointed !== undefined && <line x1={pointed * 100} x2={pointed * 100} y1="0" y2="100" />}
            </svg>
            <small className="ends">
                <span>{ends[0]}</span>
                {reading && <b>{reading.at}</b>}
                <span>{ends[1]}</span>
            </small>
            {isLegendBelow && (
                <small>
                    <Legend lines={lines} />
                </small>
            )}
        </figure>
    );
}
