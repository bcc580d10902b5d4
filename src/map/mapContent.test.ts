/*
 * Checks how spatial column values become shapes on a map. Hand-built binary points are packed in
 * two blocks and fed to a map content, whose shapes, bounds and standing are then compared with
 * expected rows and sentences. The reference systems are read once and shared, while each content
 * is built afresh, because choosing a system changes it in place. Projection and hit testing are
 * also checked directly, without a content.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { packValues } from "../../backend/sessions/packedValues.ts";
import { MapContent, type ShapeSource } from "./mapContent.ts";
import { projectionOf } from "./projections.ts";
import { readReferenceSystems } from "./referenceSystems.ts";
import { shapeAt } from "./shapes.ts";
import { mapSentences, mapStatus } from "./words.ts";

const systems = readReferenceSystems(readFileSync(join(import.meta.dirname, "referenceSystems.txt"), "utf8"));

/** A point in MariaDB's format. */
function point(srid: number, x: number, y: number): Uint8Array {
    // Four bytes of SRID, one for the byte order, four for the geometry type and two doubles make
    // 25. The byte order mark 1 means little-endian, so the numbers after it must be written with
    // `true`.
    const bytes = new DataView(new ArrayBuffer(25));
    bytes.setUint32(0, srid, true);
    bytes.setUint8(4, 1);
    bytes.setUint32(5, 1, true);
    bytes.setFloat64(9, x, true);
    bytes.setFloat64(17, y, true);
    return new Uint8Array(bytes.buffer);
}

function contentOf(values: (Uint8Array | null)[], source: Partial<ShapeSource> = {}): MapContent {
    const content = new MapContent({ engine: "mysql", type: "point", kind: "spatial", ...source }, systems);
    // Rows arrive in blocks.
    content.add(packValues(values.slice(0, 1)), ["Kiel"]);
    // Cut to the number of remaining values, so three values get Kiel, Lübeck and Büsum.
    content.add(packValues(values.slice(1)), ["Lübeck", "Büsum", "Husum", "Wismar"].slice(0, values.length - 1));
    return content;
}

test.each([
    [4326, [10, 50], [10, 50]],
    [3857, [1_113_194.907_933, 6_446_275.841_017], [10, 50]],
    [25832, [500_000, 0], [9, 0]],
    // The Greenwich observatory. This system uses a different ellipsoid.
    [27700, [538_890, 177_320], [0, 51.4779]],
])("EPSG %i is projected to the right place", (srid, [x = 0, y = 0], [longitude = 0, latitude = 0]) => {
    const [mapX, mapY] = projectionOf(systems.get(srid)!.definition)(x, y);
    // Undoes the Mercator projection. Map y grows downwards, hence the minus sign; a y of 0 gives
    // atan(1) · 360 / π − 90 = 0, the equator.
    const northward = (Math.atan(Math.exp((-mapY * Math.PI) / 180)) * 360) / Math.PI - 90;
    expect(mapX).toBeCloseTo(longitude, 2);
    expect(northward).toBeCloseTo(latitude, 2);
});

test("each shape uses its own reference system, and shapes that can't be shown are explained without affecting others", () => {
    const content = contentOf([point(4326, 10, 54), point(25832, 500_000, 6_000_000), point(990001, 1, 1), new Uint8Array(7), null]);
    expect(content.shapes.map(({ row }) => row)).toEqual([0, 1]);
    const { standing } = content;
    expect(mapSentences(standing)).toEqual([
        "Büsum isn't shown: reference system 990001 is unknown.",
        expect.stringMatching(/^Husum can't be read: Unexpected end of buffer/),
    ]);
    // The null row counts towards the 5 but gets no sentence.
    expect(mapStatus(standing, true)).toBe("2 of 5 rows on the map, WGS 84, EPSG 4326, from the values, and 1 more");
    // Only row 2 is affected, since the SRIDs of rows 0 and 1 are known and take precedence over
    // the choice.
    content.readAs(4326);
    expect(content.shapes.map(({ row }) => row)).toEqual([0, 1, 2]);
    expect(mapSentences(content.standing)).toHaveLength(1);
});

test("shapes without a reference system are drawn on a plane until the user chooses one", () => {
    const values = [point(0, 500_000, 6_000_000), point(0, 500_100, 6_000_000), point(0, 500_000, 6_000_100)];
    const content = contentOf(values);
    expect(mapSentences(content.standing)).toEqual(["These shapes have no reference system, so they are drawn on a plane."]);
    expect(mapStatus(content.standing, false)).toBe("The first 3 rows on the map, plane coordinates");
    content.readAs(25832);
    // Easting 500,000 is this system's central meridian, 9° east.
    expect(content.bounds.left).toBeCloseTo(9, 6);
    content.readAs(4326);
    expect(mapSentences(content.standing)).toEqual(["3 rows aren't shown: WGS 84 has no such coordinates."]);
    // Works because the original coordinates are kept while the system is only a choice.
    content.readAs(undefined);
    expect(content.isPlane).toBe(true);
    expect(content.shapes).toHaveLength(3);
    expect(contentOf(values, { srid: 25832 }).standing.systems).toMatchObject([{ srid: 25832, from: "column", rows: 3 }]);
});

const ring = (from: number, to: number): Float64Array => Float64Array.of(from, from, to, from, to, to, from, to);

test("a click hits the topmost shape, but not inside its hole", () => {
    const area = { row: 1, kind: "area" as const, parts: [ring(0, 10), ring(4, 6)], left: 0, top: 0, right: 10, bottom: 10 };
    const line = { row: 2, kind: "line" as const, parts: [Float64Array.of(0, 0, 10, 0)], left: 0, top: 0, right: 10, bottom: 0 };
    const rowAt = (x: number, y: number): number | undefined => shapeAt([area, line], x, y, 0.5)?.row;
    // At (5, 0.4) both shapes match, and the later one wins; (5, 5) lies in the hole from 4 to 6.
    expect([rowAt(2, 2), rowAt(5, 5), rowAt(5, 0.4), rowAt(11, 5)]).toEqual([1, undefined, 2, undefined]);
});
