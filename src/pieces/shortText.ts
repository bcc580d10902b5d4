/**
 * Cuts a text to a pixel width by a binary search for the longest beginning that fits with an
 * ellipsis, measured on a canvas and cached by font and text.
 */
const measuring = new OffscreenCanvas(1, 1).getContext("2d")!;
const widths = new Map<string, number>();

function widthOf(text: string, font: string): number {
    const key = `${font} ${text}`;
    let width = widths.get(key);
    if (width === undefined) {
        // Emptying the whole map bounds its memory, and dropped texts are just measured again.
        if (widths.size > 20_000) {
            widths.clear();
        }
        measuring.font = font;
        ({ width } = measuring.measureText(text));
        widths.set(key, width);
    }
    return width;
}

/** Shortens a text to a width, for drawings, where CSS can't do it. The sizes are in pixels. */
export function shortText(text: string, most: number, size = 13, weight = 400): string {
    const font = `${weight} ${size}px ${getComputedStyle(document.documentElement).fontFamily}`;
    if (widthOf(text, font) <= most) {
        return text;
    }
    // The initial upper bound is never tried, so at most 199 characters remain. If none fit, the
    // result is the ellipsis alone.
    let [fits, tooLong] = [0, Math.min(text.length, 200)];
    while (tooLong - fits > 1) {
        const middle = Math.floor((fits + tooLong) / 2);
        if (widthOf(`${text.slice(0, middle)}…`, font) <= most) {
            fits = middle;
        } else {
            tooLong = middle;
        }
    }
    return `${text.slice(0, fits).trimEnd()}…`;
}
