/*
 * Runs real copies against a storage emulator: between two accounts, to a file share and back, and
 * between tables. The setup fills one container, and the tests order copies from a transfer
 * manager, wait for them to settle, then compare checksums and properties. The containers are
 * shared by the tests, so copies go under different folder names, and the counts of files rely on
 * what the setup put into `a/`.
 */
import { createHash, randomBytes } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorClients, emulatorTools } from "../../../tools/storageEmulator.ts";
import { passOn, Refusal, startFront } from "../../../tools/storageFront.ts";
import { startStorageShares } from "../../../tools/storageShares.ts";
import { providerOf } from "../providerOf.ts";
import type { StorageHolder } from "../storageItems.ts";
import { createSdkTablePort } from "../tables/sdkTablePort.ts";
import { openTransfers } from "../transfers/ipcHandlers.ts";
import type { TransferManager } from "../transfers/transferManager.ts";
import type { CopiedItem, IfThere, Transfer, TransferOrder } from "../transfers/transferManagerTypes.ts";
import { planCopy } from "./copyPlanning.ts";

const emulator = (await databaseServer("storage"))!;
const shares = await startStorageShares(emulator);
const clients = emulatorClients(shares);
const folder = mkdtempSync(join(tmpdir(), "pelquin-copies-"));
const { signal } = new AbortController();

const from: StorageHolder = { account: "shopfiles", kind: "container", name: "copied" };
const other: StorageHolder = { account: "shopbackup", kind: "container", name: "copied" };
const share: StorageHolder = { account: "shopfiles", kind: "share", name: "copied" };
const containerOf = async ({ account, name }: StorageHolder) => (await clients.blob(account)).getContainerClient(name);

/**
 * Random bytes make the checksum change if any part is lost, repeated or put in the wrong place.
 */
const large = randomBytes(9 * 1024 * 1024);
/**
 * Page blobs consist of pages of 512 bytes, so the length must be a multiple of that.
 */
const pages = randomBytes(3 * 512);
let manager: TransferManager;

beforeAll(async () => {
    const container = await containerOf(from);
    await container.create();
    await (await containerOf(other)).create();
    await (await clients.share("shopfiles")).createShare("copied");
    // In an address, the characters `%`, `#` and the space must be encoded, or it names another
    // blob. The properties differ from what an upload without options would set, so a lost one
    // shows.
    await container.getBlockBlobClient("a/100% #1 ü 漢字.csv").upload("a;b", 3, {
        blobHTTPHeaders: { blobContentType: "text/csv", blobContentLanguage: "de", blobContentEncoding: "x-own" },
        metadata: { Owner: "Eva" },
        tags: { year: "2026" },
        tier: "Cool",
    });
    await container.getBlockBlobClient("a/deep/large.bin").uploadData(large);
    await container.getBlockBlobClient("a/nothing").upload("", 0);
    manager = await openTransfers(emulatorTools(clients, folder));
});
afterAll(async () => {
    // The manager is ended first, since it uses the servers and the folder that are taken away
    // below.
    await manager.end();
    await shares.end();
    await Promise.all([from, other].map(async (holder) => (await containerOf(holder)).delete()));
    rmSync(folder, { recursive: true });
});

/**
 * Starts an order and waits until it no longer moves by itself. `asks` counts as an end, since the
 * transfer then waits for an answer that no test gives. The list of failures is compared here, so
 * a failed file shows its error instead of only a wrong count.
 */
async function run(order: TransferOrder): Promise<Transfer> {
    const id = manager.start(order, "copy", "");
    const now = (): Transfer => manager.list().find((one) => one.id === id)!;
    await expect.poll(() => now().state, { timeout: 20_000 }).toMatch(/done|failed|asks/);
    expect(manager.failures(id)).toEqual([]);
    return now();
}
const copy = (source: StorageHolder, to: StorageHolder, items: CopiedItem[], ifThere: IfThere = "ask"): Promise<Transfer> =>
    run({ kind: "copy", from: source, to, items, ifThere });

const sumOf = (bytes: Uint8Array): string => createHash("sha256").update(bytes).digest("hex");

