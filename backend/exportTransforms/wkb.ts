/*
 * Decodes well-known binary, in its ISO form or as EWKB, into GeoJSON with the SRID, the
 * dimensions and, for curves, a WKT text that keeps the arcs. A header is read first, and its base
 * type then selects the reader for a collection, a curved shape or a linear shape. Members of
 * collections and multi-part shapes have headers of their own, which go through the same header
 * function. All share one byte reader whose position moves on with each read, so the calls have to
 * follow the order of the bytes.
 */
import {
    linearizeCurvedGeometry,
    type CompoundSegment,
    type CurvedGeometry,
    type CurveMember,
    type CurvePolygon,
    type Polygon,
} from "./curves.ts";
import {
    checkNesting,
    decodedGeometry,
    GeometryError,
    makeMultiPoint,
    type DecodedGeometry,
    type Dimensions,
    type Geometry,
} from "./geometry.ts";
import { createGeometryByteReader, type GeometryByteReader } from "./geometryByteReader.ts";
import { curvedGeometryToWkt, geometryToWkt, taggedWkt } from "./wkt.ts";

/**
 * The flags are the three highest bits of the type word. In JavaScript, `&` gives a negative
 * number for ewkbZ, so a test for a flag has to compare with 0 by `!==` or `===`, not by `>`.
 */
const ewkbZ = 0x80000000;
const ewkbM = 0x40000000;
const ewkbSrid = 0x20000000;
const ewkbTypeMask = 0x1fffffff;

const typeCodes = { Point: 1, LineString: 2, Polygon: 3 };

export interface WkbHeader extends Dimensions {
    /** From 1 for a point to 12 for a multi-surface, without the part that contains the dimensions. */
    baseType: number;
    srid: number | undefined;
    /** In EWKB mode, only the flags contain the dimensions. An ISO code such as 1001 is an unknown type. */
    isEwkbMode: boolean;
}

export interface WkbGeometry {
    geojson: Geometry;
    header: WkbHeader;
    /** Undefined if nothing is curved. */
    curvedWkt?: string;
}

export function decodeWkbGeometry(bytes: Uint8Array): DecodedGeometry {
    const { geojson, header, curvedWkt } = readWkbGeometry(createGeometryByteReader(bytes), false);
    // Only the outermost header counts for the SRID and the dimensions. Those of members are read
    // but not reported here.
    return decodedGeometry(geojson, header.srid, header, curvedWkt);
}

export function readWkbHeader(reader: GeometryByteReader, forceEwkb: boolean): WkbHeader {
    // The byte order has to come first, since it applies to the word after it.
    reader.readByteOrder();
    const word = reader.readUInt32();
    const code = word & ewkbTypeMask;
    // Any flag makes the code differ from the word: 0x20000001 gives code 1, so it's EWKB. 1001
    // stays 1001 and is split as an ISO code, unless the parent is in EWKB mode.
    const isEwkbMode = forceEwkb || code !== word;
    // With the flag set, four more bytes precede the body. Leaving them unread would shift all
    // that follows.
    const srid = (word & ewkbSrid) === 0 ? undefined : reader.readUInt32();
    if (isEwkbMode) {
        return { baseType: code, hasZ: (word & ewkbZ) !== 0, hasM: (word & ewkbM) !== 0, srid, isEwkbMode };
    }
    const { baseType, hasZ, hasM } = splitTypeCode(code);
    return { baseType, hasZ, hasM, srid, isEwkbMode };
}

/** The thousands of an ISO type code contain the dimensions: 1 for Z, 2 for M, 3 for both. */
export function splitTypeCode(code: number): Dimensions & { baseType: number } {
    // 3001 gives 3 and base type 1, with Z and M. From 4000 on, the code stays whole and is later
    // refused as unknown.
    const thousands = code < 4000 ? Math.floor(code / 1000) : 0;
    return { baseType: code - thousands * 1000, hasZ: (thousands & 1) !== 0, hasM: (thousands & 2) !== 0 };
}

export function readWkbGeometry(reader: GeometryByteReader, forceEwkb: boolean, depth = 0): WkbGeometry {
    const header = readWkbHeader(reader, forceEwkb);
    if (header.baseType === 7) {
        return readWkbCollection(reader, header, depth);
    }
    if (header.baseType >= 8 && header.baseType <= 12) {
        const { curved, geojson } = readCurvedWkbBody(reader, header);
        return { geojson, header, curvedWkt: curvedGeometryToWkt(curved, header.hasZ, header.hasM) };
    }
    // Unknown types such as 0 or 13 also end up here and are refused.
    return { geojson: readLinearWkbBody(reader, header), header };
}

