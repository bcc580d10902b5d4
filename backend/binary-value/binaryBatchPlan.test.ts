/*
 * Checks how binary values are grouped into batches of SQL text, and how the same bytes are
 * spelled for each engine.
 */
import { expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { binaryBatchPlan, MAX_BATCH_BYTES } from "./binaryBatchPlan.ts";
import { binaryValueSql } from "./binaryValueSql.ts";

const sizes = (values: Uint8Array[]): number[] => [...binaryBatchPlan("mssql", values)].map((batch) => batch.length);

test("batches are limited by count and by size, and none is empty", () => {
    expect(sizes([])).toEqual([]);
    expect(sizes(Array.from({ length: 201 }, () => new Uint8Array(1)))).toEqual([100, 100, 1]);
    // Each byte is written as two digits after "0x", so two of these values fill a batch exactly.
    const half = new Uint8Array(MAX_BATCH_BYTES / 4 - 1);
    // Its literal has twice the allowed length plus the "0x", so it gets a batch of its own
    // instead of an error. It also closes the batch before it, and nothing can join it.
    const whole = new Uint8Array(MAX_BATCH_BYTES);
    expect(sizes([half, half, half, whole, half])).toEqual([2, 1, 1, 1]);
});

test("a value is written in each engine's SQL", () => {
    // The view starts at offset 1 of a longer buffer. If the offset or length were ignored, a 09
    // would show up in the digits.
    const bytes = new Uint8Array([9, 0, 255, 9]).subarray(1, 3);
    const engines: EngineId[] = ["mssql", "mysql", "oracle", "pgsql", "sqlite"];
    expect(engines.map((engine) => binaryValueSql(engine, bytes))).toEqual([
        "0x00ff",
        "X'00ff'",
        "HEXTORAW('00ff')",
        "decode('00ff', 'hex')",
        "X'00ff'",
    ]);
    expect(() => binaryValueSql("oracle", new Uint8Array(2001))).toThrow("2001 bytes");
});
