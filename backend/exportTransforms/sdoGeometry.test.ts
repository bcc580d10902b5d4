/*
 * Pins down how an SDO_GEOMETRY value is turned into GeoJSON or an exact curved geometry. One
 * table feeds values to decodeSdoGeometry and compares the well-known text of the result, so
 * straight and curved shapes share one notation. A separate test looks at the positions of a
 * circle, and a second table lists values that must be refused, each with its full message. The
 * values carry flat lists of numbers, and the offsets in elemInfo count single ordinates from 1,
 * not vertices.
 */
import { expect, test } from "vitest";
import { GeometryError } from "./geometry.ts";
import { decodeSdoGeometry, type SdoGeometryValue } from "./sdoGeometry.ts";
import { curvedGeometryToWkt, geometryToWkt } from "./wkt.ts";

/**
 * Leaves out the point attribute, so these values are always decoded from their elements and
 * ordinates.
 */
const sdo = (gtype: number, elemInfo: number[], ordinates: number[]): SdoGeometryValue => ({ gtype, elemInfo, ordinates });
/**
 * Holds four 2-D vertices for two elements at offsets 1 and 5. With interpretation 3 each element
 * takes two vertices as opposite corners and grows to a closed ring of five positions; with
 * interpretation 1 the same numbers stay the two-vertex lists 0 0,9 9 and 1 1,2 2.
 */
const rectangles = [0, 0, 9, 9, 1, 1, 2, 2];

// The name of each case is also its expected text. The first two show that a point attribute wins
// over ordinates and that a lone point needs no elements. In the rectangle case the hole runs the
// other way round from the outer ring: 1 1,1 2 against 0 0,9 0.
test.each<[string, SdoGeometryValue]>([
    ["POINT (1 2)", { gtype: 2001, point: { x: 1, y: 2 }, ordinates: [5, 6] }],
    ["POINT (5 6)", { gtype: 2001, ordinates: [5, 6] }],
    ["LINESTRING (1 2,3 4,5 6)", sdo(2002, [1, 2, 1], [1, 2, 3, 4, 5, 6])],
    // The measure is the third of four ordinates.
    ["LINESTRING (1 2 4 3,5 6 8 7)", sdo(4302, [1, 2, 1], [1, 2, 3, 4, 5, 6, 7, 8])],
    ["POLYGON ((0 0,9 0,9 9,0 9,0 0),(1 1,1 2,2 2,2 1,1 1))", sdo(2003, [1, 1003, 3, 5, 2003, 3], rectangles)],
    ["MULTIPOINT (1 2,3 4)", sdo(2005, [1, 1, 1, 3, 1, 1], [1, 2, 3, 4])],
    ["MULTILINESTRING ((1 2,3 4),(5 6,7 8))", sdo(2006, [1, 2, 1, 5, 2, 1], [1, 2, 3, 4, 5, 6, 7, 8])],
    [
        "MULTIPOLYGON (((0 0,9 9),(1 1,2 2)),((0 0,9 9),(1 1,2 2)))",
        sdo(2007, [1, 1003, 1, 5, 2003, 1, 9, 1003, 1, 13, 2003, 1], [...rectangles, ...rectangles]),
    ],
    [
        "GEOMETRYCOLLECTION (POINT (7 8),LINESTRING (1 2,3 4),POLYGON ((0 0,9 9),(1 1,2 2)),POINT (7 8))",
        sdo(2004, [1, 1, 1, 3, 2, 1, 7, 1003, 1, 11, 2003, 1, 15, 1, 1], [7, 8, 1, 2, 3, 4, ...rectangles, 7, 8]),
    ],
    ["CIRCULARSTRING (0 0,1 1,2 0)", sdo(2002, [1, 2, 2], [0, 0, 1, 1, 2, 0])],
    // The first element is straight, although the second one is an arc.
    ["COMPOUNDCURVE ((0 0,1 1))", sdo(2002, [1, 2, 1, 5, 2, 2], [0, 0, 1, 1, 2, 0, 3, 1, 4, 0])],
    ["COMPOUNDCURVE ((9 9,0 0),CIRCULARSTRING (0 0,1 1,2 0))", sdo(2002, [1, 4, 2, 1, 2, 1, 3, 2, 2], [9, 9, 0, 0, 1, 1, 2, 0])],
    [
        "MULTISURFACE (CURVEPOLYGON (COMPOUNDCURVE (CIRCULARSTRING (0 0,1 1,2 0),(2 0,0 0)),(0 0,9 9)),CURVEPOLYGON ((1 1,2 2)))",
        sdo(2007, [1, 1005, 2, 1, 2, 2, 5, 2, 1, 9, 2003, 1, 13, 1003, 1], [0, 0, 1, 1, 2, 0, 0, 0, ...rectangles]),
    ],
    ["MULTICURVE (CIRCULARSTRING (0 0,1 1,2 0),(1 2,3 4))", sdo(2006, [1, 2, 2, 7, 2, 1], [0, 0, 1, 1, 2, 0, 1, 2, 3, 4])],
])("%s", (text, value) => {
    // The curved form is compared where there is one, because the GeoJSON beside it has lost the
    // arcs. With both flags false the text names no dimensions, so the line with four ordinates
    // per vertex still reads LINESTRING.
    const { geojson, curved } = decodeSdoGeometry(value);
    expect(curved ? curvedGeometryToWkt(curved, false, false) : geometryToWkt(geojson, false, false)).toBe(text);
});

