import type { ReactNode } from "react";
import { colourOf, LineChart, type ChartLine, type ChartPoint } from "../pieces/LineChart.tsx";
import { roundBound } from "../pieces/roundBound.ts";
import { placesOf, type ChartData, type Series } from "./chartData.ts";

/** Further bars are summarised in a line. */
const mostBars = 12;

const lineOf = ({ name, values }: Series, places: readonly number[]): ChartLine => {
    const stretches: ChartPoint[][] = [[]];
    for (const [at, value] of values.entries()) {
        if (value === null) {
            stretches.push([]);
        } else {
            stretches.at(-1)!.push([places[at]!, value]);
        }
    }
    return { name, stretches: stretches.filter((stretch) => stretch.length > 0) };
};

function Lines({ title, labels, series }: ChartData & { title: string }): ReactNode {
    const all = series.flatMap(({ values }) => values.filter((value) => value !== null));
    const [bottom, top] = [roundBound(Math.min(0, ...all)), roundBound(Math.max(0, ...all))];
    const scale = top.toLocaleString("en");
    const places = placesOf(labels);
    const nearestTo = (place: number): number =>
        places.reduce((best, other, at) => (Math.abs(other - place) < Math.abs(places[best]! - place) ? at : best), 0);
    const readingsAt = (at: number): string =>
        series.map(({ name, texts }) => `${series.length > 1 ? `${name} ` : ""}${texts[at] ?? "nothing"}`).join(", ");
    return (
        <LineChart
            lines={series.map((each) => lineOf(each, places))}
            top={top}
            bottom={bottom}
            scale={bottom < 0 ? `${bottom.toLocaleString("en")} to ${scale}` : scale}
            ends={labels.length > 1 ? [labels[0], labels.at(-1)] : [labels[0]]}
            label={`${title}: ${readingsAt(labels.length - 1)} at ${labels.at(-1)}`}
            nearest={(place) => places[nearestTo(place)]!}
            read={(place) => ({ at: labels[nearestTo(place)], values: readingsAt(nearestTo(place)) })}
        />
    );
}

/** A table with bars: it can be read aloud and copied as a table, and has room for long names. */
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
                        <td>{series.map(({ texts }) => texts[at] ?? "NULL").join(", ")}</td>
                    </tr>
                ))}
            </tbody>
            {labels.length > mostBars && <caption>and {labels.length - mostBars} more</caption>}
        </table>
    );
}

export const Chart = (props: ChartData & { title: string }): ReactNode =>
    props.form === "bars" ? <Bars {...props} /> : <Lines {...props} />;
