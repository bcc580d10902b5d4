import { GeometryError, type Position } from "./geometry.ts";

/** One triplet of SDO_ELEM_INFO. */
export interface SdoElement {
    /** The position of the element's first ordinate, counted from 1. */
    offset: number;
    etype: number;
    interp: number;
}

/** Null means a measure that isn't set. */
export type SdoOrdinates = readonly (number | null)[];

export const exteriorRing = 1003;
export const interiorRing = 2003;

export function sdoRefusal(reason: string): GeometryError {
    return new GeometryError(`Unsupported SDO_GEOMETRY: ${reason}`);
}

export function unsupportedElement({ etype, interp }: SdoElement): GeometryError {
    return sdoRefusal(`element type ${etype} with interpretation ${interp}`);
}

export function interiorRingFirst(): GeometryError {
    return new GeometryError("SDO interior ring (2005) appears before any exterior ring");
}

/** The number of dimensions without the measure. */
export const spatialDimensions = (dims: number, lrs: number): number => (lrs === 0 ? dims : dims - 1);

/** The positions from the element's offset up to `nextOffset`, or to the end. */
export function sdoElementPositions(
    { offset }: SdoElement,
    nextOffset: number | undefined,
    ordinates: SdoOrdinates,
    dims: number,
    lrs: number,
): Position[] {
    const end = nextOffset ?? ordinates.length + 1;
    if (offset < 1 || offset > end || end > ordinates.length + 1 || (end - offset) % dims !== 0) {
        throw sdoRefusal(
            `an element from ordinate ${offset} up to ${end}, where there are ${ordinates.length} ordinates, ${dims} a vertex`,
        );
    }
    const positions: Position[] = [];
    for (let i = offset - 1; i < end - 1; i += dims) {
        positions.push(sdoPosition(ordinates, i, dims, lrs));
    }
    return positions;
}

/** The measure may come before Z in the ordinates, but it is always last in a position. */
export function sdoPosition(ordinates: SdoOrdinates, start: number, dims: number, lrs: number): Position {
    if (dims === 2) {
        return [ordinates[start] ?? NaN, ordinates[start + 1] ?? NaN];
    }
    const position = ordinates.slice(start, start + dims).map((ordinate) => ordinate ?? NaN);
    if (lrs > 0 && lrs < dims) {
        position.push(...position.splice(lrs - 1, 1));
    }
    return position;
}

/** Two corners define the complete ring. Exterior rings run counter-clockwise, and interior ones clockwise. */
export function sdoRectangle(corners: Position[], spatialDims: number, interior: boolean): Position[] {
    if (spatialDims !== 2) {
        throw new GeometryError("Unsupported SDO 3-D rectangle (interpretation 3)");
    }
    const [from, to] = corners;
    if (!from || !to || corners.length > 2) {
        throw new GeometryError(`SDO rectangle element (interpretation 3) requires exactly 2 vertices (got ${corners.length})`);
    }
    const [x1 = NaN, y1 = NaN] = from;
    const [x2 = NaN, y2 = NaN] = to;
    const ring = [
        [x1, y1],
        [x2, y1],
        [x2, y2],
        [x1, y2],
        [x1, y1],
    ];
    return interior ? ring.toReversed() : ring;
}
