/*
 * Checks that arcs become short straight lines with the right number of positions, and that curved
 * and plain geometries are written as the expected WKT. The counts in the arc tests follow from
 * 128 steps for a full turn, so half a circle has 64 steps and 65 positions. The table of curved
 * shapes ties two results to one input: its WKT and its linear geometry. The last table covers
 * plain geometries, with empty and nested ones among them.
 */
import { describe, expect, test } from "vitest";
import { circleThroughPoints, densifyArc, densifyCircularString } from "./arcs.ts";
import { linearizeCurvedGeometry, type CompoundSegment, type CurvedGeometry } from "./curves.ts";
import type { Geometry } from "./geometry.ts";
import { curvedGeometryToWkt, geometryToWkt } from "./wkt.ts";

describe("arcs", () => {
    test("half a circle, in both directions", () => {
        const arc = densifyArc([1, 0], [0, 1], [-1, 0]);
        expect(arc).toHaveLength(65);
        for (const [x = NaN, y = NaN] of arc) {
            // A missing coordinate defaults to NaN, which fails both checks instead of passing
            // unnoticed.
            expect(Math.hypot(x, y)).toBeCloseTo(1, 12);
            expect(y).toBeGreaterThanOrEqual(0);
        }
        // The same arc from its other end, put back in the first order, must match number by
        // number within 1e-12.
        const back = densifyArc([-1, 0], [0, 1], [1, 0]).toReversed();
        expect(back.flat().map((value, i) => Math.abs(value - arc.flat()[i]!) < 1e-12)).not.toContain(false);
    });

    // `toEqual` allows no tolerance. Squares of these coordinates are near 2.5e13, so a formula
    // that works with them directly could lose digits that matter for a radius of 1.
    test("the circle is exact at map coordinates", () => {
        const circle = circleThroughPoints([5e6 + 1, 5e6], [5e6, 5e6 + 1], [5e6 - 1, 5e6]);
        expect(circle).toEqual({ cx: 5e6, cy: 5e6, r: 1 });
    });

    // In each case no circle can be computed, and the arc falls back to a straight line from start
    // to end without the middle point. In the last case, squaring 1e200 overflows to Infinity.
    test.each([
        {
            name: "collinear",
            points: [
                [0, 0],
                [1, 1],
                [2, 2],
            ],
        },
        {
            name: "closed",
            points: [
                [0, 0],
                [1, 1],
                [0, 0],
            ],
        },
        {
            name: "not a number",
            points: [
                [0, 0],
                [NaN, 1],
                [2, 0],
            ],
        },
        {
            name: "too large",
            points: [
                [0, 0],
                [1e200, 1e200],
                [2e200, 0],
            ],
        },
    ])("no circle: $name", ({ points: [start = [], middle = [], end = []] }) => {
        expect(densifyArc(start, middle, end)).toEqual([start, end]);
    });

    // Z is interpolated separately on each side of the middle point. The quarter turn to it takes
    // 32 steps, from 0 to 10, so index 16 has 5. The half turn after it takes 64 steps, from 10 to
    // 40, so index 64 has 25.
    test("Z passes through the middle point", () => {
        const arc = densifyArc([1, 0, 0], [0, 1, 10], [0, -1, 40]);
        expect(arc).toHaveLength(97);
        expect([0, 16, 32, 64, 96].map((i) => arc[i]?.[2])).toEqual([0, 5, 10, 25, 40].map((z) => expect.closeTo(z, 9)));
    });

    // `densifyArc` gives a straight line for equal ends, but here the middle point is taken as the
    // opposite end of a diameter: (4, 3) and (-2, 3) give the center (1, 3) and radius 3. Index 32
    // is a quarter turn on, at the top, and index 96 is at the bottom.
    test("three positions that end where they start form a full circle", () => {
        const circle = densifyCircularString([
            [4, 3],
            [-2, 3],
            [4, 3],
        ]);
        expect(circle).toHaveLength(129);
        expect(circle.every(([x = NaN, y = NaN]) => Math.abs(Math.hypot(x - 1, y - 3) - 3) < 1e-9)).toBe(true);
        expect(circle[32]).toEqual([1, 6].map((value) => expect.closeTo(value, 9)));
        expect(circle[96]).toEqual([1, 0].map((value) => expect.closeTo(value, 9)));
    });

    test("consecutive arcs share a position, and a remaining position is connected by a line", () => {
        const path = densifyCircularString([
            [0, 0],
            [1, 1],
            [2, 0],
            [3, -1],
            [4, 0],
            [9, 9],
        ]);
        // The first arc gives 65 positions, the second adds 64 because [2, 0] isn't repeated, and
        // the line to [9, 9] adds one.
        expect(path).toHaveLength(130);
        expect(path[64]).toEqual([2, 0]);
        expect(path.slice(-2)).toEqual([
            [4, 0],
            [9, 9],
        ]);
    });
});

