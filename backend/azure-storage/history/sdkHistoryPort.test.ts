/*
 * Checks the blob history port directly, without the handlers, against an emulated account. The
 * server, the clients and the container are set up once at the top level, and the test compares
 * the port's listing with what it uploaded and deleted through the SDK.
 */
import { afterAll, expect, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorClients } from "../../../tools/storageEmulator.ts";
import { startStorageHistory } from "../../../tools/storageHistory.ts";
import type { FileContent } from "./historyPort.ts";
import { createSdkHistoryPort } from "./sdkHistoryPort.ts";

const history = await startStorageHistory((await databaseServer("storage"))!);
const clients = emulatorClients(history);
const port = createSdkHistoryPort(clients);
const holder = { account: "shopfiles", kind: "container", name: "history" } as const;
const container = (await clients.blob("shopfiles")).getContainerClient(holder.name);
const signal = new AbortController().signal;

afterAll(history.end);

/**
 * Goes through all pages, since the port may spread a file's contents over several.
 */
async function contentsOf(path: string): Promise<FileContent[]> {
    const contents: FileContent[] = [];
    for await (const page of port.list(holder, path, signal)) {
        contents.push(...page);
    }
    return contents;
}

test("a file's versions, snapshots and deleted ones are its own, whatever its name", async () => {
    await container.createIfNotExists();
    const path = "2026/price list & 100% <Süd>?#.csv";
    const blob = container.getBlockBlobClient(path);
    // Shares the prefix but not the name, so it must not appear in the history.
    await container.getBlockBlobClient(`${path}.old`).upload("other", 5);
    const { versionId: first } = await blob.upload("one", 3);
    const { snapshot } = await blob.createSnapshot();
    await blob.upload("four", 4);
    // Deletes only the first version, through the SDK, so that the listing is tested apart from
    // the port's own way to remove.
    await blob.withVersion(first!).delete();

    const contents = await contentsOf(path);
    // The deleted version, the snapshot and the current content.
    expect(contents).toHaveLength(3);
    expect(contents).toContainEqual(expect.objectContaining({ version: first, isCurrent: false, size: 3, deleted: { daysLeft: 13 } }));
    expect(contents).toContainEqual(expect.objectContaining({ snapshot, isCurrent: false, size: 3 }));
    expect(contents).toContainEqual(expect.objectContaining({ isCurrent: true, size: 4, tier: "Hot" }));
    expect(await contentsOf("2026/price")).toEqual([]);
});
