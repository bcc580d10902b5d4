import { useState, type PointerEvent, type ReactNode } from "react";
import { roundBound, type ChartData, type Series } from "./chartData.ts";

/** More bars are summed up in a line. */
const mostBars = 12;

/** The colours of the series, the first of which is the theme's own. */
const colourOf = (series: number): string => `var(--series-${series + 1})`;

/** Stretches without a gap, as SVG writes points. */
function linesOf(values: Series["values"], x: (at: number) => number, y: (value: number) => number): string[] {
    const lines: string[][] = [[]];
    for (const [at, value] of values.entries()) {
        if (value === null) {
            lines.push([]);
        } else {
            lines.at(-1)!.push(`${x(at).toFixed(2)},${y(value).toFixed(2)}`);
        }
    }
    return lines.filter((line) => line.length > 0).map((line) => (line.length === 1 ? `${line[0]} ${line[0]}` : line.join(" ")));
}

function Lines({ title, labels, series }: ChartData & { title: string }): ReactNode {
    const [pointed, setPointed] = useState<number>();
    const all = series.flatMap(({ values }) => values.filter((value) => value !== null));
    const top = roundBound(Math.max(0, ...all));
    const bottom = roundBound(Math.min(0, ...all));
    const last = Math.max(1, labels.length - 1);
    const x = (at: number): number => (at / last) * 100;
    const y = (value: number): number => ((top - value) / (top - bottom || 1)) * 100;
    const point = (event: PointerEvent): void => {
        const { left, width } = event.currentTarget.getBoundingClientRect();
        setPointed(Math.max(0, Math.min(labels.length - 1, Math.round(((event.clientX - left) / width) * last))));
    };
    const at = pointed ?? labels.length - 1;
    const readings = series.map(({ name, values }) => `${series.length > 1 ? `${name} ` : ""}${values[at] ?? "nothing"}`);
    return (
        <figure className="chart" role="img" aria-label={`${title}: ${readings.join(", ")} at ${labels[at]}`}>
            <small className="scale">
                {top.toLocaleString("en")}
                {pointed !== undefined && (
                    <span>
                        {labels[at]}: {readings.join(", ")}
                    </span>
                )}
            </small>
            <svg viewBox="0 0 100 100" preserveAspectRatio="none" onPointerMove={point} onPointerLeave={() => setPointed(undefined)}>
                {series.map(({ name, values }, index) =>
                    linesOf(values, x, y).map((points, part) => (
                        <g key={`${name} ${part}`} style={{ color: colourOf(index) }}>
                            {series.length === 1 && (
                                <polygon
                                    points={`${points.split(",")[0]},${y(0)} ${points} ${points.split(" ").at(-1)!.split(",")[0]},${y(0)}`}
                                />
                            )}
                            <polyline points={points} />
                        </g>
                    )),
                )}
                {pointed !== undefined && <line x1={x(at)} x2={x(at)} y1="0" y2="100" />}
            </svg>
            <small className="ends">
                <span>{labels[0]}</span>
                {labels.length > 1 && <span>{labels.at(-1)}</span>}
            </small>
            {series.length > 1 && (
                <small className="legend">
                    {series.map(({ name }, index) => (
                        <span key={name}>
                            <i style={{ background: colourOf(index) }} />
                            {name}
                        </span>
                    ))}
                </small>
            )}
        </figure>
    );
}

/** A table with drawn bars: it reads aloud, copies as a table, and has room for long names. */
function Bars({ title, labels, series }: ChartData & { title: string }): ReactNode {
    const most = Math.max(...series.flatMap(({ values }) => values.map((value) => Math.abs(value ?? 0))), Number.MIN_VALUE);
    return (
        <table className="bars selectable" aria-label={title}>
            <tbody>
                {labels.slice(0, mostBars).map((label, at) => (
                    <tr key={at}>
                        <th scope="row">{label}</th>
                        <td>
                            {series.map(({ name, values }, index) => (
                                <i
                                    key={name}
                                    style={{ width: `${(Math.abs(values[at] ?? 0) / most) * 100}%`, background: colourOf(index) }}
                                    data-negative={(values[at] ?? 0) < 0 || undefined}
                                />
                            ))}
                        </td>
                        <td>{series.map(({ values }) => values[at] ?? "NULL").join(", ")}</td>
                    </tr>
                ))}
            </tbody>
            {labels.length > mostBars && <caption>and {labels.length - mostBars} more</caption>}
        </table>
    );
}

export const Chart = (props: ChartData & { title: string }): ReactNode =>
    props.form === "bars" ? <Bars {...props} /> : <Lines {...props} />;
