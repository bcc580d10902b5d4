/*
 * Drives uploads, downloads, deletions and copies against a storage emulator and checks the result
 * in the container and on the local disk. Several tests open a manager with `open`, start an order
 * and wait with `until` for a state, while others call a backend's plan and run directly or start
 * the transfers in a process that can be killed. The tests share one container, so those that use
 * it keep to blob names of their own. Local files and the transfers' saved data go into `own`, a
 * new folder for each run of a test.
 */
import { createHash, randomBytes } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { afterAll, beforeEach, expect, test } from "vitest";
import type { Client } from "../../../desktop/requests.ts";
import { createConnection } from "../../../src/backend/connection.ts";
import { openBackend } from "../../../tools/backendTest.ts";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { processProgram } from "../../../tools/sessionTest.ts";
import { emulatorAccess, emulatorClients, emulatorTools } from "../../../tools/storageEmulator.ts";
import { createProcesses } from "../../processes/processes.ts";
import type { StorageAccess } from "../accounts/storageAccount.ts";
import { createCopyBackend } from "../copy/copyBackend.ts";
import { planFileDownload } from "../files/fileDownloadPlanning.ts";
import { createDeleteBackend } from "../mutations/deleteBackend.ts";
import { providerOf } from "../providerOf.ts";
import { passToStorageProcess } from "../storageProcess.ts";
import { openTransfers } from "./ipcHandlers.ts";
import { createLedgerDiskIndex } from "./itemLedgerIndex.ts";
import { TRANSFER_CHANNELS, type TransferRequests } from "./requests.ts";
import { applyLocalRename, createSdkBackend } from "./sdkBackend.ts";
import type { TransferManager } from "./transferManager.ts";
import type { Transfer, UploadOrder } from "./transferManagerTypes.ts";

const emulator = (await databaseServer("storage"))!;
const clients = emulatorClients(emulator);
const folder = mkdtempSync(join(tmpdir(), "pelquin-transfers-"));
const container = (await clients.blob("shopfiles")).getContainerClient("transfers");
await container.create();
/**
 * Must mean the same account and container as `container`, since the transfers work through the
 * holder and the checks through the client.
 */
const holder = { account: "shopfiles", kind: "container", name: "transfers" } as const;
/**
 * With "ask", an upload that meets existing blobs ends as "asks" and not as "done", so a test that
 * expects "done" needs blob names that haven't been used yet.
 */
const options: UploadOrder["options"] = { ifThere: "ask", blobType: "block", metadata: {} };

afterAll(async () => {
    await container.delete();
    rmSync(folder, { recursive: true });
});

let own: string;
let runs = 0;
beforeEach(() => {
    own = join(folder, String(++runs));
    mkdirSync(own);
});

/**
 * `own` is read at the call, so each test gets an empty list. That is why some tests can take
 * `list()[0]` as their own transfer.
 */
const open = (): Promise<TransferManager> => openTransfers(emulatorTools(clients, join(own, "data")));

/**
 * The list is read once more after the poll has succeeded, so only wait for states in which the
 * transfer stays. Naming "failed" or "asks" beside "done" makes a wrong end show up at once in the
 * caller's comparison, and not as a timeout after 30 seconds.
 */
async function until(manager: TransferManager, id: string, ...states: Transfer["state"][]): Promise<Transfer> {
    const now = (): Transfer => manager.list().find((transfer) => transfer.id === id)!;
    await expect.poll(() => states.includes(now().state), { timeout: 30_000 }).toBe(true);
    return now();
}

/**
 * Comparing hashes keeps the message of a failed comparison short, even for contents of 64 MiB.
 */
const sumOf = (bytes: Uint8Array): string => createHash("sha256").update(bytes).digest("hex");

