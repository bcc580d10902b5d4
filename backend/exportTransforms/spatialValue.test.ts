/*
 * Checks decoding and summarizing of shapes in the form in which each engine delivers them,
 * through the functions exported by the index. Binary values are built from small helpers and
 * textual ones written out, and the results are compared as well-known text with the reference
 * system. Further tests cover the recognition of SQLite's formats and summaries made from only the
 * first bytes of a long value.
 */
import { expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { decodeShape, isSqliteGeometry, summarizeShape, summarizeShapeStart } from "./index.ts";
import { clrBytes, doubles, ewkt, int32, producedValues, uint8 } from "./testValues.ts";

/**
 * Builds the constructor call as text. The point is passed complete, or as NULL, while elements
 * and ordinates are bare lists that get their array constructors here.
 */
const sdo = (gtype: number, srid: string, point: string, elements: string, ordinates: string): string =>
    `MDSYS.SDO_GEOMETRY(${gtype}, ${srid}, ${point}, ${elements && `MDSYS.SDO_ELEM_INFO_ARRAY(${elements})`}, ${ordinates && `MDSYS.SDO_ORDINATE_ARRAY(${ordinates})`})`;
const none = "NULL";

// Besides the formats, the cases fix some conversions: the CLR geography stores 54 before 10 but
// yields 10 54, Oracle's 8307 becomes 4326, and a NULL reference system leaves no prefix. A path
// in square brackets stays open, whereas one in parentheses gets its first position again at the
// end.
test.each<[EngineId, string, string | Uint8Array, string]>([
    ["mysql", "point", Buffer.concat([int32(4326), uint8(1), int32(1), doubles([1, 2])]), "SRID=4326;POINT (1 2)"],
    ["mssql", "geography", clrBytes({ srid: 4326, properties: 0x0c, ordinates: [54, 10] }), "SRID=4326;POINT (10 54)"],
    [
        "oracle",
        "MDSYS.SDO_GEOMETRY",
        `MDSYS.SDO_GEOMETRY(3001, 8307, MDSYS.SDO_POINT_TYPE(10, .5, -3), ${none}, ${none})`,
        "SRID=4326;POINT Z (10 0.5 -3)",
    ],
    ["oracle", "MDSYS.SDO_GEOMETRY", sdo(2003, none, none, "1, 1003, 3", "0, 0, 2, 1"), "POLYGON ((0 0,2 0,2 1,0 1,0 0))"],
    ["oracle", "MDSYS.SDO_GEOMETRY", sdo(2002, "25832", none, "1, 2, 2", "0, 0, 1, 1, 2, 0"), "SRID=25832;CIRCULARSTRING (0 0,1 1,2 0)"],
    ["pgsql", "point", "(1e+20,-2.5)", "POINT (100000000000000000000 -2.5)"],
    ["pgsql", "lseg", "[(0,0),(1,2)]", "LINESTRING (0 0,1 2)"],
    ["pgsql", "box", "(3,4),(1,2)", "POLYGON ((1 2,3 2,3 4,1 4,1 2))"],
    ["pgsql", "path", "[(0,0),(1,2)]", "LINESTRING (0 0,1 2)"],
    ["pgsql", "path", "((0,0),(1,2),(3,0))", "LINESTRING (0 0,1 2,3 0,0 0)"],
    ["pgsql", "polygon", "((0,0),(1,2),(3,0))", "POLYGON ((0 0,1 2,3 0,0 0))"],
])("%s %s", (engine, type, value, text) => {
    expect(ewkt(decodeShape(engine, type, value))).toBe(text);
});

test("a circle of PostgreSQL is a curve", () => {
    const { curvedWkt, geojson } = decodeShape("pgsql", "circle", "<(1,2),5>");
    // The arc starts to the right of the centre, at 1 + 5, 2.
    expect(curvedWkt).toMatch(/^CURVEPOLYGON \(CIRCULARSTRING \(6 2,/);
    const [ring = []] = geojson.type === "Polygon" ? geojson.coordinates : [];
    expect(ring.length).toBeGreaterThan(100);
    // Each vertex of the straight version must still lie on the circle, at a distance of 5 from 1
    // 2.
    expect(ring.every(([x = 0, y = 0]) => Math.abs(Math.hypot(x - 1, y - 2) - 5) < 1e-9)).toBe(true);
});

// Empty, cut off and foreign text must all fail with the same clear message.
test.each(["", "MDSYS.SDO_GEOMETRY(2003, NULL", "MDSYS.OTHER(1)"])("%j is refused with a GeometryError", (text) => {
    expect(() => decodeShape("oracle", "MDSYS.SDO_GEOMETRY", text)).toThrow("This isn't an SDO_GEOMETRY");
});

test("SQLite's shapes are distinguished from other bytes", () => {
    const { SpatiaLite, GeoPackage } = producedValues;
    for (const hex of [SpatiaLite, GeoPackage].flatMap(({ values }) => Object.values(values))) {
        expect(isSqliteGeometry(Buffer.from(hex, "hex"))).toBe(true);
    }
    // The rejected values include the two letters of a GeoPackage without the rest of its head,
    // and 60 zero bytes, which are long enough for SpatiaLite but lack its marks.
    expect(["", "4750", "89504e470d0a1a0a", "00".repeat(60)].some((hex) => isSqliteGeometry(Buffer.from(hex, "hex")))).toBe(false);
});

/**
 * 40 positions from 0 0 to 39 4, as a flat list of 80 numbers.
 */
const points = Array.from({ length: 40 }, (_, at) => [at, at % 7]).flat();
/**
 * The leading 1 marks the numbers as little-endian.
 */
const wkb = (type: number, ...body: Uint8Array[]): Buffer => Buffer.concat([uint8(1), int32(type), ...body]);
/**
 * A count and its positions take 4 + 40 * 16 = 644 bytes, so even one run is far longer than the
 * part given to the summary.
 */
const run = Buffer.concat([int32(40), doubles(points)]);
/**
 * The head puts the 0x7c mark at index 38, behind 2 bytes, the reference system and four doubles.
 * The class code follows at 39.
 */
const spatiaLite = (type: number, ...body: Uint8Array[]): Buffer =>
    Buffer.concat([uint8(0, 1), int32(4326), doubles([0, 0, 39, 6]), uint8(0x7c), int32(type), ...body, uint8(0xfe)]);

// For the polygon with a hole the count comes from the length: 1301 bytes less 4 for the reference
// system and 5 for the WKB header leave 1292. Taking off the ring count and two point counts
// leaves 1280, or 80 points of 16 bytes.
test.each<[string, EngineId, Buffer]>([
    ["line", "pgsql", wkb(2, run)],
    ["polygon with a hole", "mysql", Buffer.concat([int32(0), wkb(3, int32(2), run, run)])],
    ["polygon with Z", "pgsql", wkb(1003, int32(1), int32(40), doubles([...points, ...points.slice(0, 40)]))],
    ["lines", "pgsql", wkb(5, int32(2), wkb(2, run), wkb(2, run))],
    ["polygons", "pgsql", wkb(6, int32(2), wkb(3, int32(1), run), wkb(3, int32(1), run))],
    ["polygon of a GeoPackage", "sqlite", Buffer.concat([Buffer.from("GP\0\x01"), int32(4326), wkb(3, int32(1), run)])],
    ["polygon of SpatiaLite", "sqlite", spatiaLite(3, int32(1), run)],
])("the beginning of a long value tells as much as the whole: %s", (_, engine, value) => {
    const { type, pointCount } = summarizeShape(engine, "geometry", value);
    // The complete length is passed along with the 250 bytes, because the points beyond the cut
    // can only be derived from it.
    expect(summarizeShapeStart(engine, value.subarray(0, 250), value.length)).toEqual({ type, pointCount });
});