/** Returns the checksums of all files in a folder. */
async function contentsOf(holder: StorageHolder, top: string): Promise<Record<string, string>> {
    const provider = await providerOf({ clients }, holder);
    const found: Record<string, string> = {};
    for await (const items of provider.walk(holder.name, top, signal)) {
        for (const { path, size = 0, etag } of items.filter(({ kind }) => kind === "file")) {
            // The key is the path below `top`, so that copies in folders of different names can be
            // compared: `b/a/nothing` and `a/nothing` both become `nothing`.
            found[path.slice(top.length)] = sumOf(await provider.read(holder.name, path, 0, size, etag, signal));
        }
    }
    return found;
}

async function expectProperties(path: string): Promise<void> {
    const blob = (await containerOf(other)).getBlobClient(path);
    // The metadata was uploaded as `Owner`, but is compared in lower case, because it travels in
    // headers, whose names have no case.
    expect(await blob.getProperties()).toMatchObject({
        contentType: "text/csv",
        contentLanguage: "de",
        contentEncoding: "x-own",
        metadata: { owner: "Eva" },
        accessTier: "Cool",
    });
    // Tags aren't part of the properties and need a request of their own.
    expect((await blob.getTags()).tags).toEqual({ year: "2026" });
}

test("the service copies a folder to another account with all properties of its files", async () => {
    expect(await copy(from, other, [{ path: "a/", to: "b/a/" }])).toMatchObject({ state: "done", files: { all: 3, done: 3 } });
    expect(await contentsOf(other, "b/a/")).toEqual(await contentsOf(from, "a/"));
    await expectProperties("b/a/100% #1 ü 漢字.csv");

    // Nothing is overwritten without asking.
    expect(await copy(from, other, [{ path: "a/", to: "b/a/" }])).toMatchObject({ state: "asks", files: { there: 3 } });
    // Both runs need the three files of the first copy: `skip` leaves them all, and `replace`
    // writes them all again.
    expect(await copy(from, other, [{ path: "a/", to: "b/a/" }], "skip")).toMatchObject({ state: "done", files: { skipped: 3 } });
    expect(await copy(from, other, [{ path: "a/", to: "b/a/" }], "replace")).toMatchObject({ state: "done", files: { done: 3 } });
}, 60_000);

test("if a firewall keeps the service from reading the files, they go through this computer and keep their properties", async () => {
    const firewall = await startFront(async (request, response) => {
        // This header asks the service to read a source by itself. Only such requests are refused,
        // so plain reads and writes still get through.
        if (request.headers["x-ms-copy-source"]) {
            throw new Refusal(403, "CannotVerifyCopySource");
        }
        passOn(emulator.blob, request, response, (answer) => {
            response.writeHead(answer.statusCode!, answer.headers);
            answer.pipe(response);
        });
    });
    // A second manager with its own folder, whose clients reach the blobs through the front. Its
    // list holds this one transfer.
    const behind = await openTransfers(emulatorTools(emulatorClients({ ...emulator, blob: firewall.port }), join(folder, "firewall")));
    behind.start({ kind: "copy", from, to: other, items: [{ path: "a/", to: "through/" }], ifThere: "ask" }, "copy", "");
    await expect.poll(() => behind.list()[0], { timeout: 20_000 }).toMatchObject({ state: "done", files: { done: 3 } });
    await behind.end();
    await firewall.end();
    expect(await contentsOf(other, "through/")).toEqual(await contentsOf(from, "a/"));
    await expectProperties("through/100% #1 ü 漢字.csv");
}, 60_000);

test("blobs that the service can't copy in one step have a temporary name until they are complete", async () => {
    const container = await containerOf(from);
    const paging = container.getPageBlobClient("typed/disk.vhd");
    await paging.create(pages.length);
    await paging.uploadPages(pages, 0, pages.length);
    const log = container.getAppendBlobClient("typed/log.txt");
    await log.create();
    await log.appendBlock("one", 3);
    expect(await copy(from, other, [{ path: "typed/", to: "typed/" }])).toMatchObject({ state: "done", files: { all: 2, done: 2 } });
    // The comparison is exact, so a temporary blob left behind would show as an extra name.
    expect(await contentsOf(other, "typed/")).toEqual({ "disk.vhd": sumOf(pages), "log.txt": sumOf(Buffer.from("one")) });
    expect((await (await containerOf(other)).getBlobClient("typed/disk.vhd").getProperties()).blobType).toBe("PageBlob");
}, 60_000);

