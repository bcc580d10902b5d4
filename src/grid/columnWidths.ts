import { shownText } from "./cellText.ts";
import type { GridModel } from "./gridModel.ts";

/** Wider than this (pixels) a column gets by hand only. */
const widest = 280;
const padding = 17;
/** In a title, for the sign of its order and the button of its menu. */
const signs = 16;
const cellsMeasured = 20_000;
const mostRows = 200;
/** Of each column's values only the longest are measured, fewer where there are many columns. */
const textsMeasured = 3000;

/** Makes columns as wide as their titles and the values of the rows from `firstRow` on. */
export async function fitColumns(model: GridModel, places: readonly number[], firstRow: number, font: string): Promise<void> {
    const { columns, source, shownRows, savedRowCount } = model;
    const wanted = places.map((place) => columns.order[place]!);
    const from = wanted.reduce((one, other) => Math.min(one, other), Infinity);
    const end = wanted.reduce((one, other) => Math.max(one, other), 0) + 1;
    const most = Math.max(10, Math.min(mostRows, Math.floor(cellsMeasured / (end - from))));
    const count = Math.min(most, savedRowCount - firstRow);
    const { rows } = count > 0 ? await shownRows.rows(firstRow, count, from, end) : { rows: [] };
    const context = document.createElement("canvas").getContext("2d")!;
    const longest = Math.max(3, Math.floor(textsMeasured / places.length));
    const measure = (text: string): number => context.measureText(text).width;

    context.font = `600 ${font}`;
    const titles = wanted.map((column) => measure(source.columns[column]!.name) + signs);
    context.font = font;
    const widths = wanted.map((column, at) => {
        const texts = rows.map((row) => shownText(row[column - from]!, widest, false));
        const longestTexts = texts.toSorted((one, other) => other.length - one.length).slice(0, longest);
        // All digits are drawn as wide as a 0.
        return Math.min(
            widest,
            Math.ceil(Math.max(titles[at]!, ...longestTexts.map((text) => measure(text.replaceAll(/\d/g, "0")))) + padding),
        );
    });
    columns.setWidths(new Map(places.map((place, at) => [place, widths[at]!])));
    model.changed();
}