test("a circle becomes a closed ring through its three vertices", () => {
    // Interpretation 4 gives a circle by three vertices on it, here on the unit circle around 0 0.
    const { geojson, curved } = decodeSdoGeometry(sdo(2003, [1, 1003, 4], [1, 0, 0, 1, -1, 0]));
    // The arc needs a fourth vertex at 0 -1 and a return to the start. The fourth one is
    // calculated, hence the tolerance, while the three given vertices must come back exactly.
    expect(curved).toEqual({
        type: "CurvePolygon",
        rings: [
            {
                kind: "arc",
                coordinates: [
                    [1, 0],
                    [0, 1],
                    [-1, 0],
                    [expect.closeTo(0), expect.closeTo(-1)],
                    [1, 0],
                ],
            },
        ],
    });
    const [ring = []] = geojson.type === "Polygon" ? geojson.coordinates : [];
    // 129 positions are 128 straight segments, as the last position repeats the first.
    expect(ring).toHaveLength(129);
    expect(ring.at(-1)).toEqual(ring[0]);
});

// Similar pairs of cases cover the straight and the curved path, which check on their own. Two
// outer rings give one message with interpretations 3 and 3 and another with 2 and 1, and a
// leading interior ring must give the same message with interpretations 2 and 1.
test.each<[string, SdoGeometryValue]>([
    ["SDO 3-D optimized point is missing its Z ordinate", { gtype: 3001, point: { x: 1, y: 2, z: null } }],
    ["SDO_ELEM_INFO length is not a multiple of 3", sdo(2002, [1, 2, 1, 5], [1])],
    ["SDO_GEOMETRY has no elements to decode", sdo(2001, [], [5])],
    ["SDO_ORDINATES length is not divisible by the dimension count", sdo(3002, [1, 2, 1], [1, 2, 3, 4])],
    ["Unsupported SDO point element interpretation 3", sdo(2005, [1, 1, 3], [1, 2, 3, 4, 5, 6])],
    ["Unsupported SDO element etype 3", sdo(2003, [1, 3, 1], rectangles)],
    ["Unsupported SDO gtype shape tt=8", sdo(2008, [1, 2, 1], rectangles)],
    ["Unsupported SDO 3-D rectangle (interpretation 3)", sdo(3003, [1, 1003, 3], [0, 0, 0, 1, 1, 1])],
    ["Unsupported SDO 3-D circle (interpretation 4)", sdo(3003, [1, 1003, 4], [1, 0, 0, 0, 1, 0, -1, 0, 0])],
    ["SDO single-Polygon gtype has multiple exterior rings", sdo(2003, [1, 1003, 3, 5, 1003, 3], rectangles)],
    ["SDO single-Polygon gtype must have exactly one exterior ring", sdo(2003, [1, 1003, 2, 5, 1003, 1], rectangles)],
    ["SDO interior ring (2005) appears before any exterior ring", sdo(2007, [1, 2003, 2], rectangles)],
    ["SDO interior ring (2005) appears before any exterior ring", sdo(2007, [1, 2003, 1], rectangles)],
    ["SDO circle element (interpretation 4) requires exactly 3 vertices (got 4)", sdo(2003, [1, 1003, 4], rectangles)],
    ["Unsupported SDO_GEOMETRY: element type 1 with interpretation 1", sdo(2004, [1, 1, 1, 3, 2, 2], rectangles)],
    ["Unsupported SDO_GEOMETRY: a compound element of 2 sub-elements, of which 1 are there", sdo(2002, [1, 4, 2, 1, 2, 1], rectangles)],
    ["Unsupported SDO_GEOMETRY: gtype 3", sdo(3, [1, 1003, 1], rectangles)],
    [
        "Unsupported SDO_GEOMETRY: an element from ordinate 5 up to 1, where there are 8 ordinates, 2 a vertex",
        sdo(2006, [5, 2, 1, 1, 2, 1], rectangles),
    ],
])("%s", (message, value) => {
    // Passing an error object compares the whole message, where a string would also accept a part
    // of it.
    expect(() => decodeSdoGeometry(value)).toThrow(new GeometryError(message));
});