test("an uploaded folder is downloaded with every name and byte unchanged", async () => {
    // The names contain characters with a meaning in URLs, such as `%`, `#`, `?` and `&`, and
    // letters that take several bytes. The sizes range from zero to 9 MiB plus 7 bytes, so the
    // large file can't be split into whole mebibytes.
    const files: Record<string, Buffer> = {
        "a/100% #1?.txt": Buffer.from("one"),
        "a/ü 漢字 😀/deep.bin": randomBytes(9 * 1024 * 1024 + 7),
        "a/empty": Buffer.alloc(0),
        "a/+&=;.csv": Buffer.from("a;b"),
    };
    for (const [name, bytes] of Object.entries(files)) {
        mkdirSync(join(own, name, ".."), { recursive: true });
        writeFileSync(join(own, name), bytes);
    }
    // A folder without files isn't counted, so the upload still reports 4 files, but the folder
    // has to come back with the download.
    mkdirSync(join(own, "a/nothing/in here"), { recursive: true });
    const manager = await open();
    const up = manager.start({ kind: "upload", from: [join(own, "a")], to: holder, folder: "up/", options }, "a", "transfers");
    expect(await until(manager, up, "done")).toMatchObject({ files: { all: 4, done: 4 } });
    // The options contain no content type, so the upload has to find it by itself.
    const { contentType } = await container.getBlobClient("up/a/+&=;.csv").getProperties();
    expect(contentType).toBe("text/csv");

    // The uploaded folder keeps its name below `up/`, and the download keeps it again below
    // `back`. The same selection is deleted at the end.
    const items = [{ kind: "folder", path: "up/a/" } as const];
    const down = manager.start({ kind: "download", from: holder, items, to: join(own, "back"), ifThere: "ask" }, "a", own);
    await until(manager, down, "done");
    for (const [name, bytes] of Object.entries(files)) {
        expect(sumOf(readFileSync(join(own, "back", name))), name).toBe(sumOf(bytes));
    }
    expect(readdirSync(join(own, "back/a/nothing"))).toEqual(["in here"]);

    // Nothing is overwritten without asking.
    writeFileSync(join(own, "a/empty"), "no longer");
    // All four blobs exist now, the changed one included. None of them may be replaced yet, so the
    // run ends with 4 items that are there and none that failed, which `finish` turns into "asks".
    const again = manager.start({ kind: "upload", from: [join(own, "a")], to: holder, folder: "up/", options }, "a", "transfers");
    expect(await until(manager, again, "asks")).toMatchObject({ files: { there: 4, done: 0 } });
    // A saved answer takes precedence over the order's "ask" when an item is run, so the same
    // items now replace the blobs.
    manager.answer(again, "replace");
    await until(manager, again, "done");
    expect((await container.getBlobClient("up/a/empty").downloadToBuffer()).toString()).toBe("no longer");

    const gone = manager.start({ kind: "delete", from: holder, items }, "a", "transfers");
    await until(manager, gone, "done");
    for await (const { name } of container.listBlobsFlat({ prefix: "up/" })) {
        expect.unreachable(`${name} is still there`);
    }
    await manager.clear();
    expect(manager.list()).toEqual([]);
    // Clearing the list also has to remove what the finished transfers had saved on the disk.
    expect(readdirSync(join(own, "data/transfers"))).toEqual([]);
    await manager.end();
}, 60_000);

/**
 * Runs a plan to its end and joins its pages, without transferring anything.
 */
async function planned<Item>(plan: AsyncIterable<Item[]>): Promise<Item[]> {
    const items: Item[] = [];
    for await (const page of plan) {
        items.push(...page);
    }
    return items;
}

