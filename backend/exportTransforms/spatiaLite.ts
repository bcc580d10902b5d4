/*
 * Reads SpatiaLite's binary geometry format into GeoJSON. A head with byte order, reference system
 * and bounding box comes first, then a class code that says which body follows. Bodies are read
 * recursively: members of multi-geometries and collections each bring an entity mark and a class
 * code of their own, so dimensions and compression can differ between them. All functions share
 * one reader that only moves forward, which makes the order of the reads part of the format.
 */
import {
    checkNesting,
    decodedGeometry,
    GeometryError,
    makeMultiPoint,
    type DecodedGeometry,
    type Dimensions,
    type Geometry,
    type Position,
} from "./geometry.ts";
import { createGeometryByteReader, type GeometryByteReader } from "./geometryByteReader.ts";
import { splitTypeCode } from "./wkb.ts";

export interface SpatiaLiteClass extends Dimensions {
    /** 1 Point, 2 LineString, 3 Polygon, 4 to 6 their multi-geometries, 7 GeometryCollection. */
    base: number;
    /** Lines and rings only: each position between the first and the last is stored as the difference from the one before it. */
    isCompressed?: boolean;
}

/**
 * Stands between the bounding box and the class code.
 */
const mbrEndMark = 0x7c;
/**
 * Stands before each member of a multi-geometry or collection.
 */
const entityMark = 0x69;
/**
 * Added to the class code of a line or polygon whose positions are compressed.
 */
const compressedClasses = 1_000_000;

export function decodeSpatiaLiteGeometry(bytes: Uint8Array): DecodedGeometry {
    // The first byte is left out unchecked, so the reader starts at the byte order, which has to
    // be known before any longer number is read.
    const reader = createGeometryByteReader(bytes.subarray(1));
    reader.readByteOrder();
    const srid = reader.readInt32();
    // The four bounds aren't kept; reading them moves the reader to the mark.
    reader.readItems(4, () => reader.readDouble());
    expectMark(reader, "MBR", mbrEndMark);
    const gaiaClass = readClass(reader);
    const geojson = readSpatiaLiteBody(reader, gaiaClass);
    return decodedGeometry(geojson, srid, gaiaClass);
}

/**
 * Expects the reader just behind the class code. The depth grows only with collections, the one
 * class that can contain itself.
 */
export function readSpatiaLiteBody(reader: GeometryByteReader, gaiaClass: SpatiaLiteClass, depth = 0): Geometry {
    switch (gaiaClass.base) {
        case 1:
            return { type: "Point", coordinates: reader.readPoint(gaiaClass) };
        case 2:
            return { type: "LineString", coordinates: readLine(reader, gaiaClass) };
        case 3:
            return { type: "Polygon", coordinates: readRings(reader, gaiaClass) };
        case 4:
            // The member's class is read first, as the inner call is evaluated before readPoint,
            // and that class determines the ordinates of the point.
            return makeMultiPoint(reader.readList(() => reader.readPoint(readMemberClass(reader, "MultiPoint", 1))));
        case 5:
            return {
                type: "MultiLineString",
                coordinates: reader.readList(() => readLine(reader, readMemberClass(reader, "MultiLineString", 2))),
            };
        case 6:
            return {
                type: "MultiPolygon",
                coordinates: reader.readList(() => readRings(reader, readMemberClass(reader, "MultiPolygon", 3))),
            };
        case 7:
            // Runs before the members are read, so the limit on nesting takes effect before the
            // next level of recursion.
            checkNesting(depth + 1);
            return {
                type: "GeometryCollection",
                geometries: reader.readList(() => readSpatiaLiteBody(reader, readEntityClass(reader), depth + 1)),
            };
        default:
            throw new GeometryError(`Unsupported gaia class type ${gaiaClass.base}`);
    }
}

/**
 * Also keeps a member from being read with the wrong layout, for instance a line inside a
 * MultiPoint.
 */
function readMemberClass(reader: GeometryByteReader, parentType: string, base: number): SpatiaLiteClass {
    const gaiaClass = readEntityClass(reader);
    if (gaiaClass.base !== base) {
        throw new GeometryError(`A ${parentType} can't hold a member of gaia class type ${gaiaClass.base}`);
    }
    return gaiaClass;
}

function readEntityClass(reader: GeometryByteReader): SpatiaLiteClass {
    expectMark(reader, "entity", entityMark);
    return readClass(reader);
}

function readClass(reader: GeometryByteReader): SpatiaLiteClass {
    const type = reader.readUInt32();
    const isCompressed = type >= compressedClasses;
    // 1,000,002 becomes 2, a compressed LineString, before the dimensions are split off.
    const { baseType, hasZ, hasM } = splitTypeCode(isCompressed ? type - compressedClasses : type);
    // Compression exists only for lines and rings. For another base the complete code is kept, so
    // 1,000,001 isn't taken for a point but is refused with that number in the message.
    const isKnown = !isCompressed || baseType === 2 || baseType === 3;
    return { base: isKnown ? baseType : type, hasZ, hasM, isCompressed };
}

/**
 * Rings have no mark or class code; the polygon's class applies to each of them.
 */
function readRings(reader: GeometryByteReader, gaiaClass: SpatiaLiteClass): Position[][] {
    return reader.readList(() => readLine(reader, gaiaClass));
}

function readLine(reader: GeometryByteReader, gaiaClass: SpatiaLiteClass): Position[] {
    if (!gaiaClass.isCompressed) {
        return reader.readPositions(gaiaClass);
    }
    const count = reader.readUInt32();
    const positions: Position[] = [];
    for (let i = 0; i < count; i++) {
        // The first position has no predecessor and the last is stored in full as well. Of four
        // positions, 0 and 3 are read in full and 1 and 2 as differences. A single position is
        // both first and last and is read in full.
        const previous = i === count - 1 ? undefined : positions.at(-1);
        positions.push(previous ? readStep(reader, gaiaClass, previous) : reader.readPosition(gaiaClass));
    }
    return positions;
}

/** Reads single-precision differences for x, y and Z. M is stored in full. */
function readStep(reader: GeometryByteReader, { hasZ, hasM }: Dimensions, previous: Position): Position {
    // The slice drops a previous M, so no difference is read for it. Differences add up, each
    // being applied to the position just restored.
    const position = previous.slice(0, hasZ ? 3 : 2).map((ordinate) => ordinate + reader.readFloat());
    if (hasM) {
        position.push(reader.readDouble());
    }
    return position;
}

/**
 * Consumes the byte as it checks it. A wrong mark means that the reader is out of step with the
 * format, so reading on would give arbitrary numbers.
 */
function expectMark(reader: GeometryByteReader, name: string, expected: number): void {
    const mark = reader.readUInt8();
    if (mark !== expected) {
        const wanted = expected.toString(16).toUpperCase();
        throw new GeometryError(`Expected gaia ${name} mark 0x${wanted}, got 0x${mark.toString(16)}`);
    }
}
