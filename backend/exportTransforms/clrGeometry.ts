/*
 * Turns a SQL Server geometry or geography value, as raw bytes or as the driver's parsed record,
 * into the common `DecodedGeometry`. Both ways first produce positions with x or longitude in
 * front, then let `assembleClrGeometry` connect points, figures and shapes. The bytes are read
 * strictly in sequence through one reader, so the order of the read calls is the format itself. A
 * result that contains a curve also gets a WKT text, because its GeoJSON has only straight lines.
 */
import { assembleClrGeometry, type ClrFigure, type ClrGeometry, type ClrSegment, type ClrShape } from "./clrShapes.ts";
import { decodedGeometry, GeometryError, makePosition, type DecodedGeometry, type Dimensions, type Position } from "./geometry.ts";
import { createGeometryByteReader, type GeometryByteReader } from "./geometryByteReader.ts";
import { curvedGeometryToWkt, geometryToWkt, taggedWkt } from "./wkt.ts";

/** The column's type. The bytes don't contain it, and geography stores latitude before longitude. */
export type ClrColumnType = "geometry" | "geography";

/** A value that the driver has already parsed. */
export interface ClrGeometryRecord {
    srid?: number;
    /** x and y as stored. For geography, x is the latitude. */
    points: { x: number; y: number; z?: number | null }[];
    /**
     * `attribute` counts as 0 if it is absent, which the rings of a curve polygon don't accept.
     */
    figures: { pointOffset: number; attribute?: number }[];
    shapes: ClrShape[];
    segments?: ClrSegment[];
}

/**
 * Masks for the properties byte. The decoder ignores the other bits.
 */
const properties = { hasZ: 0x01, hasM: 0x02, isSinglePoint: 0x08, isSingleLineSegment: 0x10 };

/** Decodes SQL Server's format, which is documented as MS-SSCLRT, versions 1 and 2. */
export function decodeClrGeometryBytes(bytes: Uint8Array, columnType: ClrColumnType = "geometry"): DecodedGeometry {
    const reader = createGeometryByteReader(bytes);
    const srid = reader.readInt32();
    if (srid === -1) {
        throw new GeometryError("MS-SSCLRT: null geometry (SRID -1)");
    }
    const version = reader.readUInt8();
    if (version !== 1 && version !== 2) {
        throw new GeometryError(`Unsupported MS-SSCLRT version ${version}`);
    }
    const flags = reader.readUInt8();
    const dimensions = { hasZ: (flags & properties.hasZ) !== 0, hasM: (flags & properties.hasM) !== 0 };
    // The two short forms have no point count and no figure or shape lists. The point is tested
    // first, so a value with both bits is read as one point.
    if (flags & properties.isSinglePoint) {
        const [coordinates = []] = readPositions(reader, 1, dimensions, columnType);
        return decoded({ geojson: { type: "Point", coordinates } }, srid, dimensions);
    }
    if (flags & properties.isSingleLineSegment) {
        const coordinates = readPositions(reader, 2, dimensions, columnType);
        return decoded({ geojson: { type: "LineString", coordinates } }, srid, dimensions);
    }
    // The count precedes the points and is read before `readPositions` starts.
    const positions = readPositions(reader, reader.readUInt32(), dimensions, columnType);
    const figures = reader.readList((): ClrFigure => ({ attribute: reader.readUInt8(), pointOffset: reader.readInt32() }));
    const shapes = reader.readList((): ClrShape => ({
        parentOffset: reader.readInt32(),
        figureOffset: reader.readInt32(),
        type: reader.readUInt8(),
    }));
    // The segment list may be absent even in version 2, so it is read only if bytes are left.
    const hasSegments = version === 2 && reader.hasRemaining();
    const segments = hasSegments ? reader.readList((): ClrSegment => ({ type: reader.readUInt8() })) : [];
    return decoded(assembleClrGeometry(positions, figures, shapes, segments), srid, dimensions);
}

export function decodeClrGeometryObject(record: ClrGeometryRecord, columnType: ClrColumnType = "geometry"): DecodedGeometry {
    // Decided over all points, because one with a height makes the whole value Z. Points without
    // one then pass NaN to `makePosition`.
    const hasZ = record.points.some(({ z }) => isNumber(z));
    const positions = record.points.map(({ x, y, z }) => {
        const height = isNumber(z) ? z : NaN;
        const third = hasZ ? height : undefined;
        return columnType === "geography" ? makePosition(y, x, third) : makePosition(x, y, third);
    });
    const figures = record.figures.map(({ attribute = 0, pointOffset }) => ({ attribute, pointOffset }));
    const geometry = assembleClrGeometry(positions, figures, record.shapes, record.segments ?? []);
    // The record has no field for M, so M is never reported.
    return decoded(geometry, record.srid, { hasZ, hasM: false });
}

function decoded(geometry: ClrGeometry, srid: number | undefined, dimensions: Dimensions): DecodedGeometry {
    // Set for a curve or for a collection with a curve somewhere inside. For straight shapes it is
    // undefined, and so is the WKT.
    const isCurved = geometry.curved ?? geometry.members;
    return decodedGeometry(geometry.geojson, srid, dimensions, isCurved && toWkt(geometry, dimensions));
}

function toWkt({ geojson, curved, members }: ClrGeometry, dimensions: Dimensions): string {
    const { hasZ, hasM } = dimensions;
    // Goes through the members one by one, since the collection's own GeoJSON has already lost
    // their arcs.
    if (members) {
        return taggedWkt(
            "GEOMETRYCOLLECTION",
            hasZ,
            hasM,
            members.map((member) => toWkt(member, dimensions)),
        );
    }
    return curved ? curvedGeometryToWkt(curved, hasZ, hasM) : geometryToWkt(geojson, hasZ, hasM);
}

/** The x/y pairs of all points come first, then all Z values, then all M values. */
function readPositions(reader: GeometryByteReader, count: number, { hasZ, hasM }: Dimensions, columnType: ClrColumnType): Position[] {
    // Swapping here gives later code a single axis order.
    const pairs = reader.readItems(count, (): Position => {
        const first = reader.readDouble();
        const second = reader.readDouble();
        return columnType === "geography" ? [second, first] : [first, second];
    });
    if (!hasZ && !hasM) {
        return pairs;
    }
    // This allocation is safe, because that many pairs have already been read.
    const readOrdinates = () => new Float64Array(count).map(() => reader.readDouble());
    // These are the Z values, or the M values if there is no Z. In that case M becomes the third
    // number of the position, and only the dimensions tell the two apart.
    const thirds = readOrdinates();
    const fourths = hasZ && hasM ? readOrdinates() : undefined;
    return pairs.map((pair, i) => makePosition(pair[0]!, pair[1]!, thirds[i], fourths?.[i]));
}

function isNumber(value: number | null | undefined): value is number {
    // NaN counts as missing, so a record whose heights are all NaN has no Z.
    return typeof value === "number" && !Number.isNaN(value);
}