test("files created later aren't included when the user agrees to replace or delete files", async () => {
    // The service needs the length in bytes. The number of characters is only the same because the
    // texts here are plain ASCII. An existing blob is overwritten, which the deletion below relies
    // on.
    const put = (name: string, text: string) => container.getBlockBlobClient(name).upload(text, text.length);
    await Promise.all(["from/a", "from/b", "to/a"].map((name) => put(`later/${name}`, "old")));
    // This is the local counterpart of `to/a`: for the copy as well as for the download, the
    // target of `a` exists and that of `b` doesn't.
    writeFileSync(join(own, "a"), "");
    const portOf = () => providerOf({ clients }, holder);
    const { signal } = new AbortController();
    // Only the provider is supplied, and the casts hide that the rest is absent, so these backends
    // can be used here for planning but not for much else.
    const copy = createCopyBackend({ providerOf: portOf } as never);
    const { download } = createSdkBackend({ providerOf: portOf } as never, undefined as never, undefined as never);
    const whole = [{ path: "later/from/", to: "later/to/" }];
    const items = ["a", "b"].map((name) => ({ kind: "file", path: `later/from/${name}` }) as const);
    // The existing file may have been created after the user was asked.
    for (const [looked, isFree] of [
        [Date.now() + 60_000, false],
        [Date.now() - 60_000, true],
    ] as const) {
        // If the user was asked a minute from now, the existing `a` was already there at that
        // time: `isFree` is false, and "replace" applies to it. If the user was asked a minute
        // ago, `a` appeared later: `isFree` is true, and a run would use "ask" for it. The target
        // of `b` is free in both cases.
        const copies = copy.plan({ kind: "copy", from: holder, to: holder, items: whole, ifThere: "replace", looked }, signal);
        const downloads = download.plan({ kind: "download", from: holder, items, to: own, ifThere: "replace", looked }, signal);
        for (const found of [await planned(copies), await planned(downloads)]) {
            expect(found).toMatchObject([{ isFree }, { isFree: true }]);
        }
    }

    const deletion = createDeleteBackend(portOf);
    // `as const` makes the items read-only, while an order needs an array that can be changed, so
    // each use below copies them.
    const order = { kind: "delete", from: holder, items: [{ kind: "folder", path: "later/" }] } as const;
    const later = await planned(deletion.plan({ ...order, items: [...order.items], looked: Date.now() - 60_000 }, signal));
    expect(later).toMatchObject([{ isLater: true }, { isLater: true }, { isLater: true }]);
    // The service lists blobs by name, so `from/a` comes before `from/b` and `to/a`.
    const [first] = await planned(deletion.plan({ ...order, items: [...order.items], looked: Date.now() }, signal));
    expect(first).toMatchObject({ path: "later/from/a", isLater: false });
    // `first` was planned before this and still describes the old content.
    await put("later/from/a", "new");
    let facts: unknown;
    // Hands over the facts that the previous call kept, in the way a transfer does when an item is
    // tried again. The first call has none and must refuse to delete the new content. The second
    // one knows of the refusal through them and deletes the blob.
    const run = () =>
        deletion.run({ ...order, items: [...order.items] }, first!, { facts, keep: (kept: unknown) => (facts = kept) } as never);
    await expect(run()).rejects.toThrow("It has changed since you chose to delete it");
    expect((await container.getBlobClient("later/from/a").downloadToBuffer()).toString()).toBe("new");
    expect(await run()).toBe("done");
    expect(await container.getBlobClient("later/from/a").exists()).toBe(false);
});

test("files that can't be uploaded from a folder are reported, and the others are uploaded", async () => {
    mkdirSync(join(own, "links/inner"), { recursive: true });
    writeFileSync(join(own, "links/inner/file"), "file");
    for (const [to, name] of [
        ["inner/file", "to file"],
        ["..", "to folder"],
        ["nowhere", "to nothing"],
    ]) {
        // The targets are relative to the folder `links`, so ".." leads to `own`, which contains
        // `links` again. Following this link would never come to an end.
        symlinkSync(to!, join(own, "links", name!));
    }
    const manager = await open();
    const id = manager.start({ kind: "upload", from: [join(own, "links")], to: holder, folder: "", options }, "links", "transfers");
    // The real file and the link to it are uploaded. The two other links count as failed items and
    // don't stop the rest.
    expect(await until(manager, id, "done", "failed")).toMatchObject({ files: { done: 2, failed: 2 } });
    // Several items are processed at once, so the order of the failures isn't fixed and they are
    // sorted before the comparison.
    expect(manager.failures(id).toSorted((one, other) => one.path.localeCompare(other.path))).toEqual([
        { path: "links/to folder", why: expect.stringContaining("link to a folder") },
        { path: "links/to nothing", why: expect.stringContaining("leads to nothing") },
    ]);
    expect((await container.getBlobClient("links/to file").downloadToBuffer()).toString()).toBe("file");
    await manager.end();
});