test("files are copied to a share and back through this computer", async () => {
    const items = [{ path: "a/deep/", to: "from blobs/deep/" }];
    expect(await copy(from, share, items)).toMatchObject({ state: "done", files: { all: 1, done: 1 } });
    expect(await contentsOf(share, "from blobs/")).toEqual({ "deep/large.bin": sumOf(large) });
    expect(await copy(share, other, [{ path: "from blobs/", to: "back/" }])).toMatchObject({ state: "done" });
    expect(await contentsOf(other, "back/")).toEqual({ "deep/large.bin": sumOf(large) });
}, 60_000);

test("a plan shows what will be copied, what already exists, and what can't be copied", async () => {
    const plan = (to: StorageHolder, into: string, ...paths: string[]) =>
        planCopy(
            { from, paths, to, folder: into },
            (holder) => providerOf({ clients }, holder),
            signal,
            async () => {},
        );
    await (await containerOf(other)).getBlockBlobClient("planned/a/nothing").upload("", 0);
    // The bytes are 9437184 of the large file and 3 of `a;b`, and the third file is empty. That
    // empty one is already in the target, which gives `there: 1`.
    expect(await plan(other, "planned/", "a/")).toMatchObject({
        items: [{ path: "a/", to: "planned/a/" }],
        files: 3,
        bytes: large.length + 3,
        there: 1,
        firstThere: ["a/nothing"],
        isThroughHere: false,
    });
    // A copy in the same folder as its original gets a new name.
    await (await containerOf(from)).getBlockBlobClient("a copy/x").upload("", 0);
    // `a copy/` is taken by the blob above, so the next free number is 2. The copy of a single
    // file below finds its first choice free and needs no number.
    expect((await plan(from, "", "a/")).items).toEqual([{ path: "a/", to: "a copy 2/" }]);
    expect((await plan(from, "a/", "a/nothing")).items).toEqual([{ path: "a/nothing", to: "a/nothing copy" }]);
    // The target lies inside the source, so the copy would find its own files again.
    await expect(plan(from, "a/deep/", "a/")).rejects.toThrow("can't be copied into itself");
    // A file share doesn't allow `?` in names, while a container does.
    await (await containerOf(from)).getBlockBlobClient("bad/who?").upload("", 0);
    expect(await plan(share, "", "bad/")).toMatchObject({ unfit: 1, firstUnfit: ["bad/who?"], isThroughHere: true });
}, 60_000);

test("a table is copied with the types of its values", async () => {
    const [source, target] = ["shopfiles", "shopbackup"].map((account) => createSdkTablePort(clients, account));
    await source!.create("copiedTable");
    // As JavaScript numbers, `3.0` would no longer differ from a whole number, and
    // 9007199254740993, which is 2^53 + 1, would be rounded to 9007199254740992.
    const values = { whole: { type: "Double", text: "3.0" }, long: { type: "Int64", text: "9007199254740993" } } as const;
    // A batch takes at most 100 rows, all of one partition. Eleven batches give 1100 rows, more
    // than the 1000 that the service returns in one answer, so the copy must read further pages.
    const writes = Array.from({ length: 100 }, (_, at) => ({ does: "add", partition: "p", row: String(at), values }) as const);
    for (let page = 0; page < 11; page++) {
        await source!.write(
            "copiedTable",
            writes.map((write) => ({ ...write, partition: `p${page}` })),
            signal,
        );
    }
    const order = { kind: "copyTable", from: { account: "shopfiles", table: "copiedTable" }, ifThere: "skip" } as const;
    const copied = await run({ ...order, to: { account: "shopbackup", table: "copiedTable" } });
    // For a table, `bytes` counts rows: 11 times 100.
    expect(copied).toMatchObject({ state: "done", bytes: { all: 1100, done: 1100 } });
    expect((await target!.look("copiedTable", { partition: "p10", row: "99" }, signal))?.values).toEqual(values);
    await Promise.all([source!.remove("copiedTable"), target!.remove("copiedTable")]);
}, 60_000);
