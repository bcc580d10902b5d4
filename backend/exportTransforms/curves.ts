import { appendRun, densifyCircularString } from "./arcs.ts";
import { GeometryError, type Geometry, type Position } from "./geometry.ts";

/** A straight or curved stretch. It shares its first position with the stretch before it. */
export interface CompoundSegment {
    /** The positions of an "arc" are start, middle, end and middle, end again for each further arc. */
    kind: "line" | "arc";
    coordinates: Position[];
}

export type CurveMember = CompoundSegment | { kind: "compound"; segments: CompoundSegment[] };

export interface CurvePolygon {
    type: "CurvePolygon";
    /** Exterior ring first. */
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

export function linearizeCurvedGeometry(curved: CurvedGeometry): Geometry {
    switch (curved.type) {
        case "CircularString":
            return { type: "LineString", coordinates: densifyCircularString(curved.coordinates) };
        case "CompoundCurve":
            return { type: "LineString", coordinates: linearizeMember({ kind: "compound", segments: curved.segments }) };
        case "CurvePolygon":
            return { type: "Polygon", coordinates: curved.rings.map(linearizeMember) };
        case "MultiCurve":
            return { type: "MultiLineString", coordinates: curved.members.map(linearizeMember) };
        case "MultiSurface":
            return {
                type: "MultiPolygon",
                coordinates: curved.members.map((member) =>
                    member.type === "Polygon" ? member.coordinates : member.rings.map(linearizeMember),
                ),
            };
        default:
            throw new GeometryError(`Unreachable curved geometry: ${JSON.stringify(curved)}`);
    }
}

export function linearizeMember(member: CurveMember): Position[] {
    switch (member.kind) {
        case "line":
            return member.coordinates;
        case "arc":
            return densifyCircularString(member.coordinates);
        case "compound": {
            const path: Position[] = [];
            for (const segment of member.segments) {
                appendRun(path, linearizeMember(segment));
            }
            return path;
        }
    }
}