test("a file that changes on the server during a download is never mixed with its new content", async () => {
    const blob = container.getBlockBlobClient("changing");
    // Large enough that the download should still be under way when the blob is replaced.
    const old = randomBytes(40 * 1024 * 1024);
    await blob.uploadData(old);
    const manager = await open();
    const to = join(own, "down");
    const id = manager.start({ kind: "download", from: holder, items: [{ kind: "file", path: "changing" }], to, ifThere: "ask" }, "x", to);
    await expect.poll(() => manager.list()[0]!.bytes.done, { interval: 5 }).toBeGreaterThan(0);
    await blob.uploadData(Buffer.from("another"));
    expect(await until(manager, id, "failed", "done")).toMatchObject({ state: "done" });
    // Both contents are right, depending on whether the download ended before the change. A
    // mixture has neither hash.
    expect([old, Buffer.from("another")].map(sumOf)).toContain(sumOf(readFileSync(join(to, "changing"))));
    // No unfinished file may be left beside the complete one.
    expect(readdirSync(to)).toEqual(["changing"]);
    await manager.end();
}, 60_000);

const shopfiles = async (): Promise<StorageAccess> => emulatorAccess(emulator);

/** Starts the process for transfers in the same way as the program. */
async function openProcess(): Promise<{ transfers: Client<TransferRequests>; kill: () => Promise<void> }> {
    const processes = createProcesses(processProgram);
    const window = createConnection();
    // The same folder for each call within a test, so a new process finds the transfers that the
    // killed one had saved.
    const userData = join(own, "user");
    let storage: ReturnType<typeof passToStorageProcess>;
    // `storage` is set in the callback, so `kill` depends on the backend having been opened first.
    const end = await openBackend(window, (ipc) => {
        const stores = { accounts: { access: shopfiles }, azure: {}, proxy: async () => undefined } as unknown as Parameters<
            typeof passToStorageProcess
        >[2];
        storage = passToStorageProcess(ipc, processes, stores, userData);
    });
    return {
        transfers: window.client<TransferRequests>(TRANSFER_CHANNELS),
        async kill() {
            storage.end();
            await processes.end();
            await end();
        },
    };
}

test.each(["upload", "download"] as const)(
    "%s: continues after the process is killed at any moment, with every byte correct",
    async (kind) => {
        const large = randomBytes(64 * 1024 * 1024);
        const from = join(own, "large.bin");
        writeFileSync(from, large);
        const path = `killed-${kind}.bin`;
        if (kind === "download") {
            await container.getBlockBlobClient(path).uploadData(large);
        }
        let process = await openProcess();
        // For an upload, `path` serves as a folder and the blob becomes
        // `killed-upload.bin/large.bin`. For a download, it is the blob itself.
        await process.transfers.start(
            kind === "upload"
                ? { kind, from: [from], to: holder, folder: `${path}/`, options }
                : { kind, from: holder, items: [{ kind: "file", path }], to: join(own, "down"), ifThere: "ask" },
            path,
            "",
        );
        let seen: Transfer[] = [];
        // Has to be called again for each new process, since the watch belongs to the one that was
        // killed. Emptying `seen` keeps the last list of the old process from being taken for news
        // of the new one.
        const follow = (): void => {
            seen = [];
            // This wait ends with the process.
            process.transfers
                .watch()
                .onPart((transfers) => (seen = transfers))
                .catch(() => {});
        };
        const isDone = (): boolean => seen[0]?.state === "done";
        follow();
        // The process is killed before the transfer continues, while it is running, or when it has just ended.
        const pauses = Array.from({ length: 5 }, () => Math.round(Math.random() * 500));
        for (let kills = 0; kills < pauses.length && !isDone(); kills++) {
            await wait(pauses[kills]);
            await process.kill();
            process = await openProcess();
            follow();
        }
        // Nothing tells the transfer to go on after the last restart: it has to continue by
        // itself, or still be listed as done if it had already ended.
        await expect.poll(isDone, { timeout: 30_000 }).toBe(true);
        const arrived =
            kind === "upload"
                ? await container.getBlobClient(`${path}/large.bin`).downloadToBuffer()
                : readFileSync(join(own, "down", path));
        // The pauses are random, so the message names them. Otherwise nobody could tell at which
        // moments a failed run was interrupted.
        expect(sumOf(arrived), `killed after ${pauses.join(", ")} ms`).toBe(sumOf(large));
        // The target folder of a download may only contain the finished file. For an upload, both
        // sides are the same and nothing is checked.
        expect(kind === "download" ? readdirSync(join(own, "down")) : [path]).toEqual([path]);
        await process.kill();
    },
    90_000,
);

