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

/** Queries for the latest days often return the newest first, but a line over times or numbers runs from left to right. */
function inOrder(rows: TileRows["rows"], column: number, isNumber: boolean): TileRows["rows"] {
    const placeOf = (row: (string | null)[]): string | number => (isNumber ? Number(row[column]) : (row[column] ?? ""));
    return rows.toSorted((one, other) => Number(placeOf(one) > placeOf(other)) - Number(placeOf(one) < placeOf(other)));
}

/** Returns where each label of a line is, from 0 to 1, so that missing days leave a gap. Without numbers or dates, the distances are equal. */
export function placesOf(labels: readonly string[]): number[] {
    const isNumber = labels.every((label) => Number.isFinite(Number(label)));
    const values = labels.map((label) => (isNumber ? Number(label) : Date.parse(label)));
    const [first, last] = [values[0]!, values.at(-1)!];
    const isRising = last > first && values.every((value, at) => at === 0 || value >= values[at - 1]!);
    return isRising ? values.map((value) => (value - first) / (last - first)) : labels.map((_, at) => at / Math.max(1, labels.length - 1));
}

/** Converts rows to a chart: the first column without numbers contains the labels, and every column with numbers is a series. */
export function chartData({ columns, rows: found }: Pick<TileRows, "columns" | "rows">): ChartData | undefined {
    const numbers = columns.flatMap((column, at) => (isNumeric(column) ? [at] : []));
    const named = columns.findIndex((column) => !isNumeric(column));
    const label = named >= 0 ? named : numbers.length > 1 ? numbers[0]! : -1;
    const shown = numbers.filter((at) => at !== label).slice(0, mostSeries);
    if (shown.length === 0 || found.length === 0) {
        return undefined;
    }
    const isByNumber = label >= 0 && isNumeric(columns[label]!);
    const isByTime = label >= 0 && found.every((row) => looksLikeTime(row[label] ?? ""));
    const isNamed = label >= 0 && !isByNumber && !isByTime && !isTime(columns[label]!);
    const rows = isByNumber || isByTime ? inOrder(found, label, isByNumber) : found;
    return {
        form: isNamed ? "bars" : "lines",
        labels: rows.map((row, at) => (label < 0 ? String(at + 1) : (row[label] ?? "NULL"))),
        series: shown.map((at) => ({
            name: columns[at]!.name,
            texts: rows.map((row) => row[at] ?? null),
            values: rows.map((row) => (row[at] === null ? null : Number(row[at]))).map((value) => (Number.isFinite(value) ? value : null)),
        })),
    };
}
