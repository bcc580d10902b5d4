/*
 * Defines the shapes with arcs and converts them to plain GeoJSON geometries.
 * `linearizeCurvedGeometry` picks the GeoJSON type and hands the parts to `linearizeMember`, which
 * returns one list of positions for each. One arc allowance is passed down through all the calls,
 * so the arcs of a shape draw on the same object.
 */
import { appendRun, densifyCircularString, newArcAllowance } from "./arcs.ts";
import { GeometryError, type Geometry, type Position } from "./geometry.ts";

/** A straight or curved part. It shares its first position with the end of the part before it. */
export interface CompoundSegment {
    /** An "arc" has the positions start, middle and end, followed by middle and end for each further arc. */
    kind: "line" | "arc";
    /**
     * Two arcs take five positions: start, middle, end, middle, end.
     */
    coordinates: Position[];
}

/**
 * A compound has only lines and arcs as segments, never another compound, so `linearizeMember`
 * calls itself at most one level deep.
 */
export type CurveMember = CompoundSegment | { kind: "compound"; segments: CompoundSegment[] };

export interface CurvePolygon {
    type: "CurvePolygon";
    /** The exterior ring comes first. */
    rings: CurveMember[];
}

export type Polygon = Extract<Geometry, { type: "Polygon" }>;

/** Shapes with arcs, which GeoJSON can't express. */
export type CurvedGeometry =
    | { type: "CircularString"; coordinates: Position[] }
    | { type: "CompoundCurve"; segments: CompoundSegment[] }
    | CurvePolygon
    | { type: "MultiCurve"; members: CurveMember[] }
    | { type: "MultiSurface"; members: (CurvePolygon | Polygon)[] };

/**
 * Pass an allowance to share it with other conversions; without one, each call starts with a new
 * one.
 */
export function linearizeCurvedGeometry(curved: CurvedGeometry, allowance = newArcAllowance()): Geometry {
    const linearize = (member: CurveMember): Position[] => linearizeMember(member, allowance);
    switch (curved.type) {
        case "CircularString":
            return { type: "LineString", coordinates: densifyCircularString(curved.coordinates, allowance) };
        case "CompoundCurve":
            return { type: "LineString", coordinates: linearize({ kind: "compound", segments: curved.segments }) };
        case "CurvePolygon":
            return { type: "Polygon", coordinates: curved.rings.map(linearize) };
        case "MultiCurve":
            return { type: "MultiLineString", coordinates: curved.members.map(linearize) };
        case "MultiSurface":
            // Polygons have no arcs, so their coordinates go into the result as the same arrays,
            // not as copies.
            return {
                type: "MultiPolygon",
                coordinates: curved.members.map((member) => (member.type === "Polygon" ? member.coordinates : member.rings.map(linearize))),
            };
        default:
            throw new GeometryError(`Unreachable curved geometry: ${JSON.stringify(curved)}`);
    }
}

export function linearizeMember(member: CurveMember, allowance = newArcAllowance()): Position[] {
    switch (member.kind) {
        case "line":
            // This is the member's own array. Changing the linear result in place also changes the
            // curved shape, so the WKT has to be written before that.
            return member.coordinates;
        case "arc":
            return densifyCircularString(member.coordinates, allowance);
        case "compound": {
            const path: Position[] = [];
            for (const segment of member.segments) {
                // The segment's first position repeats the end of the path so far, and must not
                // appear twice in the result.
                appendRun(path, linearizeMember(segment, allowance));
            }
            return path;
        }
    }
}
