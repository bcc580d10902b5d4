/*
 * Decodes the attributes of an SDO_GEOMETRY into GeoJSON, with an exact curved form beside it when
 * arcs or compound elements are involved. The digits of gtype give the layout of a vertex and the
 * expected shape, and elemInfo is cut into elements that each point into the flat list of
 * ordinates. Straight elements first become neutral items (points, line or ring), which are then
 * assembled by shape; curved ones take a path of their own. Whatever doesn't fit is refused with
 * an error instead of being decoded in part.
 */
import type { CurvedGeometry } from "./curves.ts";
import { GeometryError, type Geometry, type Position } from "./geometry.ts";
import { assembleSdoCurved, needsSdoCurves } from "./sdoCurves.ts";
import {
    exteriorRing,
    interiorRing,
    interiorRingFirst,
    sdoElementPositions,
    sdoPosition,
    sdoRectangle,
    sdoRefusal,
    spatialDimensions,
    unsupportedElement,
    type SdoElement,
    type SdoOrdinates,
} from "./sdoElements.ts";

/** The attributes of Oracle's SDO_GEOMETRY. */
export interface SdoGeometryValue {
    /** The decimal digits DLTT: ordinates per vertex, the position of the measure (0 for none), and the shape. */
    gtype: number;
    /**
     * Used only if the shape digits are 01, and then elemInfo and ordinates aren't looked at.
     */
    point?: { x: number; y: number; z?: number | null } | null;
    /**
     * Triplets of offset, etype and interpretation. The offset counts ordinates from 1.
     */
    elemInfo?: readonly number[] | null;
    ordinates?: SdoOrdinates | null;
}

/**
 * Only rings carry the interior flag, since it decides whether a ring starts a polygon or becomes
 * a hole in the one before.
 */
export type SdoLinearItem = { kind: "points" | "line"; positions: Position[] } | { kind: "ring"; positions: Position[]; interior: boolean };

/**
 * The checks run from the simplest form to the most complex: the point attribute, then a point
 * held by ordinates alone, then elements. The validity of dims and lrs is tested only before the
 * elements are read.
 */
export function decodeSdoGeometry({ gtype, point, elemInfo, ordinates }: SdoGeometryValue): {
    geojson: Geometry;
    curved?: CurvedGeometry;
} {
    // A gtype of 4302 gives dims 4, lrs 3 and tt 2: a line with four ordinates per vertex, the
    // third being the measure.
    const dims = Math.floor(gtype / 1000);
    const lrs = Math.floor(gtype / 100) % 10;
    const tt = gtype % 100;
    const hasZ = spatialDimensions(dims, lrs) >= 3;
    if (tt === 1 && point) {
        return { geojson: { type: "Point", coordinates: optimizedPoint(point, hasZ) } };
    }
    const elements = cutElements(elemInfo ?? []);
    const numbers = ordinates ?? [];
    if (elements.length === 0) {
        // Without elements only a point can be read, from the first dims ordinates. A gtype below
        // 1000 has dims 0 and would give an empty position, so it is refused here.
        if (tt !== 1 || dims === 0 || numbers.length < dims) {
            throw new GeometryError("SDO_GEOMETRY has no elements to decode");
        }
        return { geojson: { type: "Point", coordinates: sdoPosition(numbers, 0, dims, lrs) } };
    }
    // If dims is 0, the remainder is NaN and this comparison is false; the next check then refuses
    // the gtype.
    if (numbers.length % dims > 0) {
        throw new GeometryError("SDO_ORDINATES length is not divisible by the dimension count");
    }
    // The measure can't be in place 1 or 2, which belong to x and y, nor beyond the last ordinate.
    // That leaves 0, 3 and 4 for lrs.
    if (dims < 2 || dims > 4 || lrs > dims || lrs === 1 || lrs === 2) {
        throw sdoRefusal(`gtype ${gtype}`);
    }
    if (needsSdoCurves(elements)) {
        return assembleSdoCurved(elements, numbers, dims, lrs, tt);
    }
    // An element ends where the next one begins, so each gets the offset of its successor. The
    // last one gets undefined.
    const items = elements.map((element, i) => sdoLinearElement(element, elements[i + 1]?.offset, numbers, dims, lrs));
    return { geojson: assembleSdoLinear(items, tt) };
}

