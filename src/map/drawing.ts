import type { Shape } from "./shapes.ts";

/** The visible part of the map: its top left corner in map units, and the pixels per unit. */
export interface View {
    x: number;
    y: number;
    scale: number;
}

export interface Paint {
    fill: string;
    line: string;
    /** In pixels, like all sizes below. */
    lineWidth: number;
    /** The smallest size in which a shape is drawn. */
    least: number;
    pointSize: number;
}

/** Lines are clipped this far outside the visible area (pixels), so that their ends can't be seen. */
const margin = 12;

/** Clips a ring or line at one edge of the picture. Where a ring leaves the picture, it follows the edge. */
function cutAt(points: Float64Array, axis: 0 | 1, edge: number, side: 1 | -1, isRing: boolean): Float64Array {
    const kept = new Float64Array(points.length * 2 + 4);
    let count = 0;
    let before = isRing ? points.length - 2 : 0;
    for (let at = 0; at < points.length; before = at, at += 2) {
        const [from, to] = [(points[before + axis]! - edge) * side, (points[at + axis]! - edge) * side];
        if (from >= 0 !== to >= 0) {
            const share = from / (from - to);
            kept[count] = points[before]! + (points[at]! - points[before]!) * share;
            kept[count + 1] = points[before + 1]! + (points[at + 1]! - points[before + 1]!) * share;
            kept[count + axis] = edge;
            count += 2;
        }
        if (to >= 0) {
            kept[count] = points[at]!;
            kept[count + 1] = points[at + 1]!;
            count += 2;
        }
    }
    return kept.subarray(0, count);
}

/** The canvas draws coordinates far outside its edges inaccurately, so shapes are clipped first. */
function cutToSight(points: Float64Array, width: number, height: number, isRing: boolean): Float64Array {
    let kept = cutAt(points, 0, -margin, 1, isRing);
    kept = cutAt(kept, 0, width + margin, -1, isRing);
    kept = cutAt(kept, 1, -margin, 1, isRing);
    return cutAt(kept, 1, height + margin, -1, isRing);
}

function trace(context: OffscreenCanvasRenderingContext2D, points: Float64Array, isRing: boolean): void {
    let [lastX, lastY] = [Infinity, Infinity];
    for (let at = 0; at < points.length; at += 2) {
        const [x, y] = [points[at]!, points[at + 1]!];
        if (at === 0) {
            context.moveTo(x, y);
        } else if (Math.abs(x - lastX) + Math.abs(y - lastY) < 0.5 && at < points.length - 2) {
            // Points this close together only take time.
            continue;
        } else {
            context.lineTo(x, y);
        }
        [lastX, lastY] = [x, y];
    }
    if (isRing) {
        context.closePath();
    }
}

/** Draws the visible shapes. */
export function draw(context: OffscreenCanvasRenderingContext2D, shapes: readonly Shape[], view: View, paint: Paint): void {
    const { width, height } = context.canvas;
    const { x, y, scale } = view;
    const { fill, line, lineWidth, least, pointSize } = paint;
    /** Pixels that already have a dot. Another one would change nothing. */
    const dotted = new Uint8Array(width * height);
    context.lineWidth = lineWidth;
    context.lineJoin = "round";
    context.strokeStyle = line;
    context.fillStyle = line;
    const dot = (left: number, top: number, size: number): void => {
        const [column, row] = [Math.floor(left), Math.floor(top)];
        const isInSight = column >= 0 && row >= 0 && column < width && row < height;
        if (isInSight && dotted[row * width + column] === 0) {
            dotted[row * width + column] = 1;
            if (size > 3) {
                context.beginPath();
                context.arc(left, top, size / 2, 0, 2 * Math.PI);
                context.fill();
            } else {
                // Transparent enough for the land to show through thousands of them.
                context.globalAlpha = 0.6;
                context.fillRect(column, row, Math.ceil(lineWidth), Math.ceil(lineWidth));
                context.globalAlpha = 1;
            }
        }
    };
    for (const shape of shapes) {
        const { kind, parts } = shape;
        const left = (shape.left - x) * scale;
        const top = (shape.top - y) * scale;
        const right = (shape.right - x) * scale;
        const bottom = (shape.bottom - y) * scale;
        if (right < -margin || bottom < -margin || left > width + margin || top > height + margin) {
            continue;
        }
        if (kind === "point") {
            for (const part of parts) {
                for (let at = 0; at < part.length; at += 2) {
                    dot((part[at]! - x) * scale, (part[at + 1]! - y) * scale, pointSize);
                }
            }
        } else if (right - left < least && bottom - top < least) {
            dot((left + right) / 2, (top + bottom) / 2, least);
        } else {
            const isRing = kind === "area";
            const isCut = left < -margin || top < -margin || right > width + margin || bottom > height + margin;
            // Each shape gets its own path. A single path for all shapes would take minutes, and have holes where two overlap.
            context.beginPath();
            for (const part of parts) {
                const points = new Float64Array(part.length);
                for (let at = 0; at < part.length; at += 2) {
                    points[at] = (part[at]! - x) * scale;
                    points[at + 1] = (part[at + 1]! - y) * scale;
                }
                trace(context, isCut ? cutToSight(points, width, height, isRing) : points, isRing);
            }
            if (isRing) {
                context.fillStyle = fill;
                context.fill("evenodd");
                context.fillStyle = line;
            }
            context.stroke();
        }
    }
}

