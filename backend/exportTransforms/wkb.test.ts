/*
 * Checks that binary geometry in WKB, SpatiaLite and GeoPackage form decodes to the expected
 * result or fails with the exact error. Small builders assemble the bytes, so a test can set one
 * type code, flag or count and keep the rest valid. Refusals are compared with complete messages,
 * including the offsets for truncated input.
 */
import { describe, expect, test } from "vitest";
import { GeometryError } from "./geometry.ts";
import { createGeometryByteReader } from "./geometryByteReader.ts";
import { decodeGeoPackageGeometry } from "./geoPackage.ts";
import { decodeSpatiaLiteGeometry } from "./spatiaLite.ts";
import { doubles, ewkt, int32, producedValues, uint8 } from "./testValues.ts";
import { decodeWkbGeometry, readCurvedWkbBody } from "./wkb.ts";

/** Little-endian; `word` is the type code with its flags. */
const wkb = (word: number, ...body: Uint8Array[]) => Buffer.concat([uint8(1), int32(word), ...body]);
const collection = (member: Uint8Array, flags = 0) => wkb(flags + 7, int32(1), member);
const truncated = (need: number, offset: number, remain: number) =>
    new GeometryError(
        "Unexpected end of buffer while reading geometry (truncated input): "
            + `need ${need} byte(s) at offset ${offset}, but only ${remain} remain`,
    );
/**
 * Eight bytes. The last four are the SRID, and 0, 0, 0, 1 gives a different number in each byte
 * order.
 */
const geoPackageHeader = (flags: number) => Buffer.concat([Buffer.from("GP"), uint8(0, flags), uint8(0, 0, 0, 1)]);
const ewkbZ = 0x80000000;
const ewkbSrid = 0x20000000;
const isoPointZ = wkb(1001, doubles([1, 2, 3]));
const ewkbPoint = wkb(ewkbSrid + 1, int32(4326), doubles([1, 2]));

describe("WKB", () => {
    test("the complete result for a curved value", () => {
        // 2008 splits into 2000 for M and 8 for a circular string. The arc becomes 65 positions,
        // so the last index is 64.
        const { geojson, ...rest } = decodeWkbGeometry(wkb(2008, int32(3), doubles([0, 0, 7, 5, 5, 7, 10, 0, 7])));
        const curvedWkt = "CIRCULARSTRING M (0 0 7,5 5 7,10 0 7)";
        expect(rest).toEqual({ srid: undefined, hasZ: false, hasM: true, pointCount: 65, curved: true, curvedWkt });
        expect(geojson).toMatchObject({ type: "LineString", coordinates: { 0: [0, 0, 7], 64: [10, 0, 7] } });
    });

    test("a member of a collection keeps its own format, unless the collection uses flags", () => {
        expect(ewkt(decodeWkbGeometry(collection(isoPointZ)))).toBe("GEOMETRYCOLLECTION (POINT (1 2 3))");
        // The member's SRID flag puts only that member in EWKB mode. Its SRID 4326 is read but
        // doesn't reach the result.
        expect(ewkt(decodeWkbGeometry(collection(ewkbPoint)))).toBe("GEOMETRYCOLLECTION (POINT (1 2))");
        const refusal = new GeometryError("Unsupported WKB geometry type 1001");
        expect(() => decodeWkbGeometry(collection(isoPointZ, ewkbZ))).toThrow(refusal);
    });

    // In the second row, the header and the count take 1 + 4 + 4 = 9 bytes and two of the three
    // announced positions take 32, so the next number is missing at offset 41.
    test.each([
        [truncated(1, 0, 0), uint8()],
        [truncated(8, 41, 0), wkb(2, int32(3), doubles([1, 2, 3, 4]))],
        [new GeometryError("Unsupported WKB geometry type 1001"), wkb(ewkbZ + 1001, doubles([1, 2, 3]))],
        [new GeometryError("Unsupported WKB geometry type 13"), wkb(13)],
        [new GeometryError("A MultiPoint can't hold a member of WKB type 2"), wkb(4, int32(1), wkb(2, int32(0)))],
        [new GeometryError("A CompoundCurve can't hold a member of WKB type 9"), wkb(9, int32(1), wkb(9, int32(0)))],
    ])("%s", (error, bytes) => {
        expect(() => decodeWkbGeometry(bytes)).toThrow(error);
    });

    test("a curve of an unknown type", () => {
        const header = { baseType: 13, hasZ: false, hasM: false, srid: undefined, isEwkbMode: false };
        const refusal = new GeometryError("Unsupported curve WKB type 13");
        // The empty reader shows that the type is refused before a byte is read. Decoding a whole
        // value doesn't get here with 13, as only types 8 to 12 are passed on as curves.
        expect(() => readCurvedWkbBody(createGeometryByteReader(uint8()), header)).toThrow(refusal);
    });
});