const ring = [
    [0, 0],
    [1, 0],
    [1, 1],
    [0, 0],
];
const line: CompoundSegment = { kind: "line", coordinates: ring };
/**
 * Each row has the expected WKT, the curved shape and its linear form. The arc in the compound
 * curve is collinear, so it shrinks to its two ends, and as its start repeats the end of the ring,
 * only [2, 2] is added.
 */
const curves: [string, CurvedGeometry, Geometry][] = [
    ["CIRCULARSTRING Z EMPTY", { type: "CircularString", coordinates: [] }, { type: "LineString", coordinates: [] }],
    [
        "COMPOUNDCURVE Z ((0 0,1 0,1 1,0 0),CIRCULARSTRING Z (0 0,1 1,2 2))",
        {
            type: "CompoundCurve",
            segments: [
                line,
                {
                    kind: "arc",
                    coordinates: [
                        [0, 0],
                        [1, 1],
                        [2, 2],
                    ],
                },
            ],
        },
        { type: "LineString", coordinates: [...ring, [2, 2]] },
    ],
    [
        "MULTICURVE Z ((0 0,1 0,1 1,0 0),COMPOUNDCURVE Z ((0 0,1 0,1 1,0 0)))",
        { type: "MultiCurve", members: [line, { kind: "compound", segments: [line] }] },
        { type: "MultiLineString", coordinates: [ring, ring] },
    ],
    [
        "MULTISURFACE Z (((0 0,1 0,1 1,0 0)),CURVEPOLYGON Z ((0 0,1 0,1 1,0 0)))",
        {
            type: "MultiSurface",
            members: [
                { type: "Polygon", coordinates: [ring] },
                { type: "CurvePolygon", rings: [line] },
            ],
        },
        { type: "MultiPolygon", coordinates: [[ring], [ring]] },
    ],
];

test.each(curves)("%s", (text, curved, linear) => {
    // The Z in the text comes from the flag, not from the positions, which have just two numbers
    // here.
    expect(curvedGeometryToWkt(curved, true, false)).toBe(text);
    expect(linearizeCurvedGeometry(curved)).toEqual(linear);
});

// Both flags are set, so the tag is ZM although the positions only have x and y. Members of a
// collection repeat the tag, while the parts of a multi geometry don't.
test.each<[string, Geometry]>([
    ["POINT ZM EMPTY", { type: "Point", coordinates: [] }],
    [
        "MULTIPOINT ZM (1 2,3 4)",
        {
            type: "MultiPoint",
            coordinates: [
                [1, 2],
                [3, 4],
            ],
        },
    ],
    [
        "MULTILINESTRING ZM ((1 2,3 4),EMPTY)",
        {
            type: "MultiLineString",
            coordinates: [
                [
                    [1, 2],
                    [3, 4],
                ],
                [],
            ],
        },
    ],
    [
        "GEOMETRYCOLLECTION ZM (POINT ZM (1 2),GEOMETRYCOLLECTION ZM EMPTY)",
        {
            type: "GeometryCollection",
            geometries: [
                { type: "Point", coordinates: [1, 2] },
                { type: "GeometryCollection", geometries: [] },
            ],
        },
    ],
])("%s", (text, geometry) => {
    expect(geometryToWkt(geometry, true, true)).toBe(text);
});
