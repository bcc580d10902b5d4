import type { EngineId } from "../../language/engines.ts";
import type { Dimensions } from "./geometry.ts";
import { createGeometryByteReader, type GeometryByteReader } from "./geometryByteReader.ts";
import { decodeShape, geoPackageHeadLength } from "./spatialValue.ts";
import { readWkbHeader, splitTypeCode } from "./wkb.ts";

/** In the order of their WKB codes, starting from 1. */
const types = [
    "Point",
    "LineString",
    "Polygon",
    "MultiPoint",
    "MultiLineString",
    "MultiPolygon",
    "GeometryCollection",
    "CircularString",
    "CompoundCurve",
    "CurvePolygon",
    "MultiCurve",
    "MultiSurface",
] as const;

/** In the order of the last digits of Oracle's types, starting from 1. */
const sdoTypes = ["Point", "LineString", "Polygon", "GeometryCollection", "MultiPoint", "MultiLineString", "MultiPolygon"];

export interface ShapeSummary {
    /** Undefined if only the end of a long value contains it. */
    type?: string;
    /** Includes the closing points of rings. Undefined for curves, and if it can't be determined. */
    pointCount?: number;
    /** Only set for a point. */
    place?: [x: number, y: number];
}

/** Describes a shape. Throws a `GeometryError` that says what is wrong. */
export function summarizeShape(engine: EngineId, type: string, value: Uint8Array | string): ShapeSummary {
    const { geojson, pointCount, curvedWkt } = decodeShape(engine, type, value);
    if (curvedWkt !== undefined) {
        return { type: types.find((name) => new RegExp(`^${name}\\b`, "i").test(curvedWkt)) ?? geojson.type };
    }
    const [x, y] = geojson.type === "Point" ? geojson.coordinates : [];
    return { type: geojson.type, pointCount, ...(x !== undefined && y !== undefined && { place: [x, y] }) };
}

/**
 * Counts the points of a list from its beginning. `rest` is the number of bytes that follow. Each part of a list has 9 bytes of its own,
 * and each ring has 4.
 */
function countPoints(type: number, reader: GeometryByteReader, { hasZ, hasM }: Dimensions, rest: number): number | undefined {
    const count = reader.readUInt32();
    const own = { 3: 4, 5: 9, 6: 13 }[type];
    if (type === 2 || type === 4) {
        return count;
    }
    // The holes of several polygons can't be counted. Each one makes the result a quarter too large.
    return own === undefined ? undefined : Math.floor((rest - 4 - count * own) / (16 + (hasZ ? 8 : 0) + (hasM ? 8 : 0)));
}

function summarizeWkbStart(bytes: Uint8Array, length: number): ShapeSummary {
    const reader = createGeometryByteReader(bytes);
    const header = readWkbHeader(reader, false);
    const rest = length - (header.srid === undefined ? 5 : 9);
    return { type: types[header.baseType - 1], pointCount: countPoints(header.baseType, reader, header, rest) };
}

function summarizeSpatiaLiteStart(bytes: Uint8Array, length: number): ShapeSummary {
    const reader = createGeometryByteReader(bytes.subarray(39));
    reader.littleEndian = bytes[1] === 1;
    const { baseType, ...dimensions } = splitTypeCode(reader.readUInt32());
    return { type: types[baseType - 1], pointCount: countPoints(baseType, reader, dimensions, length - 44) };
}

/** Describes a shape from the beginning of a long value. `length` is that of the complete value, in bytes or characters. */
export function summarizeShapeStart(engine: EngineId, start: Uint8Array | string, length: number): ShapeSummary {
    if (typeof start === "string") {
        const shape = Number(/^\S*SDO_GEOMETRY\(\d\d(\d\d)/.exec(start)?.[1] ?? 0);
        return { type: sdoTypes[shape - 1] };
    }
    switch (engine) {
        case "mssql":
            return { pointCount: new DataView(start.buffer, start.byteOffset).getUint32(6, true) };
        case "mysql":
            return summarizeWkbStart(start.subarray(4), length - 4);
        case "sqlite": {
            const head = geoPackageHeadLength(start);
            return head === undefined ? summarizeSpatiaLiteStart(start, length) : summarizeWkbStart(start.subarray(head), length - head);
        }
        default:
            return summarizeWkbStart(start, length);
    }
}
