import { expect, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorClients } from "../../../tools/storageEmulator.ts";
import type { EntityValue } from "./entityValues.ts";
import { createSdkTablePort } from "./sdkTablePort.ts";
import type { Entity, EntityWrite } from "./tablePort.ts";
import { executeTableWrites, type WrittenEntities } from "./tableWrites.ts";

const tables = createSdkTablePort(emulatorClients((await databaseServer("storage"))!), "shopfiles");
const { signal } = new AbortController();
type Write = EntityWrite & { without?: string[] };
const write = (table: string, ...writes: Write[]): Promise<WrittenEntities> => {
    const named = writes.map((one) => ({ ...one, name: `${one.partition}/${one.row}` }));
    return executeTableWrites(tables, table, named, signal, async () => {});
};
const add = (partition: string, row: string, values: Entity["values"] = {}): Write => ({ does: "add", partition, row, values });

const values: Record<string, EntityValue> = {
    whole: { type: "Double", text: "3.0" },
    below: { type: "Double", text: "-0.5" },
    huge: { type: "Double", text: "1e+300" },
    none: { type: "Double", text: "NaN" },
    endless: { type: "Double", text: "-Infinity" },
    count: { type: "Int32", text: "3" },
    track: { type: "Int64", text: "9007199254740993" },
    sentAt: { type: "DateTime", text: "2026-12-30T08:14:02.1234567Z" },
    id: { type: "Guid", text: "0f8fad5b-d9cb-469f-a165-70867728950e" },
    bytes: { type: "Binary", text: "00ff03" },
    yes: { type: "Boolean", text: "true" },
    empty: { type: "String", text: "" },
    text: { type: "String", text: `ü "x":3.0, \\ "timestamp":1 \n 😀` },
    // The vendor's client has uses of its own for these names.
    timestamp: { type: "Double", text: "7.0" },
    rowKey: { type: "String", text: "own" },
    etag: { type: "Int64", text: "5" },
};

test("every value comes back as it was written", async () => {
    await tables.create("exactValues");
    const keys = ["a b%41", "o'k ü", "😀 &+=;", ""];
    expect(await write("exactValues", ...keys.map((row) => add("p'ä", row, values)))).toMatchObject({ refused: [], conflicts: [] });
    const { entities } = await tables.page("exactValues", "", undefined, 100, signal);
    expect(new Set(entities.map(({ row }) => row))).toEqual(new Set(keys));
    entities.forEach((entity) => expect(entity.values).toEqual(values));
    for (const row of keys.filter((key) => key !== "")) {
        expect((await tables.look("exactValues", { partition: "p'ä", row }, signal))?.values).toEqual(values);
    }
    await expect(tables.create("exactValues")).rejects.toThrow("There is a table named exactValues already.");
});

test("a batch is written as a whole or not at all, and never over what others have written", async () => {
    await tables.create("batches");
    const rows = Array.from({ length: 250 }, (_, at) => add(at % 2 ? "odd" : "even", String(at).padStart(4, "0")));
    const { saved } = await write("batches", ...rows);
    expect(saved).toHaveLength(250);
    const etagOf = (name: string): string => saved.find((one) => one.name === name)!.etag;
    const one = { type: "Int32", text: "1" } as const;
    await write("batches", {
        does: "change",
        partition: "odd",
        row: "0001",
        etag: etagOf("odd/0001"),
        values: { a: one, b: one },
    });

    const remove = (partition: string, row: string): Write => ({ does: "delete", partition, row, etag: etagOf(`${partition}/${row}`) });
    const tried = await write("batches", remove("odd", "0001"), remove("odd", "0003"), remove("even", "0002"), add("even", "0004"));
    expect(tried).toMatchObject({
        saved: [],
        conflicts: [{ name: "odd/0001", now: { values: { a: one, b: one } } }],
        refused: [{ name: "even/0004", why: "There is an entity with these keys already." }],
    });
    expect((await tables.page("batches", "PartitionKey eq 'odd'", undefined, 1000, signal)).entities).toHaveLength(125);

    const { etag } = tried.conflicts[0]!.now!;
    const changed = await write(
        "batches",
        { does: "change", partition: "odd", row: "0001", etag, values: { c: one }, without: ["a"] },
        remove("odd", "0003"),
    );
    expect(changed.saved).toHaveLength(2);
    const { entities, next } = await tables.page("batches", "PartitionKey eq 'odd'", undefined, 2, signal);
    expect(entities.map(({ row, values }) => [row, values])).toEqual([
        ["0001", { b: one, c: one }],
        ["0005", {}],
    ]);
    expect((await tables.page("batches", "PartitionKey eq 'odd'", next, 2, signal)).entities[0]!.row).toBe("0007");
});
