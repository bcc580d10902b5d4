import { expect, test } from "vitest";
import { valueIn, type EntityType } from "../../../backend/azure-storage/tables/entityValues.ts";
import { createSdkTablePort } from "../../../backend/azure-storage/tables/sdkTablePort.ts";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorClients } from "../../../tools/storageEmulator.ts";
import { entityFilter } from "./entityFilter.ts";

const tables = createSdkTablePort(emulatorClients((await databaseServer("storage"))!), "shopfiles");
const { signal } = new AbortController();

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
const rows = [
    ["a", "it's", "2.0", "-1", "9007199254740993", "2026-12-30T00:00:00Z", "0f8fad5b-d9cb-469f-a165-70867728950e", "00ff", "true"],
    ["ab", "It", "0.5", "0", "9007199254740994", "2026-12-30T23:59:59.9999999Z", "1f8fad5b-d9cb-469f-a165-70867728950e", "01", "false"],
    ["b", "", "1e+300", "7", "-5", "2026-12-31T08:14:02.1234567Z", "2f8fad5b-d9cb-469f-a165-70867728950e", "", "true"],
];

test("text typed above a column becomes the right filter", async () => {
    await tables.create("filtered");
    const names = Object.keys(columns);
    const writes = rows.map(([row, ...cells]) => ({
        does: "add" as const,
        partition: "p",
        row: row!,
        values: Object.fromEntries(cells.map((cell, at) => [names[at + 1]!, valueIn(cell, columns[names[at + 1]!]!)!])),
    }));
    await tables.write("filtered", writes, signal);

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
        const { entities } = await tables.page("filtered", filter, undefined, 10, signal);
        expect([name, typed, entities.map(({ row }) => row)]).toEqual([name, typed, found]);
    }
    expect(() => entityFilter({ name: "weight", type: "Double" }, "heavy")).toThrow(`"heavy" isn't one`);
    expect(() => entityFilter({ name: "weight", type: "Double" }, "missing")).toThrow("The service can't look for missing values.");
    expect(entityFilter({ name: "weight", type: "Double" }, "3 Int32")).toBe("weight eq 3");
});
