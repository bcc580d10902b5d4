/*
 * Checks that SQL Server's spatial values come out as the expected text, GeoJSON or error, both
 * from raw bytes and from a record that the driver has parsed. The byte cases are short lists of
 * numbers that `clrBytes` packs into a value, which the decoder then reads back.
 * `splitCompositeFigure` is also called directly, on points whose x is their own index, so the
 * expected runs read as index ranges. The error cases compare messages, so rewording one in the
 * decoder means rewording it here.
 */
import { describe, expect, test } from "vitest";
import { decodeClrGeometryBytes, decodeClrGeometryObject } from "./clrGeometry.ts";
import { splitCompositeFigure } from "./clrShapes.ts";
import { GeometryError } from "./geometry.ts";
import { clrBytes, ewkt, type ClrParts } from "./testValues.ts";

/**
 * Bits of the properties byte, added up to combine them: hasZ + hasM + singleSegment is 1 + 2 + 16
 * = 19. They have to match the masks in the decoder's `properties`.
 */
const hasZ = 1;
const hasM = 2;
const singlePoint = 8;
const singleSegment = 16;
/**
 * Ordinates are flat x/y pairs, so these ten numbers are five points, the last equal to the first.
 * With the four points of `hole` behind them, the next figure starts at point 5 + 4 = 9.
 */
const square = [0, 0, 4, 0, 4, 4, 0, 4, 0, 0];
const hole = [1, 1, 1, 2, 2, 2, 1, 1];
/**
 * Start, middle and end of an arc on the circle around (1 0) with radius 1.
 */
const halfCircle = [0, 0, 1, 1, 2, 0];

