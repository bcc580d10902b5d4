import { GeometryError, makePosition, type Position } from "./geometry.ts";

/** Flatter arcs are treated as straight lines. The value is twice the area of the triangle divided by the square of its longest side. */
const collinearityTolerance = 1e-9;
/** In radians. A chord of this angle deviates from its arc by 1/3000 of the radius. */
const angleStep = Math.PI / 64;
const minPieces = 2;
const maxPieces = 128;

const fullTurn = 2 * Math.PI;

/** A million positions take about 100 MB. Each arc of 32 bytes can require 128 of them. */
const mostArcPositions = 1_000_000;

/** The positions that the arcs of one value may still use. */
export interface ArcAllowance {
    positions: number;
}

export const newArcAllowance = (): ArcAllowance => ({ positions: mostArcPositions });

export interface Circle {
    cx: number;
    cy: number;
    r: number;
}

interface Arc extends Circle {
    /** In radians, like `sweep`, which is positive counter-clockwise. */
    startAngle: number;
    sweep: number;
    /** The share of the sweep before the middle point. */
    middle: number;
}

/** Undefined if the points are collinear or coincide. */
export function circleThroughPoints(p1: Position, p2: Position, p3: Position): Circle | undefined {
    // Everything is relative to the first point. The squares of map coordinates are so large that centimetres would be lost.
    const [x1 = NaN, y1 = NaN] = p1;
    const [x2, y2] = offsetFrom(p1, p2);
    const [x3, y3] = offsetFrom(p1, p3);
    const doubleArea = x2 * y3 - y2 * x3;
    const longest = Math.max(Math.hypot(x2, y2), Math.hypot(x3, y3), Math.hypot(x3 - x2, y3 - y2));
    // Written this way so that NaN and overflow also return no circle.
    if (!(Math.abs(doubleArea) > collinearityTolerance * longest ** 2)) {
        return undefined;
    }
    const d2 = x2 ** 2 + y2 ** 2;
    const d3 = x3 ** 2 + y3 ** 2;
    const dx = (d2 * y3 - d3 * y2) / (2 * doubleArea);
    const dy = (d3 * x2 - d2 * x3) / (2 * doubleArea);
    const r = Math.hypot(dx, dy);
    return Number.isFinite(r) ? { cx: x1 + dx, cy: y1 + dy, r } : undefined;
}

/** Returns the start, points on the arc, and the end. If the three points make no circle, only the start and the end. */
export function densifyArc(start: Position, middle: Position, end: Position, allowance = newArcAllowance()): Position[] {
    const arc = arcThrough(start, middle, end);
    if (!arc) {
        return [start, end];
    }
    const pieces = Math.min(maxPieces, Math.max(minPieces, Math.ceil(Math.abs(arc.sweep) / angleStep)));
    allowance.positions -= pieces;
    if (allowance.positions < 0) {
        throw new GeometryError(
            `The arcs of this value need more than ${mostArcPositions} positions as straight lines. Let the server simplify it`,
        );
    }
    const ordinate = (i: number, share: number) =>
        i < Math.min(start.length, middle.length, end.length) ? interpolate(start[i]!, middle[i]!, end[i]!, arc.middle, share) : undefined;
    const positions = [start];
    for (let k = 1; k < pieces; k++) {
        const share = k / pieces;
        const [x, y] = pointOnArc(arc, share);
        positions.push(makePosition(x, y, ordinate(2, share), ordinate(3, share)));
    }
    positions.push(end);
    return positions;
}

/**
 * Three positions that end where they start form a full circle, and the middle position is opposite the start. This adds a quarter point on
 * each side.
 */
function withQuarters(positions: readonly Position[]): readonly Position[] {
    const [start = [], opposite = [], end = []] = positions;
    const [x, y] = offsetFrom(start, opposite);
    if (positions.length !== 3 || start[0] !== end[0] || start[1] !== end[1] || (x === 0 && y === 0)) {
        return positions;
    }
    const quarter = (side: 1 | -1): Position => [
        start[0]! + (x - side * y) / 2,
        start[1]! + (y + side * x) / 2,
        ...start.slice(2).map((ordinate, at) => (ordinate + opposite[at + 2]!) / 2),
    ];
    return [start, quarter(-1), opposite, quarter(1), end];
}

/** Positions 0, 1 and 2 form the first arc, and 2, 3 and 4 the next one. A last position without an arc is connected by a straight line. */
export function densifyCircularString(given: readonly Position[], allowance = newArcAllowance()): Position[] {
    const positions = withQuarters(given);
    const path: Position[] = [];
    let i = 0;
    for (; i + 2 < positions.length; i += 2) {
        appendRun(path, densifyArc(positions[i]!, positions[i + 1]!, positions[i + 2]!, allowance));
    }
    appendRun(path, positions.slice(i));
    return path;
}

/** Adds the shared position only once. */
export function appendRun(path: Position[], run: readonly Position[]): void {
    const last = path.at(-1);
    const shared = last !== undefined && last[0] === run[0]?.[0] && last[1] === run[0]?.[1];
    for (let i = shared ? 1 : 0; i < run.length; i++) {
        path.push(run[i]!);
    }
}

/** A closed circular string of two arcs through the three points. Undefined if they are collinear. */
export function fullCircle(p1: Position, p2: Position, p3: Position): Position[] | undefined {
    const arc = arcThrough(p1, p2, p3);
    if (!arc) {
        return undefined;
    }
    const rest = Math.sign(arc.sweep) * fullTurn - arc.sweep;
    return [p1, p2, p3, pointOnArc(arc, 1 + rest / 2 / arc.sweep), p1];
}

function arcThrough(start: Position, middle: Position, end: Position): Arc | undefined {
    const circle = circleThroughPoints(start, middle, end);
    if (!circle) {
        return undefined;
    }
    const [x2, y2] = offsetFrom(start, middle);
    const [x3, y3] = offsetFrom(start, end);
    const direction = x2 * y3 - y2 * x3 > 0 ? 1 : -1;
    const startAngle = angleOf(circle, start);
    const turnTo = (position: Position) => {
        const turn = (angleOf(circle, position) - startAngle) * direction;
        return turn > 0 ? turn : turn + fullTurn;
    };
    const sweep = turnTo(end);
    return { ...circle, startAngle, sweep: sweep * direction, middle: turnTo(middle) / sweep };
}

function pointOnArc({ cx, cy, r, startAngle, sweep }: Arc, share: number): [x: number, y: number] {
    const angle = startAngle + sweep * share;
    return [cx + r * Math.cos(angle), cy + r * Math.sin(angle)];
}

function interpolate(start: number, middle: number, end: number, middleShare: number, share: number): number {
    return share <= middleShare
        ? start + ((middle - start) * share) / middleShare
        : middle + ((end - middle) * (share - middleShare)) / (1 - middleShare);
}

function angleOf({ cx, cy }: Circle, [x = NaN, y = NaN]: Position): number {
    return Math.atan2(y - cy, x - cx);
}

function offsetFrom([x0 = NaN, y0 = NaN]: Position, [x = NaN, y = NaN]: Position): [number, number] {
    return [x - x0, y - y0];
}
