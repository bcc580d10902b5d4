/*
 * Writes geometries as WKT, either plain GeoJSON shapes or shapes with arcs. Both geometry writers
 * turn the parts into texts and pass them to taggedWkt, which adds the type and the dimensions,
 * while listWkt sets the brackets or EMPTY. Parts whose type follows from the shape around them
 * are written without a tag.
 */
import type { CurvedGeometry, CurveMember } from "./curves.ts";
import { GeometryError, type Geometry, type Position } from "./geometry.ts";

/**
 * The dimensions have to be passed in, because a position of three numbers may be XYZ or XYM.
 */
export function geometryToWkt(geometry: Geometry, hasZ: boolean, hasM: boolean): string {
    const tagged = (items: string[]) => taggedWkt(geometry.type.toUpperCase(), hasZ, hasM, items);
    switch (geometry.type) {
        case "Point":
            // Without this case, an empty point would become POINT (EMPTY) instead of POINT EMPTY.
            return tagged(geometry.coordinates.length === 0 ? [] : [positionWkt(geometry.coordinates)]);
        case "LineString":
        case "MultiPoint":
            return tagged(geometry.coordinates.map(positionWkt));
        case "Polygon":
        case "MultiLineString":
            return tagged(geometry.coordinates.map(positionsWkt));
        case "MultiPolygon":
            return tagged(geometry.coordinates.map(ringsWkt));
        case "GeometryCollection":
            return tagged(geometry.geometries.map((member) => geometryToWkt(member, hasZ, hasM)));
        default:
            throw new GeometryError(`Unreachable geometry type: ${JSON.stringify(geometry)}`);
    }
}

export function curvedGeometryToWkt(curved: CurvedGeometry, hasZ: boolean, hasM: boolean): string {
    const tagged = (items: string[]) => taggedWkt(curved.type.toUpperCase(), hasZ, hasM, items);
    const memberWkt = (member: CurveMember): string => {
        switch (member.kind) {
            case "line":
                // A line is the default in these shapes and has no tag, as in COMPOUNDCURVE ((0
                // 0,1 0),CIRCULARSTRING (1 0,2 1,3 0)).
                return positionsWkt(member.coordinates);
            case "arc":
                return taggedWkt("CIRCULARSTRING", hasZ, hasM, member.coordinates.map(positionWkt));
            case "compound":
                // Segments are lines or arcs, so the recursion ends after one level.
                return taggedWkt("COMPOUNDCURVE", hasZ, hasM, member.segments.map(memberWkt));
        }
    };
    switch (curved.type) {
        case "CircularString":
            return tagged(curved.coordinates.map(positionWkt));
        case "CompoundCurve":
            return tagged(curved.segments.map(memberWkt));
        case "CurvePolygon":
            return tagged(curved.rings.map(memberWkt));
        case "MultiCurve":
            return tagged(curved.members.map(memberWkt));
        case "MultiSurface":
            // Straight polygons are written bare and curved ones with their tag, as in
            // MULTISURFACE (((0 0,4 0,0 4,0 0)),CURVEPOLYGON EMPTY).
            return tagged(
                curved.members.map((member) =>
                    member.type === "Polygon" ? ringsWkt(member.coordinates) : curvedGeometryToWkt(member, hasZ, hasM),
                ),
            );
        default:
            throw new GeometryError(`Unreachable curved geometry: ${JSON.stringify(curved)}`);
    }
}

export function taggedWkt(tag: string, hasZ: boolean, hasM: boolean, items: string[]): string {
    const dimensions = `${hasZ ? "Z" : ""}${hasM ? "M" : ""}`;
    // Without Z and M, `dimensions` is empty and adds no space: POINT (1 2), but POINT ZM (1 2 3
    // 4).
    return `${tag}${dimensions && ` ${dimensions}`} ${listWkt(items)}`;
}

function ringsWkt(rings: Position[][]): string {
    return listWkt(rings.map(positionsWkt));
}

function positionsWkt(positions: Position[]): string {
    return listWkt(positions.map(positionWkt));
}

function positionWkt(position: Position): string {
    return position.length === 0 ? "EMPTY" : position.join(" ");
}

/** "()" isn't valid WKT. */
function listWkt(items: string[]): string {
    return items.length === 0 ? "EMPTY" : `(${items.join(",")})`;
}