describe("SQL Server's bytes", () => {
    // A figure is [attribute, pointOffset], a shape [parentOffset, figureOffset, type]. In the
    // multipolygon, shape 2 has figure offset -1 and stays empty, so shape 1 runs from figure 0 up
    // to the start of shape 3 and owns figures 0 and 1, the square and its hole. In the curve
    // polygon, the segments 3, 2, 2, 0 are shared out in ring order: the first ring takes 3 and 2
    // for its four points, the plain ring takes none, and the last takes 2 and 0.
    test.each<[string, ClrParts]>([
        ["POINT (1 2)", { version: 1, srid: -2, properties: singlePoint, ordinates: [1, 2] }],
        ["POINT ZM (1 2 3 4)", { properties: hasZ + hasM + singlePoint + singleSegment, ordinates: [1, 2, 3, 4] }],
        [
            "SRID=4326;LINESTRING ZM (1 2 5 7,3 4 6 8)",
            { srid: 4326, properties: hasZ + hasM + singleSegment, ordinates: [1, 2, 3, 4, 5, 6, 7, 8] },
        ],
        ["POINT EMPTY", { ordinates: [], shapes: [[-1, -1, 1]] }],
        ["POLYGON EMPTY", { ordinates: [], shapes: [[-1, 0, 3]] }],
        [
            "LINESTRING M (1 2 5,3 4 6)",
            { properties: hasM, ordinates: [1, 2, 3, 4, 5, 6], pointCount: 2, figures: [[1, 0]], shapes: [[-1, 0, 2]] },
        ],
        [
            "MULTIPOINT (1 2,3 4)",
            {
                ordinates: [1, 2, 3, 4],
                figures: [
                    [1, 0],
                    [1, 1],
                ],
                shapes: [
                    [-1, 0, 4],
                    [0, 0, 1],
                    [0, -1, 1],
                    [0, 1, 1],
                ],
            },
        ],
        [
            "MULTIPOLYGON (((0 0,4 0,4 4,0 4,0 0),(1 1,1 2,2 2,1 1)),EMPTY,((0 0,4 0,4 4,0 4,0 0)))",
            {
                ordinates: [...square, ...hole, ...square],
                figures: [
                    [2, 0],
                    [0, 5],
                    [2, 9],
                ],
                shapes: [
                    [-1, 0, 6],
                    [0, 0, 3],
                    [0, -1, 3],
                    [0, 2, 3],
                ],
            },
        ],
        [
            "GEOMETRYCOLLECTION (GEOMETRYCOLLECTION (POINT (1 2)),LINESTRING (3 4,5 6))",
            {
                ordinates: [1, 2, 3, 4, 5, 6],
                figures: [
                    [1, 0],
                    [1, 1],
                ],
                shapes: [
                    [-1, 0, 7],
                    [0, 0, 7],
                    [1, 0, 1],
                    [0, 1, 2],
                ],
            },
        ],
        ["CIRCULARSTRING (0 0,1 1,2 0)", { ordinates: halfCircle, figures: [[2, 0]], shapes: [[-1, 0, 8]] }],
        ["COMPOUNDCURVE EMPTY", { ordinates: [], shapes: [[-1, -1, 9]] }],
        [
            "CURVEPOLYGON (COMPOUNDCURVE (CIRCULARSTRING (0 0,1 1,2 0),(2 0,0 0)),(1 1,1 2,2 2,1 1),COMPOUNDCURVE ((0 0,1 1,2 0)))",
            {
                ordinates: [...halfCircle, 0, 0, ...hole, ...halfCircle],
                figures: [
                    [3, 0],
                    [1, 4],
                    [3, 8],
                ],
                shapes: [[-1, 0, 10]],
                segments: [3, 2, 2, 0],
            },
        ],
        [
            "GEOMETRYCOLLECTION (POINT (9 9),COMPOUNDCURVE (CIRCULARSTRING (0 0,1 1,2 0)),COMPOUNDCURVE ((0 0,1 1,2 0)))",
            {
                ordinates: [9, 9, ...halfCircle, ...halfCircle],
                figures: [
                    [0, 0],
                    [3, 1],
                    [3, 4],
                ],
                shapes: [
                    [-1, 0, 7],
                    [0, 0, 1],
                    [0, 1, 9],
                    [0, 2, 9],
                ],
                segments: [3, 2, 0],
            },
        ],
    ])("%s", (text, parts) => {
        // Text keeps the arcs visible, whereas the GeoJSON of a curve consists of straight pieces.
        expect(ewkt(decodeClrGeometryBytes(clrBytes(parts)))).toBe(text);
    });

    test("geography stores the latitude first", () => {
        // 52.5 is the latitude. GeoJSON wants the longitude first, so the pair has to come out
        // swapped.
        const bytes = clrBytes({ srid: 4326, properties: singlePoint, ordinates: [52.5, 13.4] });
        expect(decodeClrGeometryBytes(bytes, "geography").geojson).toEqual({ type: "Point", coordinates: [13.4, 52.5] });
    });

    test("a missing Z or M only leaves a gap before another ordinate", () => {
        // After the three x/y pairs come the Z values NaN, NaN, 5 and then the M values NaN, 7,
        // NaN.
        const bytes = clrBytes({
            properties: hasZ + hasM,
            ordinates: [0, 0, 1, 1, 2, 2, NaN, NaN, 5, NaN, 7, NaN],
            pointCount: 3,
            figures: [[1, 0]],
            shapes: [[-1, 0, 2]],
        });
        // The first point has neither value and keeps two numbers. The second needs NaN in the
        // place of Z so that 7 stays in the place of M. The third drops its missing M because
        // nothing follows it.
        const coordinates = [
            [0, 0],
            [1, 1, NaN, 7],
            [2, 2, 5],
        ];
        expect(decodeClrGeometryBytes(bytes).geojson).toEqual({ type: "LineString", coordinates });
    });

    // A valid line of five points with one figure and one shape. Each case below replaces some of
    // its parts, which is why the point offsets in the messages are limited to 0..5.
    const line: ClrParts = { ordinates: square, figures: [[1, 0]], shapes: [[-1, 0, 2]] };
    test.each<[string, ClrParts]>([
        ["MS-SSCLRT: null geometry (SRID -1)", { ...line, srid: -1 }],
        ["Unsupported MS-SSCLRT version 3", { ...line, version: 3 }],
        ["Unsupported MS-SSCLRT shape type 11", { ...line, shapes: [[-1, -1, 11]] }],
        ["MS-SSCLRT: shape figureOffset 2 out of range (0..1)", { ...line, shapes: [[-1, 2, 2]] }],
        ["MS-SSCLRT: figure pointOffset -1 out of range (0..5)", { ...line, figures: [[1, -1]] }],
        [
            "MS-SSCLRT: figure pointOffset 6 out of range (0..5)",
            {
                ...line,
                figures: [
                    [1, 1],
                    [1, 6],
                ],
            },
        ],
        // Otherwise every second figure could use all points again.
        [
            "MS-SSCLRT: figure pointOffset 0 out of range (5..5)",
            {
                ...line,
                figures: [
                    [1, 0],
                    [1, 5],
                    [1, 0],
                ],
                shapes: [[-1, 0, 3]],
            },
        ],
        [
            "MS-SSCLRT: parentOffset 1 of shape 1 is not an earlier shape",
            {
                ...line,
                shapes: [
                    [-1, 0, 7],
                    [1, 0, 7],
                ],
            },
        ],
        ["MS-SSCLRT: shape 0 is missing (0 shapes)", { ...line, shapes: [] }],
        [
            "MS-SSCLRT: a shape of type 6 can't hold one of type 2",
            {
                ...line,
                shapes: [
                    [-1, 0, 6],
                    [0, 0, 2],
                ],
            },
        ],
    ])("%s", (message, parts) => {
        // Given an error object, `toThrow` compares the whole message; a string would also match a
        // longer message that contains it.
        expect(() => decodeClrGeometryBytes(clrBytes(parts))).toThrow(new GeometryError(message));
    });
});

