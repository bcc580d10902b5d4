/*
 * Measures how many points per second the spatial decoders read, for one polygon of 100,000 points
 * and for as many single points. The small helpers assemble each format's bytes by hand, and
 * `formats` wraps them into functions that do nothing but decode. All values exist before the
 * clock starts, so encoding doesn't count. Both cases hold the same number of points, which makes
 * their results comparable.
 */
import {
    decodeClrGeometryBytes,
    decodeGeoPackageGeometry,
    decodeSdoGeometry,
    decodeSpatiaLiteGeometry,
    decodeWkbGeometry,
    type Position,
} from "../../backend/exportTransforms/index.ts";

const pointCount = 100_000;
const rounds = 7;

/** Each encoder returns a function that decodes its value. */
interface Format {
    polygon(ring: Position[]): () => unknown;
    point(position: Position): () => unknown;
}

const u8 = (...values: number[]) => Buffer.from(values);
/**
 * Typed arrays use the byte order of the machine, while the headers below announce little-endian.
 * The encoders therefore need a little-endian machine.
 */
const u32 = (...values: number[]) => Buffer.from(new Uint32Array(values).buffer);
const f64 = (values: number[]) => Buffer.from(new Float64Array(values).buffer);

/** The number of rings, the number of points, and the points. */
const rings = (ring: Position[]) => Buffer.concat([u32(1, ring.length), f64(ring.flat())]);

/**
 * The leading 1 announces little-endian. The type is 1 for a point, whose body is just the
 * coordinates, and 3 for a polygon, whose body starts with the number of rings.
 */
const wkb = (type: number, body: Buffer) => [u8(1), u32(type), body];
/**
 * The added flag says that a spatial reference id follows the type, so a polygon's type becomes
 * 0x20000003.
 */
const ewkb = (type: number, body: Buffer) => [u8(1), u32(0x20000000 + type, 4326), body];
const spatiaLite = (type: number, body: Buffer) => [u8(0, 1), u32(4326), f64([0, 0, 1, 1]), u8(0x7c), u32(type), body];
/**
 * The flags byte 1 means little-endian without an envelope, so plain WKB follows directly after
 * the reference id.
 */
const geoPackage = (type: number, body: Buffer) => [Buffer.from("GP"), u8(0, 1), u32(4326), ...wkb(type, body)];
const clr = (properties: number, ...body: Buffer[]) => [u32(4326), u8(1, properties), ...body];
/**
 * What follows the points of a polygon: one figure, an exterior ring that starts at point 0, then
 * one shape without a parent (0xffffffff is -1) that starts at figure 0 and has type 3, polygon.
 */
const clrPolygon = [u32(1), u8(2), u32(0, 1, 0xffffffff, 0), u8(3)];

/**
 * Fixes the second argument, so that the decoder fits the signature that `decoding` takes.
 */
const decodeGeoPackage = (bytes: Uint8Array) => decodeGeoPackageGeometry(bytes, 0);

const formats: Record<string, Format> = {
    WKB: {
        polygon: (ring) => decoding(decodeWkbGeometry, wkb(3, rings(ring))),
        point: (position) => decoding(decodeWkbGeometry, wkb(1, f64(position))),
    },
    EWKB: {
        polygon: (ring) => decoding(decodeWkbGeometry, ewkb(3, rings(ring))),
        point: (position) => decoding(decodeWkbGeometry, ewkb(1, f64(position))),
    },
    "SQL Server": {
        polygon: (ring) => decoding(decodeClrGeometryBytes, clr(4, u32(ring.length), f64(ring.flat()), ...clrPolygon)),
        // Property 12 is 4 for a valid value plus 8 for a single point. With the latter, the
        // coordinates follow without any counts.
        point: (position) => decoding(decodeClrGeometryBytes, clr(12, f64(position))),
    },
    SDO_GEOMETRY: {
        // This format is decoded from an object instead of bytes, so it doesn't go through
        // `decoding`. The object is still made outside the returned function to keep it out of the
        // timing.
        polygon(ring) {
            const value = { gtype: 2003, elemInfo: [1, 1003, 1], ordinates: ring.flat() };
            return () => decodeSdoGeometry(value);
        },
        point([x = 0, y = 0]) {
            const value = { gtype: 2001, point: { x, y } };
            return () => decodeSdoGeometry(value);
        },
    },
    SpatiaLite: {
        polygon: (ring) => decoding(decodeSpatiaLiteGeometry, spatiaLite(3, rings(ring))),
        point: (position) => decoding(decodeSpatiaLiteGeometry, spatiaLite(1, f64(position))),
    },
    GeoPackage: {
        polygon: (ring) => decoding(decodeGeoPackage, geoPackage(3, rings(ring))),
        point: (position) => decoding(decodeGeoPackage, geoPackage(1, f64(position))),
    },
};

export async function bench(): Promise<{ name: string; value: number; unit: string }[]> {
    // Points on the unit circle. Dividing by one less than the count puts the last point at the
    // full turn, which closes the ring apart from rounding.
    const positions = Array.from({ length: pointCount }, (_, i): Position => {
        const angle = (2 * Math.PI * i) / (pointCount - 1);
        return [Math.cos(angle), Math.sin(angle)];
    });
    return Object.entries(formats).flatMap(([name, { polygon, point }]) => [
        { name: `${name}, one polygon`, value: pointsPerSecond([polygon(positions)]), unit: "points/s" },
        { name: `${name}, single points`, value: pointsPerSecond(positions.map(point)), unit: "points/s" },
    ]);
}

/** The median round, since the first ones run before the code is compiled. */
function pointsPerSecond(decoders: (() => unknown)[]): number {
    const times = Array.from({ length: rounds }, () => {
        const start = performance.now();
        for (const decode of decoders) {
            decode();
        }
        return performance.now() - start;
    });
    times.sort((a, b) => a - b);
    return Math.round((pointCount / times[Math.floor(rounds / 2)]!) * 1000);
}

/**
 * Joins the parts once, and every round then decodes the same bytes.
 */
function decoding(decode: (bytes: Uint8Array) => unknown, parts: Buffer[]): () => unknown {
    const bytes = Buffer.concat(parts);
    return () => decode(bytes);
}
