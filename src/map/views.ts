import { MAP_SIZE, type Bounds } from "../sridLadder.ts";
import type { View } from "./drawing.ts";

/** The area shown around a single point (in map units, which are degrees on earth). */
const aroundPoint = 10;
/** The proportion of the picture that the shapes fill when all of them are shown. */
const filled = 0.9;
/** The limits for zooming, in pixels per map unit. The earth is at least 100 pixels wide, and a pixel is at least one centimetre. */
const [smallest, largest] = [100 / MAP_SIZE, 1.1e7];

const middle = ({ left, top, right, bottom }: Bounds): [number, number] => [(left + right) / 2, (top + bottom) / 2];

const around = ([x, y]: [number, number], scale: number, width: number, height: number): View => ({
    scale,
    x: x - width / 2 / scale,
    y: y - height / 2 / scale,
});

/** Returns a view of all shapes, or of the entire map if there are none yet. */
export function fitted(bounds: Bounds, width: number, height: number): View {
    const half = MAP_SIZE / 2;
    const shown = bounds.right >= bounds.left ? bounds : { left: -half, top: -half, right: half, bottom: half };
    const [across, down] = [shown.right - shown.left, shown.bottom - shown.top];
    const isPoint = Math.max(across, down) < 1e-9;
    const scale = Math.min(width / (isPoint ? aroundPoint : across), height / (isPoint ? aroundPoint : down)) * filled;
    return around(middle(shown), Math.min(largest, scale), width, height);
}

/** Moves a view so that it shows a shape, and zooms out if the shape doesn't fit. */
export function revealed(view: View, bounds: Bounds, width: number, height: number): View {
    const { x, y, scale } = view;
    const [left, top, right, bottom] = [
        (bounds.left - x) * scale,
        (bounds.top - y) * scale,
        (bounds.right - x) * scale,
        (bounds.bottom - y) * scale,
    ];
    const isThere = right >= left;
    const isInSight = left < width * 0.95 && top < height * 0.95 && right > width * 0.05 && bottom > height * 0.05;
    return !isThere || isInSight ? view : around(middle(bounds), Math.min(scale, fitted(bounds, width, height).scale), width, height);
}

/** Zooms in or out around a point of the picture (pixels). */
export function zoomed({ x, y, scale }: View, left: number, top: number, factor: number): View {
    const next = Math.min(largest, Math.max(smallest, scale * factor));
    return { scale: next, x: x + left / scale - left / next, y: y + top / scale - top / next };
}
