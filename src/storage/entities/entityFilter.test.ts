/*
 * Checks typed filters by what a table service finds with them, not just by their text. The first
 * test writes entities through the port and queries them with the text from `entityFilter`. The
 * second reads through an `EntityModel` and the backend's handlers, to check that overlapping
 * reads keep each other's filters. Both use the same clients, but each creates its own table.
 */
import { tmpdir } from "node:os";
import { expect, test } from "vitest";
import { valueIn, type EntityType } from "../../../backend/azure-storage/tables/entityValues.ts";
import { createS4Handlers, S4_CHANNELS } from "../../../backend/azure-storage/tables/ipcHandlers.ts";
import type { TableRequests } from "../../../backend/azure-storage/tables/requests.ts";
import { createSdkTablePort } from "../../../backend/azure-storage/tables/sdkTablePort.ts";
import { openBackend } from "../../../tools/backendTest.ts";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorClients } from "../../../tools/storageEmulator.ts";
import { backend } from "../../backend/index.ts";
import { entityFilter } from "./entityFilter.ts";
import { EntityModel } from "./entityModel.ts";

const clients = emulatorClients((await databaseServer("storage", "windows"))!);
const tables = createSdkTablePort(clients, "shopfiles");
/**
 * Nothing aborts this controller. The port's calls just need a signal.
 */
const { signal } = new AbortController();

/**
 * The order matters: the cells in `rows` are matched to these names by position, with RowKey
 * first.
 */
const columns: Record<string, EntityType> = {
    RowKey: "String",
    note: "String",
    weight: "Double",
    count: "Int32",
    track: "Int64",
    sentAt: "DateTime",
    id: "Guid",
    bytes: "Binary",
    paid: "Boolean",
};
/**
 * The values sit close to limits. 9007199254740993 is 2^53 + 1, which a JavaScript number can't
 * hold, so the track cases fail if the text passes through one. 23:59:59.9999999 still belongs to
 * December 30, so the day's end has to be the next midnight, exclusive.
 */
const rows = [
    ["a", "it's", "2.0", "-1", "9007199254740993", "2026-12-30T00:00:00Z", "0f8fad5b-d9cb-469f-a165-70867728950e", "00ff", "true"],
    ["ab", "It", "0.5", "0", "9007199254740994", "2026-12-30T23:59:59.9999999Z", "1f8fad5b-d9cb-469f-a165-70867728950e", "01", "false"],
    ["b", "", "1e+300", "7", "-5", "2026-12-31T08:14:02.1234567Z", "2f8fad5b-d9cb-469f-a165-70867728950e", "", "true"],
];

test("text typed above a column becomes the right filter", async () => {
    await tables.create("filtered");
    const names = Object.keys(columns);
    // The row key is split off first, so cell 0 belongs to name 1, hence `at + 1`.
    const writes = rows.map(([row, ...cells]) => ({
        does: "add" as const,
        partition: "p",
        row: row!,
        values: Object.fromEntries(cells.map((cell, at) => [names[at + 1]!, valueIn(cell, columns[names[at + 1]!]!)!])),
    }));
    await tables.write("filtered", writes, signal);

    // Without a sign, a text means its beginning: "a" becomes RowKey ge 'a' and RowKey lt 'b',
    // which finds "a" and "ab". A time covers the period it names: "2026-12-31 08:14" is a whole
    // minute, so it finds 08:14:02.1234567, and "> 2026-12-30" starts at midnight of the 31st.
    const cases: [column: string, typed: string, found: string[]][] = [
        ["RowKey", "a", ["a", "ab"]],
        ["RowKey", "= a", ["a"]],
        ["note", "it's", ["a"]],
        ["note", '""', ["b"]],
        ["weight", "2", ["a"]],
        ["weight", "≥ 2", ["a", "b"]],
        ["count", "< 0", ["a"]],
        ["track", "9007199254740993", ["a"]],
        ["track", "> 9007199254740993", ["ab"]],
        ["sentAt", "2026-12-30", ["a", "ab"]],
        ["sentAt", "> 2026-12-30", ["b"]],
        ["sentAt", "≤ 2026-12-30", ["a", "ab"]],
        ["sentAt", "≠ 2026-12-30", ["b"]],
        ["sentAt", "2026-12-31 08:14", ["b"]],
        ["sentAt", "2026-12-31T08:14:02.1234567Z", ["b"]],
        ["id", "0F8FAD5B-D9CB-469F-A165-70867728950E", ["a"]],
        ["bytes", "0x00FF", ["a"]],
        ["paid", "≠ true", ["ab"]],
    ];
    for (const [name, typed, found] of cases) {
        const filter = entityFilter({ name, type: columns[name]! }, typed);
        // Ten is more than the three entities, so the page size can't cut off a result.
        const { entities } = await tables.page("filtered", filter, undefined, 10, signal);
        // The column and the typed text are on both sides so that a failure shows which case it
        // was.
        expect([name, typed, entities.map(({ row }) => row)]).toEqual([name, typed, found]);
    }
    expect(() => entityFilter({ name: "weight", type: "Double" }, "heavy")).toThrow(`"heavy" isn't one`);
    expect(() => entityFilter({ name: "weight", type: "Double" }, "missing")).toThrow("The service can't look for missing values.");
    // A type name after the value replaces the column's type. Int32 literals have no prefix or
    // suffix, so just the number remains.
    expect(entityFilter({ name: "weight", type: "Double" }, "3 Int32")).toBe("weight eq 3");
});

test("a filter stays when another one or a refresh follows before its entities have arrived", async () => {
    await tables.create("narrowed");
    const rows = ["a", "ab", "b"].flatMap((row) => ["p", "q"].map((partition) => ({ does: "add" as const, partition, row, values: {} })));
    // A transaction in the table service covers a single partition, so each partition is written
    // by itself.
    for (const partition of ["p", "q"]) {
        await tables.write(
            "narrowed",
            rows.filter((row) => row.partition === partition),
            signal,
        );
    }
    // The model sends its requests through the backend client, so these handlers have to be in
    // place before its first read. They use the same clients and therefore see the entities
    // written above.
    const end = await openBackend(backend, (ipc) =>
        ipc.handle<TableRequests>(S4_CHANNELS, createS4Handlers({ clients, folder: tmpdir() })),
    );
    const model = new EntityModel({ account: "shopfiles", table: "narrowed", filters: [], where: "" });
    await model.refresh();
    // The calls start without waiting for each other, so each later one begins while earlier reads
    // are still under way. Column 0 is PartitionKey and column 1 is RowKey.
    await Promise.all([model.filterBy(0, "q"), model.filterBy(1, "a"), model.setWhere("RowKey ne 'a'"), model.refresh()]);
    expect([...model.filters]).toEqual([
        [0, "q"],
        [1, "a"],
    ]);
    // Of the six entities, "q" leaves three, "a" leaves "a" and "ab", and the last condition
    // leaves "ab". Losing any one of the three conditions would leave two entities.
    expect([model.entities.count, model.value(0, 1)]).toEqual([1, "ab"]);
    await end();
});