export function readLinearWkbBody(reader: GeometryByteReader, header: WkbHeader): Geometry {
    switch (header.baseType) {
        case 1:
            return { type: "Point", coordinates: reader.readPoint(header) };
        case 2:
            return { type: "LineString", coordinates: reader.readPositions(header) };
        case 3:
            // Rings are bare lists of positions without headers, unlike the members of the
            // multi-part types below.
            return { type: "Polygon", coordinates: reader.readList(() => reader.readPositions(header)) };
        case 4:
            return makeMultiPoint(reader.readList(() => readWkbMember(reader, header, "Point", "MultiPoint").coordinates));
        case 5:
            return {
                type: "MultiLineString",
                coordinates: reader.readList(() => readWkbMember(reader, header, "LineString", "MultiLineString").coordinates),
            };
        case 6:
            return {
                type: "MultiPolygon",
                coordinates: reader.readList(() => readWkbMember(reader, header, "Polygon", "MultiPolygon").coordinates),
            };
        default:
            throw new GeometryError(`Unsupported WKB geometry type ${header.baseType}`);
    }
}

export function readWkbMember<Type extends keyof typeof typeCodes>(
    reader: GeometryByteReader,
    parent: WkbHeader,
    memberType: Type,
    parentType: string,
): Extract<Geometry, { type: Type }> {
    // The parent passes on its mode but not its dimensions. The member's own header decides those.
    const header = readWkbHeader(reader, parent.isEwkbMode);
    if (header.baseType !== typeCodes[memberType]) {
        throw wrongMember(parentType, header);
    }
    // The cast holds because the base type was compared just before.
    return readLinearWkbBody(reader, header) as Extract<Geometry, { type: Type }>;
}

export function readWkbCollection(reader: GeometryByteReader, header: WkbHeader, depth = 0): WkbGeometry {
    // Checked before the members are read, so deep nesting is refused before the recursion goes
    // further. An outermost collection counts as level 1.
    checkNesting(depth + 1);
    const members = reader.readList(() => readWkbGeometry(reader, header.isEwkbMode, depth + 1));
    const geojson: Geometry = { type: "GeometryCollection", geometries: members.map((member) => member.geojson) };
    // Also true for an empty collection, which therefore gets no WKT.
    if (members.every((member) => member.curvedWkt === undefined)) {
        return { geojson, header };
    }
    const { hasZ, hasM } = header;
    // One curved member is enough to need a text for the whole collection, so the straight ones
    // get theirs here.
    const texts = members.map((member) => member.curvedWkt ?? geometryToWkt(member.geojson, hasZ, hasM));
    return { geojson, header, curvedWkt: taggedWkt("GEOMETRYCOLLECTION", hasZ, hasM, texts) };
}

export function readCurvedWkbBody(reader: GeometryByteReader, header: WkbHeader): { curved: CurvedGeometry; geojson: Geometry } {
    const curved = readCurvedShape(reader, header);
    // Both forms are returned, because the WKT needs the true arcs while GeoJSON has only straight
    // lines.
    return { curved, geojson: linearizeCurvedGeometry(curved, reader.arcAllowance) };
}

function readCurvedShape(reader: GeometryByteReader, header: WkbHeader): CurvedGeometry {
    switch (header.baseType) {
        case 8:
            return { type: "CircularString", coordinates: reader.readPositions(header) };
        case 9:
            return { type: "CompoundCurve", segments: readSegments(reader, header) };
        case 10:
            return readCurvePolygon(reader, header);
        case 11:
            return { type: "MultiCurve", members: reader.readList(() => readCurve(reader, header, "MultiCurve")) };
        case 12:
            return { type: "MultiSurface", members: reader.readList(() => readSurface(reader, header)) };
        default:
            throw new GeometryError(`Unsupported curve WKB type ${header.baseType}`);
    }
}

function readCurvePolygon(reader: GeometryByteReader, header: WkbHeader): CurvePolygon {
    // Each ring has its own header here, since it may be a line, an arc string or a compound
    // curve.
    return { type: "CurvePolygon", rings: reader.readList(() => readCurve(reader, header, "CurvePolygon")) };
}

function readSurface(reader: GeometryByteReader, parent: WkbHeader): CurvePolygon | Polygon {
    const header = readWkbHeader(reader, parent.isEwkbMode);
    switch (header.baseType) {
        case 3:
            return readLinearWkbBody(reader, header) as Polygon;
        case 10:
            return readCurvePolygon(reader, header);
        default:
            throw wrongMember("MultiSurface", header);
    }
}

function readCurve(reader: GeometryByteReader, parent: WkbHeader, parentType: string): CurveMember {
    const header = readWkbHeader(reader, parent.isEwkbMode);
    // A compound curve is accepted here but not by readSegment, so compound curves can't be nested
    // and the recursion needs no depth check.
    return header.baseType === 9 ? { kind: "compound", segments: readSegments(reader, header) } : readSegment(reader, header, parentType);
}

function readSegments(reader: GeometryByteReader, parent: WkbHeader): CompoundSegment[] {
    return reader.readList(() => readSegment(reader, readWkbHeader(reader, parent.isEwkbMode), "CompoundCurve"));
}

function readSegment(reader: GeometryByteReader, header: WkbHeader, parentType: string): CompoundSegment {
    if (header.baseType !== 2 && header.baseType !== 8) {
        throw wrongMember(parentType, header);
    }
    return { kind: header.baseType === 2 ? "line" : "arc", coordinates: reader.readPositions(header) };
}

function wrongMember(parentType: string, { baseType }: WkbHeader): GeometryError {
    return new GeometryError(`A ${parentType} can't hold a member of WKB type ${baseType}`);
}
