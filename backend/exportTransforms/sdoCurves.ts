/*
 * Converts SDO elements with arcs, circles or compound parts to an exact curved shape and a
 * GeoJSON geometry. `needsSdoCurves` tells whether a value needs this. `assembleSdoCurved` then
 * turns the elements into members with `sdoCurveMembers` and combines them according to the shape
 * number `tt`. Each member is linearized as soon as it is created, so the exact and the displayed
 * parts stay in the same order.
 */
import { fullCircle, newArcAllowance, type ArcAllowance } from "./arcs.ts";
import { linearizeMember, type CompoundSegment, type CurvedGeometry, type CurveMember, type CurvePolygon } from "./curves.ts";
import { GeometryError, type Geometry, type Position } from "./geometry.ts";
import {
    exteriorRing,
    interiorRing,
    interiorRingFirst,
    sdoElementPositions,
    sdoRectangle,
    sdoRefusal,
    spatialDimensions,
    unsupportedElement,
    type SdoElement,
    type SdoOrdinates,
} from "./sdoElements.ts";

export interface SdoCurveElement {
    member: CurveMember;
    interior: boolean;
    /** The member as GeoJSON can show it. */
    display: Position[];
}

interface CurvedResult {
    curved: CurvedGeometry;
    geojson: Geometry;
}

const compoundLine = 4;
const compoundExteriorRing = 1005;
const compoundInteriorRing = 2005;

/**
 * A rectangle (interpretation 3) isn't a reason by itself, as it has only straight sides. It is
 * still accepted by `sdoCurveMember` when it stands beside a curved ring.
 */
export function needsSdoCurves(elements: SdoElement[]): boolean {
    return elements.some(({ etype, interp }) => {
        const isRing = etype === exteriorRing || etype === interiorRing;
        return isCompound(etype) || (interp === 2 && (isRing || etype === 2)) || (interp === 4 && isRing);
    });
}

export function assembleSdoCurved(elements: SdoElement[], ordinates: SdoOrdinates, dims: number, lrs: number, tt: number): CurvedResult {
    const curves = sdoCurveMembers(elements, ordinates, dims, lrs);
    const members = curves.map((curve) => curve.member);
    const displays = curves.map((curve) => curve.display);
    switch (tt) {
        case 2: {
            const [first] = curves;
            if (!first) {
                throw sdoRefusal("a line without elements");
            }
            return { curved: singleCurve(first.member), geojson: { type: "LineString", coordinates: first.display } };
        }
        case 3:
            // The last exterior ring must also be the first element. The index is -1 without an
            // exterior ring, 1 for an interior ring followed by an exterior one, and 2 for
            // exterior, interior, exterior; all of these are refused.
            if (curves.findLastIndex((curve) => !curve.interior) !== 0) {
                throw new GeometryError("SDO single-Polygon gtype must have exactly one exterior ring");
            }
            return { curved: { type: "CurvePolygon", rings: members }, geojson: { type: "Polygon", coordinates: displays } };
        case 6:
            return { curved: { type: "MultiCurve", members }, geojson: { type: "MultiLineString", coordinates: displays } };
        case 7:
            return groupSdoCurvePolygons(curves);
        default:
            throw sdoRefusal(`curves in a gtype of shape tt=${tt}`);
    }
}

/**
 * An exterior ring starts a new polygon, and the interior rings after it belong to that polygon.
 * Exterior, interior, exterior gives two polygons, with two rings and one. Both lists grow
 * together, so their last entries describe the same polygon.
 */
export function groupSdoCurvePolygons(curves: SdoCurveElement[]): CurvedResult {
    const surfaces: CurvePolygon[] = [];
    const polygons: Position[][][] = [];
    for (const { member, interior, display } of curves) {
        if (!interior) {
            surfaces.push({ type: "CurvePolygon", rings: [] });
            polygons.push([]);
        } else if (surfaces.length === 0) {
            throw interiorRingFirst();
        }
        surfaces.at(-1)?.rings.push(member);
        polygons.at(-1)?.push(display);
    }
    return { curved: { type: "MultiSurface", members: surfaces }, geojson: { type: "MultiPolygon", coordinates: polygons } };
}