/** In pixels. */
const textHeight = 14;
/** At most this many labels are tried per picture, and at most this many are drawn. */
const [mostTried, mostLabels] = [1500, 400];

/** A point inside an area: the middle of its widest stretch at half its height. `width` is the width of that stretch. */
function middleOf({ parts, top, bottom, left, right, kind }: Shape): { x: number; y: number; width: number } {
    const y = (top + bottom) / 2;
    if (kind === "area") {
        const crossings: number[] = [];
        for (const part of parts) {
            for (let at = 0, before = part.length - 2; at < part.length; before = at, at += 2) {
                const [ax, ay, bx, by] = [part[at]!, part[at + 1]!, part[before]!, part[before + 1]!];
                if (ay > y !== by > y) {
                    crossings.push(((bx - ax) * (y - ay)) / (by - ay) + ax);
                }
            }
        }
        crossings.sort((one, other) => one - other);
        let best = { x: (left + right) / 2, y, width: 0 };
        for (let at = 0; at + 1 < crossings.length; at += 2) {
            const width = crossings[at + 1]! - crossings[at]!;
            best = width > best.width ? { x: crossings[at]! + width / 2, y, width } : best;
        }
        return best;
    }
    const part = parts[0]!;
    const half = Math.floor(part.length / 4) * 2;
    return { x: part[half]!, y: part[half + 1]!, width: 0 };
}

interface Lettering {
    font: string;
    colour: string;
    /** The colour around the letters, which keeps them legible on top of lines. */
    halo: string;
    /** Picture pixels per window pixel. */
    ratio: number;
}

/** Writes names on shapes with enough room, largest first. Shapes in `isFirst` are always named. */
export function drawLabels(
    context: OffscreenCanvasRenderingContext2D,
    shapes: readonly Shape[],
    labels: readonly (string | undefined)[],
    { x, y, scale }: View,
    { font, colour, halo, ratio }: Lettering,
    isFirst: (row: number) => boolean,
): void {
    const { width, height } = context.canvas;
    const candidates: { shape: Shape; size: number }[] = [];
    for (const shape of shapes) {
        const across = (shape.right - shape.left) * scale;
        const down = (shape.bottom - shape.top) * scale;
        const isChosen = isFirst(shape.row);
        const isInSight =
            (shape.right - x) * scale > 0
            && (shape.bottom - y) * scale > 0
            && (shape.left - x) * scale < width
            && (shape.top - y) * scale < height;
        const hasRoom = shape.kind === "point" || (across > 20 * ratio && (shape.kind === "line" || down > textHeight * ratio));
        if (isInSight && (hasRoom || isChosen) && labels[shape.row]) {
            candidates.push({ shape, size: isChosen ? Infinity : across * down });
        }
    }
    if (candidates.length > mostTried * 10) {
        // With this many shapes, single ones can't be distinguished.
        return;
    }
    context.font = font;
    context.textBaseline = "middle";
    context.lineJoin = "round";
    context.lineWidth = 3 * ratio;
    const named = new Set<number>();
    const taken: { left: number; top: number; right: number; bottom: number }[] = [];
    for (const { shape, size } of candidates.toSorted((one, other) => other.size - one.size).slice(0, mostTried)) {
        const label = labels[shape.row]!;
        if (named.has(shape.row)) {
            continue;
        }
        const middle = middleOf(shape);
        const needed = context.measureText(label).width;
        const isInside = shape.kind === "area" && middle.width * scale >= needed;
        if (shape.kind === "area" && !isInside && size < Infinity) {
            continue;
        }
        const place = (middle.x - x) * scale;
        const isAtEdge = place + needed + 8 * ratio > width;
        const left = place + (isInside ? -needed / 2 : isAtEdge ? -needed - 8 * ratio : 8 * ratio);
        const top = (middle.y - y) * scale - (textHeight * ratio) / 2;
        const box = { left: left - 2 * ratio, top, right: left + needed + 2 * ratio, bottom: top + textHeight * ratio };
        if (taken.some((other) => box.left < other.right && box.right > other.left && box.top < other.bottom && box.bottom > other.top)) {
            continue;
        }
        taken.push(box);
        named.add(shape.row);
        context.strokeStyle = halo;
        context.strokeText(label, left, top + (textHeight * ratio) / 2);
        context.fillStyle = colour;
        context.fillText(label, left, top + (textHeight * ratio) / 2);
        if (taken.length === mostLabels) {
            break;
        }
    }
}
