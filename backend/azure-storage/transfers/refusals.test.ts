// Requests that the real service refuses, although the emulator accepts them.
import { randomBytes } from "node:crypto";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorClients, emulatorTools } from "../../../tools/storageEmulator.ts";
import { startStorageLake } from "../../../tools/storageLake.ts";
import { startStorageShares } from "../../../tools/storageShares.ts";
import { dataLakeOf } from "../hns/dataLakes.ts";
import type { BlobType } from "../upload-options/blobTypesPort.ts";
import { openTransfers } from "./ipcHandlers.ts";

const emulator = (await databaseServer("storage"))!;
const lake = await startStorageLake(emulator);
const folder = mkdtempSync(join(tmpdir(), "pelquin-refusals-"));
const name = "refusals";
/**
 * These clients go to the emulator directly and not through `lake`, so the tests can prepare and
 * check blobs without its rules.
 */
const container = (await emulatorClients(emulator).blob("shopfiles")).getContainerClient(name);
/**
 * The 9 MiB (9,437,184 bytes) are random, so an equal download can't come about by chance.
 */
const large = randomBytes(9 * 1024 ** 2);

beforeAll(async () => {
    await container.create();
    writeFileSync(join(folder, "report.bin"), large);
});
afterAll(async () => {
    await lake.end();
    await container.delete();
    rmSync(folder, { recursive: true });
});

/**
 * Uploads report.bin into the folder `to` and returns the reason if there is one, otherwise the
 * final state. With `triesAgain`, the first attempt has to fail and is then repeated.
 */
async function upload(
    clients: ReturnType<typeof emulatorClients>,
    to: string,
    blobType: BlobType = "block",
    triesAgain = false,
): Promise<string> {
    const manager = await openTransfers(emulatorTools(clients, join(folder, "data")));
    const options = { ifThere: "replace", blobType, metadata: {} } as const;
    const from = [join(folder, "report.bin")];
    const holder = { account: "shopfiles", kind: "container", name } as const;
    const id = manager.start({ kind: "upload", from, to: holder, folder: to, options }, "x", "");
    // "asks" also counts as an end, because a transfer with a question would otherwise be polled
    // until the timeout.
    const ended = () => expect.poll(() => manager.list().at(-1)!.state, { timeout: 20_000 }).toMatch(/done|failed|asks/);
    await ended();
    if (triesAgain) {
        expect(manager.list().at(-1)!.state).toBe("failed");
        manager.retry(id);
        await ended();
    }
    // Read before the transfer is cancelled, since that may change the list.
    const { state, why } = manager.list().at(-1)!;
    await manager.cancel(id);
    await manager.end();
    // The reason comes first, so a test that expects "done" shows in its message why the transfer
    // failed.
    return why ?? state;
}

/**
 * Returns full blob names, so a temporary blob left under the prefix would show up beside the
 * expected one.
 */
const namesIn = async (prefix: string): Promise<string[]> => {
    const names: string[] = [];
    for await (const { name } of container.listBlobsFlat({ prefix })) {
        names.push(name);
    }
    return names;
};

test("a large file that another program has written to a Data Lake can be replaced and keeps its access list", async () => {
    const clients = emulatorClients(lake);
    await container.getBlockBlobClient("lake/report.bin").upload("old", 3);
    // The blob was uploaded past the lake, so the lake has to be told about it separately.
    lake.written.add(`${name}/lake/report.bin`);
    const port = await dataLakeOf(clients, "shopfiles");
    const { entries } = await port.readAccess(name, "lake/report.bin");
    // Rights of "r--" for all entries make the list recognizable, so the comparison below fails if
    // the new file gets a fresh list.
    const wanted = entries.map((entry) => ({ ...entry, rights: "r--" }));
    await port.writeAccess(name, "lake/report.bin", { entries: wanted });
    expect(await upload(clients, "lake/")).toBe("done");
    expect((await container.getBlobClient("lake/report.bin").downloadToBuffer()).equals(large)).toBe(true);
    expect((await port.readAccess(name, "lake/report.bin")).entries).toEqual(wanted);
    expect(await namesIn("lake/")).toEqual(["lake/report.bin"]);
}, 60_000);

test("a large file in a Data Lake that is deleted while it is being replaced leaves nothing unfinished", async () => {
    const old = container.getBlockBlobClient("deleted/report.bin");
    await old.upload("old", 3);
    // Deletes the old file in the middle of the upload. The first attempt therefore has to fail,
    // and the retry has to succeed although nothing is left to replace.
    lake.meanwhile = { move: () => old.delete() };
    expect(await upload(emulatorClients(lake), "deleted/", "block", true)).toBe("done");
    expect((await old.downloadToBuffer()).equals(large)).toBe(true);
    expect(await namesIn("deleted/")).toEqual(["deleted/report.bin"]);
}, 60_000);

test("replacing a blob of another type is refused before anything is sent", async () => {
    await container.getBlockBlobClient("typed/report.bin").upload("old", 3);
    // The existing blob is a block blob and the upload asks for an append blob. The helper returns
    // the reason here, not the state.
    expect(await upload(emulatorClients(emulator), "typed/", "append")).toContain("only a blob of the same type can replace");
    expect(await namesIn("typed/")).toEqual(["typed/report.bin"]);
    // The old content has to be intact, so a refusal after the blob was already emptied would fail
    // here.
    expect((await container.getBlobClient("typed/report.bin").downloadToBuffer()).toString()).toBe("old");
}, 60_000);

test("a file in a share that another program has open isn't replaced, and keeps its rights when it is replaced later", async () => {
    const shares = await startStorageShares(emulator);
    const clients = emulatorClients(shares);
    const { shareClient } = await (await clients.share("shopfiles")).createShare(name);
    writeFileSync(join(folder, "open.txt"), "new");
    const file = shareClient.rootDirectoryClient.getFileClient("open.txt");
    await file.uploadData(Buffer.from("old"));
    // The key is only a marker that the test can recognize after the replacement.
    await file.setProperties({ filePermissionKey: "only for us" });
    // From here on, the share treats the file as open in another program, until the set is cleared
    // below.
    shares.opened.add("open.txt");
    // This manager has a folder of its own, so its list holds just this transfer and the first
    // entry can be used.
    const manager = await openTransfers(emulatorTools(clients, join(folder, "opened")));
    const options = { ifThere: "replace", blobType: "block", metadata: {} } as const;
    const to = { account: "shopfiles", kind: "share", name } as const;
    manager.start({ kind: "upload", from: [join(folder, "open.txt")], to, folder: "", options }, "x", "");
    await expect.poll(() => manager.list()[0]).toMatchObject({ state: "failed", why: expect.stringContaining("has the file open") });
    const names: string[] = [];
    for await (const item of shareClient.rootDirectoryClient.listFilesAndDirectories()) {
        names.push(item.name);
    }
    // The refused attempt mustn't leave a second file beside the old one.
    expect(names).toEqual(["open.txt"]);
    shares.opened.clear();
    // Continues the same transfer instead of starting a new one, so this also shows that a failure
    // of this kind can be retried.
    manager.retry(manager.list()[0]!.id);
    await expect.poll(() => manager.list()[0]!.state).toBe("done");
    expect(String(await file.downloadToBuffer())).toBe("new");
    // New content with the old key shows that the rights were carried over.
    expect((await file.getProperties()).filePermissionKey).toBe("only for us");
    await manager.end();
    await shares.end();
});
