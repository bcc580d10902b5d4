/*
 * Feeds damaged and oversized geometries to the decoders and checks that they refuse them in a
 * controlled way. Samples are paired with their decoder, then cut short or changed one byte at a
 * time, and the only error accepted is a GeometryError. The other tests build input that is
 * well-formed at each step but too deep or too costly as a whole, and expect the message of the
 * limit concerned.
 */
import { expect, test } from "vitest";
import { decodeClrGeometryBytes } from "./clrGeometry.ts";
import { GeometryError } from "./geometry.ts";
import { decodeSdoGeometry } from "./sdoGeometry.ts";
import { clrBytes, int32, producedValues, uint8 } from "./testValues.ts";

type Decode = (bytes: Uint8Array) => unknown;

/** Reads the gtype, the number of element info values, these values, and the ordinates. */
const decodeSdoBytes: Decode = (bytes) => {
    // Copying the bytes makes the buffer start at offset 0, even for a view into a larger one. An
    // odd last byte is dropped, so a prefix of 5 bytes gives two numbers, and missing ones count
    // as 0.
    const [gtype = 0, infoLength = 0, ...rest] = new Int16Array(Uint8Array.from(bytes).buffer, 0, bytes.length >> 1);
    return decodeSdoGeometry({ gtype, elemInfo: rest.slice(0, infoLength), ordinates: rest.slice(infoLength) });
};
const sdoBytes = (...numbers: number[]) => new Uint8Array(Int16Array.from(numbers).buffer);
/**
 * These are triplets, each starting with a 1-based position in curvedOrdinates: 9 points at the
 * pair 1, 1 and 13 at the last six numbers.
 */
const curvedElements = [1, 1005, 2, 1, 2, 2, 5, 2, 1, 9, 2003, 3, 13, 1003, 4];
const curvedOrdinates = [0, 0, 1, 1, 2, 0, 0, 0, 1, 1, 2, 2, 0, 0, 1, 1, 2, 0];
const curvePolygon = clrBytes({
    ordinates: [0, 0, 1, 1, 2, 0, 0, 0, 0, 0, 1, 1, 2, 0],
    figures: [
        [3, 0],
        [2, 4],
    ],
    shapes: [
        [-1, 0, 7],
        [0, 0, 10],
        [0, -1, 1],
    ],
    segments: [3, 2],
});

const values: [Decode, Uint8Array][] = [
    ...Object.values(producedValues).flatMap(({ decode, values }) =>
        Object.values(values).map((hex): [Decode, Uint8Array] => [decode, Buffer.from(hex, "hex")]),
    ),
    [decodeClrGeometryBytes, curvePolygon],
    [decodeSdoBytes, sdoBytes(2007, 15, ...curvedElements, ...curvedOrdinates)],
    [decodeSdoBytes, sdoBytes(3302, 3, 1, 2, 1, 0, 0, 7, 1, 1, 8)],
];

test("every prefix and every value with a changed byte is decoded or refused with a GeometryError", () => {
    let seed = 1;
    // The fixed seed repeats the same bytes in each run, starting with 48271 & 0xff = 143. The
    // products stay below 2 ** 53, so they are exact.
    const randomByte = () => (seed = (seed * 48271) % 0x7fffffff) & 0xff;
    for (const [decode, bytes] of values) {
        // Without this, a sample that is refused even when intact would pass the loop below.
        expect(() => decode(bytes)).not.toThrow();
        for (const [offset] of bytes.entries()) {
            const changed = Array.from({ length: 16 }, () => Uint8Array.from(bytes).fill(randomByte(), offset, offset + 1));
            for (const attempt of [bytes.subarray(0, offset), ...changed]) {
                try {
                    decode(attempt);
                } catch (error) {
                    // A changed value may still be valid, so decoding it is fine too. The hex text
                    // in the failure message allows replaying the input.
                    expect(error, Buffer.from(attempt).toString("hex")).toBeInstanceOf(GeometryError);
                }
            }
        }
    }
});

test("thousands of nested collections are refused", () => {
    const depth = 100_000;
    const nested = (level: Uint8Array) => Array<Uint8Array>(depth).fill(level);
    const tooDeep = new GeometryError("Geometry collections are nested more than 256 levels deep");
    // Each level announces one member, which is the next copy. The data ends without an innermost
    // value, so the depth has to be checked on the way down to give this error.
    const wkb = Buffer.concat(nested(Buffer.from("010700000001000000", "hex")));
    const spatiaLiteHeader = [uint8(0, 1), Buffer.alloc(36), uint8(0x7c), int32(7, 1)];
    const spatiaLite = Buffer.concat([...spatiaLiteHeader, ...nested(Buffer.from("690700000001000000", "hex"))]);
    // Each shape names the one before it as its parent, and the first has -1 for none.
    const clr = clrBytes({ ordinates: [], shapes: Array.from({ length: depth }, (_, i) => [i - 1, -1, 7]) });
    expect(() => producedValues.PostGIS.decode(wkb)).toThrow(tooDeep);
    expect(() => producedValues.SpatiaLite.decode(spatiaLite)).toThrow(tooDeep);
    expect(() => decodeClrGeometryBytes(clr)).toThrow(tooDeep);
});

const pointsOf = (numbers: number[]) => [int32(numbers.length / 2), Buffer.from(Float64Array.from(numbers).buffer)];

test("arcs that would fill the memory are refused, wherever they are", () => {
    const refusal = "need more than 1000000 positions";
    const turns = 10_000;
    // Each arc is a nearly full turn from (0, 0) to (0, 0.01), or back.
    const ordinates = [0, 0, ...Array.from({ length: turns }, (_, turn) => [2, 0, 0, turn % 2 === 0 ? 0.01 : 0]).flat()];
    // Two members with 5000 arcs each, cut after a whole arc at 4 * 5000 + 2 numbers, bring the
    // collection to 10,000 arcs. That exceeds the limit once an arc averages more than 100
    // positions.
    const few = 5000;
    const circles = Array.from({ length: turns / few }, () => ordinates.slice(0, 4 * few + 2));
    const collection = Buffer.concat([
        uint8(1),
        int32(7, circles.length),
        ...circles.flatMap((circle) => [uint8(1), int32(8), ...pointsOf(circle)]),
    ]);
    expect(() => producedValues.PostGIS.decode(collection)).toThrow(refusal);
    expect(() => decodeClrGeometryBytes(clrBytes({ ordinates, figures: [[2, 0]], shapes: [[-1, 0, 8]], segments: [] }))).toThrow(refusal);
    expect(() => decodeSdoGeometry({ gtype: 2002, elemInfo: [1, 2, 2], ordinates })).toThrow(refusal);
});
