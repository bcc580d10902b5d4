/*
 * Checks which source decides a shape's reference system, for one shape and for many, and how a
 * plane without a system is placed on the map.
 */
import { expect, test } from "vitest";
import { computePlanarTransform, MAP_SIZE, resolveSrid, resolveSridMap, type SridSources } from "./sridLadder.ts";

/**
 * With this limit 990001 is a number that isn't known, while 4326, 25832 and 3857 are.
 */
const isKnown = (srid: number): boolean => srid < 100_000;

test.each<[SridSources, string | undefined]>([
    [{ value: 4326, column: 25832, choice: 3857 }, "4326 value"],
    [{ value: 0, column: 25832, choice: 3857 }, "25832 column"],
    [{ value: -1, choice: 3857 }, "3857 choice"],
    [{}, undefined],
    // A shape with its own system doesn't use the column's.
    [{ value: 990001, column: 25832 }, undefined],
    [{ value: 990001, column: 25832, choice: 3857 }, "3857 choice"],
    [{ column: 990001, choice: 990001 }, undefined],
])("%j", (sources, expected) => {
    const found = resolveSrid(sources, isKnown);
    expect(found && `${found.srid} ${found.from}`).toBe(expected);
});

test("many shapes are resolved at once by their own numbers", () => {
    const resolved = resolveSridMap([undefined, 4326, 990001], { column: 25832 }, isKnown);
    expect([...resolved]).toEqual([
        [undefined, { srid: 25832, from: "column" }],
        [4326, { srid: 4326, from: "value" }],
        [990001, undefined],
    ]);
});

// The plane is 20 wide and 10 high, so the scale is 360 / 20 = 18. The corner 10 to the left of
// the middle and 5 above it lands at (-180, -90).
test("a plane of any size fills the map, with north up", () => {
    const project = computePlanarTransform({ left: 3_500_000, right: 3_500_020, top: 10, bottom: 20 });
    expect(project(3_500_000, 20)).toEqual([-MAP_SIZE / 2, -MAP_SIZE / 4]);
    expect(project(3_500_020, 10)).toEqual([MAP_SIZE / 2, MAP_SIZE / 4]);
    // Bounds without a size can't be divided by, so the scale is 1 and one step to the right stays
    // 1.
    expect(computePlanarTransform({ left: 7, right: 7, top: 7, bottom: 7 })(8, 7)).toEqual([1, 0]);
});
