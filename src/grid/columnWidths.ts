import type { ValueKind } from "../../backend/sessions/engineSession.ts";
import { shownText } from "./cellText.ts";
import type { GridModel } from "./gridModel.ts";
import { shapeText } from "./shapeText.ts";

/** Enough for numbers of 38 digits (pixels). */
const widestNumber = 360;
const padding = 17;
/** Later rows may need a little more room than the first ones (pixels). */
const slack = 24;
/** Room in a title for the sort arrow and the menu button (pixels). */
const signs = 16;
const cellsMeasured = 20_000;
const mostRows = 200;
/** Room for the name that a value refers to, which arrives later (pixels). */
const roomForName = 150;
/** Columns of short numbers get some extra room, since a truncated number is misleading. */
const leastNumber = "0000000";
/** Only the longest values of each column are measured, and fewer of them if there are many columns. */
const textsMeasured = 3000;

export const isNumeric = (kind: ValueKind): boolean => kind === "integer" || kind === "number";
export const isTime = (kind: ValueKind): boolean => kind === "date" || kind === "time" || kind === "timestamp" || kind === "instant";

/** The width that a column needs to show this number in full. */
export const widthOfNumber = (text: string, digit: number): number => Math.min(widestNumber, Math.ceil(text.length * digit) + padding);

export function widthOfDigit(font: string): number {
    const context = document.createElement("canvas").getContext("2d")!;
    context.font = font;
    return context.measureText("0").width;
}

/**
 * Fits columns to their titles and to the values from `firstRow` on. Without a row it finishes synchronously. With `onlyCut`, columns whose
 * values all fit keep their widths.
 */
export async function fitColumns(
    model: GridModel,
    places: readonly number[],
    firstRow: number | null,
    font: string,
    onlyCut = false,
): Promise<void> {
    const { columns, source, shownRows, savedRowCount } = model;
    if (places.length === 0) {
        return;
    }
    const wanted = places.map((place) => columns.order[place]!);
    const from = wanted.reduce((one, other) => Math.min(one, other), Infinity);
    const end = wanted.reduce((one, other) => Math.max(one, other), 0) + 1;
    const most = Math.max(10, Math.min(mostRows, Math.floor(cellsMeasured / (end - from))));
    const count = firstRow === null ? 0 : Math.min(most, savedRowCount - firstRow);
    const { rows, cut } = count > 0 ? await shownRows.rows(firstRow!, count, from, end) : { rows: [], cut: [] };
    const context = document.createElement("canvas").getContext("2d")!;
    const longest = Math.max(3, Math.floor(textsMeasured / places.length));
    const measure = (text: string): number => context.measureText(text).width;

    const typeWidth = (column: number): number => (source.showsTypes ? measure(` ${source.columns[column]!.type}`) : 0);

    context.font = `600 ${font}`;
    const titles = wanted.map((column) => measure(source.columns[column]!.name) + signs + typeWidth(column));
    context.font = font;
    const widths = wanted.map((column, at) => {
        const isNumber = isNumeric(source.columns[column]!.kind);
        const lengths = new Map(cut.flatMap(([row, of, length]) => (of === column - from ? [[row, length]] : [])));
        const texts = rows.map((row, at) => {
            const value = row[column - from]!;
            const shape = value === null ? undefined : shapeText(source, column, value, lengths.get(at));
            // A changed cell shows its old value before the new one.
            const old = model.changeOf(firstRow! + at)?.before.get(column);
            const before = old === undefined ? "" : `${shownText(old, model.widest, false, source.nothing)}  `;
            return shape ? `${shape.name}  ${shape.size}` : before + shownText(value, model.widest, false, source.nothing);
        });
        const longestTexts = texts.toSorted((one, other) => other.length - one.length).slice(0, longest);
        // All digits are drawn as wide as a 0.
        const content = Math.max(measure(isNumber ? leastNumber : ""), ...longestTexts.map((text) => measure(text.replaceAll(/\d/g, "0"))));
        const later = !isNumber && savedRowCount > count ? slack : 0;
        const name = source.naming?.includes(wanted[at]!) ? roomForName : 0;
        const widthFor = (room: number): number =>
            Math.ceil(Math.min(isNumber ? widestNumber : model.widest, Math.max(titles[at]!, content + room + name) + padding));
        const now = columns.width(places[at]!);
        return onlyCut && widthFor(0) <= now ? now : widthFor(later);
    });
    columns.setWidths(new Map(places.map((place, at) => [place, widths[at]!])));
    model.changed();
}