/** Returns each run with its first and last position, followed by the next unused segment. */
function split(count: number, types: number[]): unknown[] {
    const positions = Array.from({ length: count }, (_, i) => [i, 0]);
    // The last argument makes the split start at segment 0, so the returned index equals the
    // number of segments used.
    const { runs, nextSegment } = splitCompositeFigure(
        positions,
        types.map((type) => ({ type })),
        0,
    );
    return [...runs.map(({ kind, coordinates }) => `${kind} ${coordinates[0]?.[0]}-${coordinates.at(-1)?.[0]}`), nextSegment];
}

describe("the runs of a composite figure", () => {
    // In the first case, segment 2 opens a line, 1 switches to an arc over two more points, and 0
    // switches back to a line that reaches point 4. The fourth segment is left over, hence 3. The
    // other two differ in their second segment: 1 extends the arc, while 3 opens a new one of the
    // same kind.
    test.each([
        { count: 5, types: [2, 1, 0, 2], runs: ["line 0-1", "arc 1-3", "line 3-4", 3] },
        { count: 5, types: [3, 1], runs: ["arc 0-4", 2] },
        { count: 5, types: [3, 3], runs: ["arc 0-2", "arc 2-4", 2] },
    ])("$types over $count points", ({ count, types, runs }) => {
        expect(split(count, types)).toEqual(runs);
    });

    // The order of the checks matters for the last case: type 9 is reported as unknown because a
    // run is already open. As the first segment it would get the message about FIRST_* segments.
    // In the case before it, the second arc would need point 4, but four points end at index 3.
    test.each([
        { count: 1, types: [2], message: "MS-SSCLRT: composite figure has too few points" },
        { count: 3, types: [2], message: "MS-SSCLRT: composite figure ran out of segments before its points" },
        { count: 3, types: [0, 0], message: "MS-SSCLRT: composite run must start with a FIRST_* segment (type 0)" },
        { count: 4, types: [3, 1], message: "MS-SSCLRT: segment overruns composite figure points" },
        { count: 4, types: [3, 9], message: "MS-SSCLRT: unknown segment type 9" },
    ])("$message", ({ count, types, message }) => {
        expect(() => split(count, types)).toThrow(new GeometryError(message));
    });
});

test("a value that the driver has parsed", () => {
    // Neither `attribute` nor `segments` is given, so their defaults are used. One height is null,
    // which must not turn into a third number.
    const record = {
        srid: 4326,
        points: [
            { x: 1, y: 2, z: null },
            { x: 3, y: 4, z: 5 },
        ],
        figures: [{ pointOffset: 0 }],
        shapes: [{ parentOffset: -1, figureOffset: 0, type: 2 }],
    };
    // A single numeric z is enough for `hasZ`. `toEqual` ignores keys that are undefined, so
    // optional results needn't be listed.
    expect(decodeClrGeometryObject(record)).toEqual({
        geojson: {
            type: "LineString",
            coordinates: [
                [1, 2],
                [3, 4, 5],
            ],
        },
        srid: 4326,
        hasZ: true,
        hasM: false,
        pointCount: 2,
    });
    // Only the first two numbers change places; the height stays third.
    const swapped = [
        [2, 1],
        [4, 3, 5],
    ];
    expect(decodeClrGeometryObject(record, "geography").geojson).toEqual({ type: "LineString", coordinates: swapped });
});
