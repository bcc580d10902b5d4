import type { ReactNode } from "react";
import { colourOf, LineChart, type ChartLine, type ChartPoint } from "../pieces/LineChart.tsx";
import { roundBound } from "../pieces/roundBound.ts";
import type { ChartData, Series } from "./chartData.ts";

/** Further bars are summarised in a line. */
const mostBars = 12;

const lineOf = ({ name, values }: Series, last: number): ChartLine => {
    const stretches: ChartPoint[][] = [[]];
    for (const [at, value] of values.entries()) {
        if (value === null) {
            stretches.push([]);
        } else {
            stretches.at(-1)!.push([at / last, value]);
        }
    }
    return { name, stretches: stretches.filter((stretch) => stretch.length > 0) };
};

function Lines({ title, labels, series }: ChartData & { title: string }): ReactNode {
    const all = series.flatMap(({ values }) => values.filter((value) => value !== null));
    const top = roundBound(Math.max(0, ...all));
    const last = Math.max(1, labels.length - 1);
    const readingsAt = (at: number): string =>
        series.map(({ name, texts }) => `${series.length > 1 ? `${name} ` : ""}${texts[at] ?? "nothing"}`).join(", ");
    return (
        <LineChart
            lines={series.map((each) => lineOf(each, last))}
            top={top}
            bottom={roundBound(Math.min(0, ...all))}
            scale={top.toLocaleString("en")}
            ends={labels.length > 1 ? [labels[0], labels.at(-1)] : [labels[0]]}
            label={`${title}: ${readingsAt(labels.length - 1)} at ${labels.at(-1)}`}
            nearest={(place) => Math.min(labels.length - 1, Math.round(place * last)) / last}
            read={(place) => ({ at: labels[Math.round(place * last)], values: readingsAt(Math.round(place * last)) })}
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