export function sdoLinearElement(
    element: SdoElement,
    nextOffset: number | undefined,
    ordinates: SdoOrdinates,
    dims: number,
    lrs: number,
): SdoLinearItem {
    const { etype, interp } = element;
    // Kept as a function so that an unsupported interpretation is reported before the ordinates
    // are cut.
    const positions = () => sdoElementPositions(element, nextOffset, ordinates, dims, lrs);
    switch (etype) {
        case 1:
            if (interp !== 1) {
                throw new GeometryError(`Unsupported SDO point element interpretation ${interp}`);
            }
            return { kind: "points", positions: positions() };
        case 2:
            if (interp !== 1) {
                throw unsupportedElement(element);
            }
            return { kind: "line", positions: positions() };
        case exteriorRing:
        case interiorRing: {
            const interior = etype === interiorRing;
            // Two opposite corners are expanded to a closed ring, whose direction depends on
            // whether it is a hole.
            if (interp === 3) {
                return { kind: "ring", positions: sdoRectangle(positions(), spatialDimensions(dims, lrs), interior), interior };
            }
            if (interp !== 1) {
                throw unsupportedElement(element);
            }
            return { kind: "ring", positions: positions(), interior };
        }
        // These types are known but can't be expressed as a single straight item, so they get a
        // different message from unknown types.
        case 4:
        case 1005:
        case 2005:
            throw unsupportedElement(element);
        default:
            throw new GeometryError(`Unsupported SDO element etype ${etype}`);
    }
}

export function assembleSdoLinear(items: SdoLinearItem[], tt: number): Geometry {
    // Picks items by kind and keeps their order, which is the order of the elements.
    const positionsOf = (kind: SdoLinearItem["kind"]) => items.filter((item) => item.kind === kind).map((item) => item.positions);
    switch (tt) {
        case 1:
            return { type: "Point", coordinates: positionsOf("points")[0]?.[0] ?? [] };
        case 2:
            return { type: "LineString", coordinates: positionsOf("line")[0] ?? [] };
        case 3: {
            // Rings are grouped before the count is checked, so an interior ring that comes first
            // is reported before a second exterior ring is.
            const polygons = groupRings(items);
            if (polygons.length > 1) {
                throw new GeometryError("SDO single-Polygon gtype has multiple exterior rings");
            }
            return { type: "Polygon", coordinates: polygons[0] ?? [] };
        }
        case 4:
            return { type: "GeometryCollection", geometries: sdoCollectionGeometries(items) };
        case 5:
            return { type: "MultiPoint", coordinates: positionsOf("points").flat() };
        case 6:
            return { type: "MultiLineString", coordinates: positionsOf("line") };
        case 7:
            return { type: "MultiPolygon", coordinates: groupRings(items) };
        default:
            throw new GeometryError(`Unsupported SDO gtype shape tt=${tt}`);
    }
}

/**
 * Keeps the order of the elements, since a collection mixes kinds. A ring and the interior rings
 * right after it make one polygon.
 */
export function sdoCollectionGeometries(items: SdoLinearItem[]): Geometry[] {
    const geometries: Geometry[] = [];
    /** The polygon to which the next interior ring belongs. */
    let open: Position[][] | undefined;
    for (const item of items) {
        if (item.kind === "ring" && item.interior && open) {
            open.push(item.positions);
            continue;
        }
        // Any other item ends the polygon, so a hole can't be added across a point or line that
        // comes between.
        open = undefined;
        if (item.kind === "points") {
            // One element can hold several points, and each becomes a geometry of its own.
            for (const coordinates of item.positions) {
                geometries.push({ type: "Point", coordinates });
            }
        } else if (item.kind === "line") {
            geometries.push({ type: "LineString", coordinates: item.positions });
        } else {
            // The same array goes into the result and stays in open, so holes pushed later still
            // reach the polygon that is already in the list.
            open = [item.positions];
            geometries.push({ type: "Polygon", coordinates: open });
        }
    }
    return geometries;
}

/**
 * Starts a polygon at each exterior ring and adds the interior rings that follow. Exterior,
 * interior, exterior, interior gives two polygons of two rings. Items of other kinds are skipped.
 */
function groupRings(items: SdoLinearItem[]): Position[][][] {
    const polygons: Position[][][] = [];
    for (const item of items) {
        if (item.kind !== "ring") {
            continue;
        }
        if (!item.interior) {
            polygons.push([item.positions]);
        } else if (polygons.length > 0) {
            polygons.at(-1)?.push(item.positions);
        } else {
            throw interiorRingFirst();
        }
    }
    return polygons;
}

function cutElements(elemInfo: readonly number[]): SdoElement[] {
    if (elemInfo.length % 3 !== 0) {
        throw new GeometryError("SDO_ELEM_INFO length is not a multiple of 3");
    }
    const elements: SdoElement[] = [];
    for (let i = 0; i < elemInfo.length; i += 3) {
        // The defaults only satisfy the compiler's types, as the length check above guarantees
        // full triplets.
        const [offset = 0, etype = 0, interp = 0] = elemInfo.slice(i, i + 3);
        elements.push({ offset, etype, interp });
    }
    return elements;
}

function optimizedPoint({ x, y, z }: { x: number; y: number; z?: number | null }, hasZ: boolean): Position {
    if (!hasZ) {
        return [x, y];
    }
    // Catches both null and a missing attribute, so a 3-D point never loses its third ordinate
    // silently.
    if (typeof z !== "number") {
        throw new GeometryError("SDO 3-D optimized point is missing its Z ordinate");
    }
    return [x, y, z];
}