export function sdoCurveMembers(elements: SdoElement[], ordinates: SdoOrdinates, dims: number, lrs: number): SdoCurveElement[] {
    const curves: SdoCurveElement[] = [];
    // Shared by all elements of the value, so it must be created outside the loop.
    const allowance = newArcAllowance();
    for (let i = 0; i < elements.length; i++) {
        const element = elements[i]!;
        // The interpretation of a compound element is the number of sub-elements that follow it. A
        // count of zero, or one that goes past the end of the list, is refused.
        if (isCompound(element.etype)) {
            const runs = elements.slice(i + 1, i + 1 + element.interp);
            if (runs.length === 0 || runs.length !== element.interp) {
                throw sdoRefusal(`a compound element of ${element.interp} sub-elements, of which ${runs.length} are there`);
            }
            // Skips the sub-elements, which would otherwise be read again as separate members.
            // With a compound of two at index 0, `i` becomes 2, and the element at index 3 marks
            // where its ordinates end.
            i += runs.length;
            const segments = compoundSegments(runs, elements[i + 1]?.offset, ordinates, dims, lrs);
            curves.push(curveElement({ kind: "compound", segments }, element.etype === compoundInteriorRing, allowance));
        } else {
            // An element ends where the next one begins. The last has no next offset and takes the
            // remaining ordinates.
            const positions = sdoElementPositions(element, elements[i + 1]?.offset, ordinates, dims, lrs);
            curves.push(sdoCurveMember(element, positions, spatialDimensions(dims, lrs), allowance));
        }
    }
    return curves;
}

/**
 * Handles a single element that isn't compound. Lines and rings keep their positions, while
 * rectangles and circles are first expanded to a closed ring. Other combinations are refused.
 */
export function sdoCurveMember(
    element: SdoElement,
    positions: Position[],
    spatialDims: number,
    allowance = newArcAllowance(),
): SdoCurveElement {
    const { etype, interp } = element;
    const interior = etype === interiorRing;
    const isRing = interior || etype === exteriorRing;
    if (interp === 3 && isRing) {
        return curveElement({ kind: "line", coordinates: sdoRectangle(positions, spatialDims, interior) }, interior, allowance);
    }
    if (interp === 4 && isRing) {
        return curveElement({ kind: "arc", coordinates: circle(positions) }, interior, allowance);
    }
    if ((interp === 1 || interp === 2) && (isRing || etype === 2)) {
        return curveElement({ kind: interp === 1 ? "line" : "arc", coordinates: positions }, interior, allowance);
    }
    throw unsupportedElement(element);
}

/** Each run ends with the vertex where the next one begins. The ordinates contain it only once. */
function compoundSegments(
    runs: SdoElement[],
    nextOffset: number | undefined,
    ordinates: SdoOrdinates,
    dims: number,
    lrs: number,
): CompoundSegment[] {
    // With two dimensions, a run at offset 1 followed by one at offset 5 is read up to 5 + 2 = 7.
    // It gets ordinates 1 to 6, which are three vertices, and the third is also the first of the
    // next run. The last run has no vertex to borrow and stops at `nextOffset`.
    return runs.map((run, i) => {
        if (run.etype !== 2 || (run.interp !== 1 && run.interp !== 2)) {
            throw unsupportedElement(run);
        }
        const nextRun = runs[i + 1];
        const coordinates = sdoElementPositions(run, nextRun ? nextRun.offset + dims : nextOffset, ordinates, dims, lrs);
        return { kind: run.interp === 1 ? "line" : "arc", coordinates };
    });
}

function circle(positions: Position[]): Position[] {
    const [p1, p2, p3] = positions;
    if (!p1 || !p2 || !p3 || positions.length > 3) {
        throw new GeometryError(`SDO circle element (interpretation 4) requires exactly 3 vertices (got ${positions.length})`);
    }
    // The positions still include a measure, so x, y and M are refused here as well as x, y and Z.
    if (p1.length > 2) {
        throw new GeometryError("Unsupported SDO 3-D circle (interpretation 4)");
    }
    // Three points on the circle become a closed arc ring. Collinear points have no circle, and
    // there is no straight fallback as there is for arcs.
    const ring = fullCircle(p1, p2, p3);
    if (!ring) {
        throw sdoRefusal("a circle through three collinear vertices");
    }
    return ring;
}

function singleCurve(member: CurveMember): CurvedGeometry {
    switch (member.kind) {
        case "arc":
            return { type: "CircularString", coordinates: member.coordinates };
        case "line":
            // `CurvedGeometry` has no type for a plain line, so it becomes a compound curve with
            // one segment.
            return { type: "CompoundCurve", segments: [member] };
        case "compound":
            return { type: "CompoundCurve", segments: member.segments };
    }
}

function curveElement(member: CurveMember, interior: boolean, allowance: ArcAllowance): SdoCurveElement {
    // For a line, `display` is the same array as the member's coordinates, so a change in one
    // shows in the other.
    return { member, interior, display: linearizeMember(member, allowance) };
}

function isCompound(etype: number): boolean {
    return etype === compoundLine || etype === compoundExteriorRing || etype === compoundInteriorRing;
}
