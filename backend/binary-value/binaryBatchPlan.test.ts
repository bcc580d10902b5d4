import { expect, test } from "vitest";
import type { EngineId } from "../../language/engines.ts";
import { binaryBatchPlan, MAX_BATCH_BYTES } from "./binaryBatchPlan.ts";
import { binaryValueSql } from "./binaryValueSql.ts";

const sizes = (values: Uint8Array[]): number[] => [...binaryBatchPlan("mssql", values)].map((batch) => batch.length);

test("batches end at a count and at a size, and none is empty", () => {
    expect(sizes([])).toEqual([]);
    expect(sizes(Array.from({ length: 201 }, () => new Uint8Array(1)))).toEqual([100, 100, 1]);
    // Two digits a byte and "0x": two of these fill a batch to the last character.
    const half = new Uint8Array(MAX_BATCH_BYTES / 4 - 1);
    const whole = new Uint8Array(MAX_BATCH_BYTES);
    expect(sizes([half, half, half, whole, half])).toEqual([2, 1, 1, 1]);
});

test("a value in each engine's SQL, read through its view", () => {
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