test("small files that had arrived when the transfer was paused aren't asked about", async () => {
    mkdirSync(join(own, "small"));
    for (let at = 0; at < 200; at++) {
        writeFileSync(join(own, `small/${at}`), `file ${at}`);
    }
    const manager = await open();
    const id = manager.start({ kind: "upload", from: [join(own, "small")], to: holder, folder: "paused/", options }, "x", "");
    // Interrupts the transfer five times, as soon as more than 0, 30, 60, 90 and 120 files are
    // done.
    for (let done = 0; done < 150; done += 30) {
        await expect.poll(() => manager.list()[0]!.files.done, { interval: 1, timeout: 20_000 }).toBeGreaterThan(done);
        // Pausing while several uploads are running can leave blobs that have arrived without
        // having been noted as done. When the transfer goes on, it meets them as existing files
        // and has to recognize them as its own, although the order says "ask".
        manager.pause(id);
        manager.goOn(id);
    }
    expect(await until(manager, id, "done", "asks", "failed")).toMatchObject({ state: "done", files: { done: 200 } });
    await manager.end();
}, 60_000);

test("a cancelled transfer leaves only complete files", async () => {
    for (let at = 0; at < 40; at++) {
        await container.getBlockBlobClient(`cancelled/${at}`).upload("whole", 5);
    }
    const manager = await open();
    const to = join(own, "down");
    const items = [{ kind: "folder", path: "cancelled/" } as const];
    const id = manager.start({ kind: "download", from: holder, items, to, ifThere: "ask" }, "x", to);
    // At least one file must have arrived, or there would be no folder to read below.
    await expect.poll(() => manager.list()[0]!.files.done, { interval: 1 }).toBeGreaterThan(0);
    // Cancelling includes removing the unfinished files, so the folder is only read after this has
    // ended.
    await manager.cancel(id);
    for (const name of readdirSync(join(to, "cancelled"))) {
        expect(readFileSync(join(to, "cancelled", name), "utf8"), name).toBe("whole");
    }
    await manager.end();
}, 60_000);

test("a hundred thousand items are stored on the disk, and survive an incomplete record", () => {
    const index = createLedgerDiskIndex<{ path: string; size: number }>(own);
    for (let page = 0; page < 200; page++) {
        index.append(Array.from({ length: 500 }, (_, at) => ({ path: `file ${page * 500 + at} ü`, size: at })));
    }
    // 77,777 is 155 * 500 + 277, so the item is in page 155 and has the size 277. The "ü" takes
    // two bytes, so positions counted in characters would lead to the wrong place in the file.
    expect(index.read(77_777)).toEqual({ path: "file 77777 ü", size: 277 });
    index.setState(0, "done");
    index.setState(77_777, "failed");
    index.close();
    // An incomplete record at the end is ignored.
    writeFileSync(join(own, "items.index"), Buffer.alloc(5), { flag: "a" });
    // A new index on the same folder knows only what is on the disk, so the length, the states and
    // the sums below must all come from there.
    const again = createLedgerDiskIndex<{ path: string; size: number }>(own);
    expect(again.length).toBe(100_000);
    expect(again.counts.failed).toEqual({ items: 1, bytes: 277 });
    expect(again.next("failed", 0)).toBe(77_777);
    // Item 0 is done, so the search from 0 passes over it.
    expect(again.next("waiting", 0)).toBe(1);
    again.append([{ path: "last", size: 1 }]);
    // The five stray bytes must not shift the new record: it becomes item 100,000, directly after
    // the existing ones.
    expect(again.read(100_000)).toEqual({ path: "last", size: 1 });
    again.close();
});

