import type { ResultColumn } from "../../backend/sessions/engineSession.ts";
import type { TileRows } from "./tileReadings.ts";

export interface Series {
    name: string;
    /** Null is a gap. */
    values: (number | null)[];
    /** The values with all their digits. */
    texts: (string | null)[];
}

export interface ChartData {
    /** Lines are drawn over times and numbers, and bars over names. */
    form: "lines" | "bars";
    labels: string[];
    series: Series[];
}

/** More series couldn't be told apart. */
export const mostSeries = 6;

const isNumeric = ({ kind }: ResultColumn): boolean => kind === "integer" || kind === "number";
const isTime = ({ kind }: ResultColumn): boolean => kind === "date" || kind === "time" || kind === "timestamp" || kind === "instant";

/** "2026-04", "2026-W15" and "2026-04-03" are times, whatever their column's type. */
const looksLikeTime = (label: string): boolean => /^\d{4}-(?:\d\d|W\d\d|Q\d)\b/.test(label);

/** Converts rows to a chart: the first column without numbers contains the labels, and every column with numbers is a series. */
export function chartData({ columns, rows }: Pick<TileRows, "columns" | "rows">): ChartData | undefined {
    const numbers = columns.flatMap((column, at) => (isNumeric(column) ? [at] : []));
    const named = columns.findIndex((column) => !isNumeric(column));
    const label = named >= 0 ? named : numbers.length > 1 ? numbers[0]! : -1;
    const shown = numbers.filter((at) => at !== label).slice(0, mostSeries);
    if (shown.length === 0 || rows.length === 0) {
        return undefined;
    }
    const labels = rows.map((row, at) => (label < 0 ? String(at + 1) : (row[label] ?? "NULL")));
    const isNamed = label >= 0 && !isNumeric(columns[label]!) && !isTime(columns[label]!) && !labels.every(looksLikeTime);
    return {
        form: isNamed ? "bars" : "lines",
        labels,
        series: shown.map((at) => ({
            name: columns[at]!.name,
            texts: rows.map((row) => row[at] ?? null),
            values: rows.map((row) => (row[at] === null ? null : Number(row[at]))).map((value) => (Number.isFinite(value) ? value : null)),
        })),
    };
}