describe("SpatiaLite", () => {
    const hex = producedValues.SpatiaLite.values["MULTIPOLYGON (((0 0,4 0,0 4,0 0)))"];

    test("neither the outer markers nor an odd byte order matter", () => {
        // Byte order 2 is read as big-endian, so 000010e6 gives SRID 4326.
        const point = Buffer.from("ff02000010e6" + "00".repeat(32) + "7c000000013ff00000000000004000000000000000", "hex");
        expect(ewkt(decodeSpatiaLiteGeometry(point))).toBe("SRID=4326;POINT (1 2)");
    });

    test("SRID -1 means no SRID", () => {
        // Bytes 2 to 5 hold the SRID. With all bits set, they are -1 in either byte order.
        const bytes = Buffer.from(hex, "hex").fill(0xff, 2, 6);
        expect(decodeSpatiaLiteGeometry(bytes).srid).toBeUndefined();
    });

    // The offsets follow the layout: the MBR mark at 38, the class type at 39, the count at 43,
    // then the first member's mark at 47 and its class type at 48.
    test.each([
        ["MBR mark", 38, 0x7d, new GeometryError("Expected gaia MBR mark 0x7C, got 0x7d")],
        ["class type", 39, 9, new GeometryError("Unsupported gaia class type 9")],
        ["entity mark", 47, 0, new GeometryError("Expected gaia entity mark 0x69, got 0x0")],
        ["member's class type", 48, 1, new GeometryError("A MultiPolygon can't hold a member of gaia class type 1")],
    ])("a wrong %s", (_, offset, value, error) => {
        const bytes = Buffer.from(hex, "hex");
        bytes[offset] = value;
        expect(() => decodeSpatiaLiteGeometry(bytes)).toThrow(error);
    });

    test("offsets count from the second byte", () => {
        // The 39 bytes end with the mark at 38, so the class type is missing at index 39, which
        // the error counts as 38.
        expect(() => decodeSpatiaLiteGeometry(Buffer.from(hex, "hex").subarray(0, 39))).toThrow(truncated(4, 38, 0));
    });
});

test("GeoPackage: the SRID is the header's, in the header's byte order", () => {
    const geojson = { type: "Point", coordinates: [1, 2] };
    const geometry = { geojson, srid: 1, geomType: "Point", pointCount: 1, dimensions: "XY" };
    expect(decodeGeoPackageGeometry(Buffer.concat([geoPackageHeader(0), ewkbPoint]), 0)).toEqual({ ok: true, geometry });
    // Read as little-endian, 0, 0, 0, 1 is 0x01000000. The point's own SRID 4326 is ignored.
    expect(decodeGeoPackageGeometry(Buffer.concat([geoPackageHeader(1), ewkbPoint]), 0).geometry.srid).toBe(0x01000000);
    const empty = { geomType: "GeometryCollection", pointCount: 0, dimensions: "XY" };
    // Flag 0x10 marks an empty geometry, so the header is enough without a body.
    expect(decodeGeoPackageGeometry(geoPackageHeader(0x10), 32).geometry).toMatchObject(empty);
});