test("files whose names would be the same on this computer get different names", async () => {
    // `twice/3` is both a file and a folder, which a local disk doesn't allow. The empty folder
    // name in `twice/4//x` becomes `_` and then meets the real folder `_`. The two reports share a
    // name but are in different folders, so they keep it.
    const names = ["twice/1/report.txt", "twice/2/report.txt", "twice/3", "twice/3/inside", "twice/4//x", "twice/4/_/x"];
    // With 254 bytes, this is just below the 255 that common file systems allow for a name.
    const long = `twice/${"l".repeat(250)}.txt`;
    for (const name of [...names, long]) {
        // Each blob contains its own name, so the content of a local file later shows which blob
        // it came from.
        await container.getBlockBlobClient(name).upload(name, name.length);
    }
    // The mark with which another program represents the folder "5" is listed before "5-old", and the folder's content after it.
    await container.getBlockBlobClient("twice/marked/5").upload("", 0, { metadata: { hdi_isfolder: "true" } });
    for (const name of ["twice/marked/5-old/x", "twice/marked/5/x"]) {
        await container.getBlockBlobClient(name).upload(name, name.length);
    }
    const manager = await open();
    // As in the results of a search: some items are in a folder that is also selected.
    const found = ["twice/1/report.txt", "twice/2/", "twice/2/report.txt", "twice/3/", "twice/3", "twice/4/", "twice/marked/", long];
    const items = found.map((path) => ({ kind: path.endsWith("/") ? ("folder" as const) : ("file" as const), path }));
    const id = manager.start({ kind: "download", from: holder, items, to: join(own, "back"), ifThere: "ask" }, "found", "back");
    // Nine files: six from `names`, the long one, and two below `marked`. The report in `twice/2/`
    // is selected twice but counts once, and the mark of the folder "5" doesn't count.
    expect(await until(manager, id, "done", "failed", "asks")).toMatchObject({ state: "done", files: { done: 9 } });
    const read = (path: string): string => readFileSync(join(own, "back", path), "utf8");
    // In the order of `names`: the file `twice/3` has to give way to the folder and becomes `3
    // (2)`.
    expect(["1/report.txt", "2/report.txt", "3 (2)", "3/inside", "4/_/x", "4/_ (2)/x"].map(read)).toEqual(names);
    // The entries are 1, 2, 3, 3 (2), 4, marked and the long name.
    expect(readdirSync(join(own, "back"))).toHaveLength(7);
    expect(readdirSync(join(own, "back/marked")).toSorted()).toEqual(["5", "5-old"]);
    await manager.end();
});

test("a plan shows what a download would do", async () => {
    for (const name of ["plan/a//b.txt", "plan/a/_/b.txt", "plan/c.txt"]) {
        await container.getBlockBlobClient(name).upload(name, name.length);
    }
    // A blob in the archive tier can't be read until it has been moved to another tier, so the
    // plan counts it separately.
    await container.getBlockBlobClient("plan/old.txt").upload("old", 3, { tier: "Archive" });
    mkdirSync(join(own, "plan"));
    writeFileSync(join(own, "plan/c.txt"), "here");
    const order = { from: holder, items: [{ kind: "folder", path: "plan/" } as const], to: own };
    const plan = await planFileDownload(order, await providerOf({ clients }, holder), new AbortController().signal, async () => {});
    // The contents are the blobs' names, apart from "old", so the bytes are 13 + 14 + 10 + 3 = 40.
    // `a//b.txt` is listed before `a/_/b.txt` and takes the folder name `_`, which leaves `_ (2)`
    // for the other.
    expect(plan).toEqual({
        files: 4,
        bytes: 40,
        archived: 1,
        renamed: ["plan/a//b.txt becomes plan/a/_/b.txt", "plan/a/_/b.txt becomes plan/a/_ (2)/b.txt"],
        renamedCount: 2,
        there: 1,
        firstThere: ["plan/c.txt"],
    });
});

test("no name on the service can lead out of the local folder", () => {
    // An empty name within a path becomes `_`, "." becomes `__` and ".." becomes `___`, so none of
    // them can move up a folder or vanish from the path. Only the slash at the end is dropped.
    expect(["../../etc/passwd", "a//b", "./x", "a/", "ü?*.txt"].map(applyLocalRename)).toEqual([
        "___/___/etc/passwd",
        "a/_/b",
        "__/x",
        "a",
        "ü?*.txt",
    ]);
    // The limit applies to bytes and not to characters: this name has 304 characters but 604
    // bytes, as "ü" takes two.
    expect(Buffer.byteLength(applyLocalRename(`${"ü".repeat(300)}.csv`))).toBeLessThanOrEqual(255);
});
