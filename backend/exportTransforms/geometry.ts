/** x and y, followed by Z and M if the value has them. Empty for a point without coordinates. */
export type Position = number[];

/** The geometry objects of GeoJSON (RFC 7946). */
export type Geometry =
    | { type: "Point"; coordinates: Position }
    | { type: "LineString"; coordinates: Position[] }
    | { type: "Polygon"; coordinates: Position[][] }
    | { type: "MultiPoint"; coordinates: Position[] }
    | { type: "MultiLineString"; coordinates: Position[][] }
    | { type: "MultiPolygon"; coordinates: Position[][][] }
    | { type: "GeometryCollection"; geometries: Geometry[] };

export interface Dimensions {
    hasZ: boolean;
    hasM: boolean;
}

export interface DecodedGeometry extends Dimensions {
    /** GeoJSON has no arcs, so they are converted to short straight lines. */
    geojson: Geometry;
    srid: number | undefined;
    /** The number of positions in `geojson`, including the closing positions of rings. */
    pointCount: number;
    curved?: true;
    /** The exact shape. Only set together with `curved`. */
    curvedWkt?: string;
}

/** Thrown for a value that can't be decoded. The message says what is wrong. */
export class GeometryError extends Error {
    override name = "GeometryError";
}

/** Deeper collections are refused, because code that processes the result uses recursion. */
const maxNesting = 256;

export function checkNesting(depth: number): void {
    if (depth > maxNesting) {
        throw new GeometryError(`Geometry collections are nested more than ${maxNesting} levels deep`);
    }
}

/** Creates an array of exactly the right length. With `push`, every position would reserve room for sixteen more numbers. */
export function makePosition(x: number, y: number, third?: number, fourth?: number): Position {
    if (third === undefined) {
        return [x, y];
    }
    return fourth === undefined ? [x, y, third] : [x, y, third, fourth];
}

/** GeoJSON has no position for an empty member, so empty members are left out. */
export function makeMultiPoint(points: readonly Position[]): Geometry {
    return { type: "MultiPoint", coordinates: points.filter((point) => point.length > 0) };
}

export function countGeometryPoints(geometry: Geometry): number {
    switch (geometry.type) {
        case "Point":
            return geometry.coordinates.length === 0 ? 0 : 1;
        case "LineString":
        case "MultiPoint":
            return geometry.coordinates.length;
        case "Polygon":
        case "MultiLineString":
            return sum(geometry.coordinates, (line) => line.length);
        case "MultiPolygon":
            return sum(geometry.coordinates, (rings) => sum(rings, (ring) => ring.length));
        case "GeometryCollection":
            return sum(geometry.geometries, countGeometryPoints);
        default:
            throw new GeometryError(`Unreachable geometry type: ${JSON.stringify(geometry)}`);
    }
}

/** 0 and negative numbers mean an undefined reference system. */
export function knownSrid(srid: number | undefined): number | undefined {
    return srid !== undefined && srid > 0 ? srid : undefined;
}

/** To be called after the WKT has been written, because it shortens the positions of `geojson` in place. */
export function decodedGeometry(
    geojson: Geometry,
    srid: number | undefined,
    { hasZ, hasM }: Dimensions,
    curvedWkt?: string,
): DecodedGeometry {
    if (hasZ || hasM) {
        dropAbsentOrdinates(geojson);
    }
    const decoded = { geojson, srid: knownSrid(srid), hasZ, hasM, pointCount: countGeometryPoints(geojson) };
    return curvedWkt === undefined ? decoded : { ...decoded, curved: true, curvedWkt };
}

/** NaN marks a Z or M value that is missing in one position. JSON has no NaN, so it is removed at the end of a position. */
function dropAbsentOrdinates(geometry: Geometry): void {
    if (geometry.type === "GeometryCollection") {
        geometry.geometries.forEach(dropAbsentOrdinates);
    } else {
        shorten(geometry.coordinates);
    }
}

function shorten(coordinates: Position | Position[] | Position[][] | Position[][][]): void {
    if (typeof coordinates[0] === "object") {
        (coordinates as Position[]).forEach(shorten);
        return;
    }
    while (coordinates.length > 2 && Number.isNaN(coordinates.at(-1))) {
        coordinates.pop();
    }
}

function sum<T>(items: readonly T[], size: (item: T) => number): number {
    return items.reduce((total, item) => total + size(item), 0);
}
