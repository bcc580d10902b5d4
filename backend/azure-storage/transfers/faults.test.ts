/*
 * Runs uploads, downloads, copies and deletions through the transfer manager while a server in
 * front of the emulator causes faults, and then compares what arrived. The manager's requests pass
 * through that server, but the checks use clients that go around it, so a fault can't disturb the
 * comparison. Both tests share the containers and local folders. The second one changes the local
 * files and finally empties the container, so it has to come after the first.
 */
import { randomBytes } from "node:crypto";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorClients, emulatorTools } from "../../../tools/storageEmulator.ts";
import { startStorageFaults } from "../../../tools/storageFaults.ts";
import { startStorageShares } from "../../../tools/storageShares.ts";
import { providerOf } from "../providerOf.ts";
import type { StorageHolder } from "../storageItems.ts";
import { openTransfers } from "./ipcHandlers.ts";
import type { Transfer, TransferOrder, UploadOrder } from "./transferManagerTypes.ts";

const mega = 1024 ** 2;
const emulator = (await databaseServer("storage"))!;
/**
 * Stands in front of the emulator for the tests that need file shares. The first test uses a
 * container only and puts its faults directly before the emulator.
 */
const shares = await startStorageShares(emulator);
const clients = emulatorClients(shares);
const folder = mkdtempSync(join(tmpdir(), "pelquin-faults-"));
const container: StorageHolder = { account: "shopfiles", kind: "container", name: "faults" };
const other: StorageHolder = { account: "shopfiles", kind: "container", name: "faults-copied" };
const share: StorageHolder = { account: "shopfiles", kind: "share", name: "faults" };
const { signal } = new AbortController();

/** One file of each size that is handled differently. */
const files: Record<string, Buffer> = {
    empty: Buffer.alloc(0),
    small: randomBytes(1024),
    "one part": randomBytes(3 * mega),
    "many parts": randomBytes(17 * mega + 512),
    // Almost as long as this computer and file shares allow.
    ["long ".repeat(50)]: randomBytes(10),
};
// None of these has a length divisible by 512, so they aren't among the page blobs. Four files
// are: the empty one and those of 1024 bytes, 3 MB and 17 MB + 512 bytes.
for (let at = 0; at < 30; at++) {
    files[`few ${at}`] = Buffer.from(`file ${at}`);
}
const whole = join(folder, "whole");
/** Page blobs consist of complete pages. */
const paged = Object.fromEntries(Object.entries(files).filter(([, bytes]) => bytes.length % 512 === 0));
const pages = join(folder, "pages");
/** Another seed causes other faults. */
const seed = Number(process.env.SEED ?? 1);

beforeAll(async () => {
    for (const [local, all] of [
        [whole, files],
        [pages, paged],
    ] as const) {
        mkdirSync(local);
        Object.entries(all).forEach(([name, bytes]) => writeFileSync(join(local, name), bytes));
    }
    const blobs = await clients.blob("shopfiles");
    await blobs.createContainer(container.name);
    await blobs.createContainer(other.name);
    await (await clients.share("shopfiles")).createShare(share.name);
});
afterAll(async () => {
    const blobs = await clients.blob("shopfiles");
    await blobs.deleteContainer(container.name);
    await blobs.deleteContainer(other.name);
    await shares.end();
    rmSync(folder, { recursive: true });
});

/**
 * Returns the contents of the files below a folder, by their paths without it. Passing the etag
 * ties each read to the version that was listed.
 */
async function contentsOf(holder: StorageHolder, top: string): Promise<Record<string, Buffer>> {
    const provider = await providerOf({ clients }, holder);
    const found: Record<string, Buffer> = {};
    for await (const items of provider.walk(holder.name, top, signal)) {
        for (const { path, size = 0, etag } of items.filter(({ kind }) => kind === "file")) {
            found[path.slice(top.length)] = Buffer.from(await provider.read(holder.name, path, 0, size, etag, signal));
        }
    }
    return found;
}

/**
 * Compares the names first, so that missing and additional files are noticed too. The default is
 * evaluated at each call and thus includes the contents that the second test changes. Comparing to
 * true makes a failure name the file instead of printing megabytes.
 */
function expectWhole(found: Record<string, Buffer>, what: string, wanted = files): void {
    expect(Object.keys(found).toSorted(), what).toEqual(Object.keys(wanted).toSorted());
    Object.entries(wanted).forEach(([name, bytes]) => expect(found[name]!.equals(bytes), `${what}: ${name}`).toBe(true));
}

/**
 * The name of the local folder becomes part of the path: with "block", the files arrive below
 * block/whole/.
 */
const upload = (to: StorageHolder, into: string, more: Partial<UploadOrder["options"]> = {}, from = whole): TransferOrder => ({
    kind: "upload",
    from: [from],
    to,
    folder: `${into}/`,
    options: { ifThere: "ask", blobType: "block", metadata: {}, ...more },
});

const pauses = { first: 5, longest: 50 };

test("a service that keeps connections open without answering doesn't stop a transfer", async () => {
    const faults = await startStorageFaults(emulator, seed);
    faults.kinds = ["silent"];
    // On a busy machine, slow requests time out as well as silent ones. That does no harm here.
    const manager = await openTransfers(emulatorTools(emulatorClients(faults), join(folder, "silent")), { pauses, silence: 300 });
    const orders: TransferOrder[] = [
        upload(container, "silent"),
        { kind: "download", from: container, items: [{ kind: "folder", path: "silent/" }], to: join(folder, "heard"), ifThere: "ask" },
    ];
    // One after the other, because the download needs what the upload has written. The transfer
    // started last is the last in the list.
    for (const order of orders) {
        manager.start(order, "x", "");
        await expect.poll(() => manager.list().at(-1)!.state, { timeout: 120_000 }).toBe("done");
    }
    expectWhole(await contentsOf(container, "silent/whole/"), "sent");
    expect(readdirSync(join(folder, "heard/silent/whole")).toSorted()).toEqual(Object.keys(files).toSorted());
    // Without this, the test would also pass if no request had been left unanswered.
    expect(faults.struck.silent).toBeGreaterThan(5);
    await manager.end();
    await faults.end();
}, 300_000);

test("every file arrives whatever the network and the service do, and the user isn't asked about the transfer's own files", async () => {
    const faults = await startStorageFaults(shares, seed);
    // The service may still complete a request later, after the client has given up.
    faults.kinds = faults.kinds.filter((kind) => kind !== "silent");
    const manager = await openTransfers(emulatorTools(emulatorClients(faults), join(folder, "data")), { pauses });

    // Starts the orders together, cuts the network once some bytes have arrived, and restores it
    // after the failure was reported and more than 100 further connections were refused. In the
    // end, each transfer must be done without a failed file.
    async function run(...orders: TransferOrder[]): Promise<void> {
        const ids = orders.map((order) => manager.start(order, "x", ""));
        const now = (): Transfer[] => manager.list().filter(({ id }) => ids.includes(id));
        const isOver = (): boolean => now().every(({ state }) => !["counting", "running"].includes(state));
        // Also stops waiting when the transfers are over. Otherwise, one that finishes before the
        // outage or ends early would hold the test until the timeout. An early end is then found
        // by the checks of failures and states.
        const until = (isSo: () => boolean | undefined) =>
            expect.poll(() => isSo() || isOver(), { interval: 5, timeout: 120_000 }).toBe(true);
        // The network fails in the middle for dozens of attempts.
        await until(() => now().some(({ bytes }) => bytes.done > 0));
        faults.isOut = true;
        const before = faults.struck.refused;
        await until(() => now().some(({ why }) => why?.includes("can't be reached")));
        await until(() => faults.struck.refused > before + 100);
        faults.isOut = false;
        await until(isOver);
        expect(ids.flatMap((id) => manager.failures(id))).toEqual([]);
        expect(now().map(({ state }) => state)).toEqual(orders.map(() => "done"));
    }
    await run(
        upload(container, "block"),
        upload(container, "append", { blobType: "append" }),
        upload(container, "page", { blobType: "page" }, pages),
        upload(share, "share"),
    );
    expectWhole(await contentsOf(container, "block/whole/"), "block blobs");
    expectWhole(await contentsOf(container, "append/whole/"), "append blobs");
    expectWhole(await contentsOf(container, "page/pages/"), "page blobs", paged);
    expectWhole(await contentsOf(share, "share/whole/"), "share");

    // Changes up to three bytes but no length, so a replacement can't be skipped because of equal
    // sizes. For the empty file, the range is 0 to 0 and nothing changes. The bytes are copied
    // first, since paged refers to the same buffers and must keep matching the page blobs, which
    // aren't uploaded again.
    for (const [name, bytes] of Object.entries(files)) {
        files[name] = Buffer.from(bytes).fill("new", 0, Math.min(3, bytes.length));
        writeFileSync(join(whole, name), files[name]);
    }
    await run(upload(container, "block", { ifThere: "replace" }), upload(share, "share", { ifThere: "replace" }));
    expectWhole(await contentsOf(container, "block/whole/"), "replaced block blobs");
    expectWhole(await contentsOf(share, "share/whole/"), "replaced files of a share");

    const down = join(folder, "down");
    const [fromBlobs, fromShare] = ["block/whole/", "share/whole/"].map((path) => [{ kind: "folder", path } as const]);
    // Runs both downloads and three copies at once: two to another container, and one from blobs
    // to a share, which are different kinds of storage.
    await run(
        { kind: "download", from: container, items: fromBlobs!, to: join(down, "blobs"), ifThere: "ask" },
        { kind: "download", from: share, items: fromShare!, to: join(down, "share"), ifThere: "ask" },
        { kind: "copy", from: container, to: other, items: [{ path: "block/whole/", to: "copied/" }], ifThere: "ask" },
        { kind: "copy", from: container, to: other, items: [{ path: "page/pages/", to: "paged/" }], ifThere: "ask" },
        { kind: "copy", from: container, to: share, items: [{ path: "block/whole/", to: "brought/" }], ifThere: "ask" },
    );
    for (const name of ["blobs", "share"]) {
        const local = join(down, name, "whole");
        expectWhole(Object.fromEntries(readdirSync(local).map((file) => [file, readFileSync(join(local, file))])), `from ${name}`);
    }
    expectWhole(await contentsOf(other, "copied/"), "copies");
    expectWhole(await contentsOf(other, "paged/"), "copies of page blobs", paged);
    expectWhole(await contentsOf(share, "brought/"), "copies on a share");

    // Also removes what the first test left below silent/, as the container must have no files
    // afterwards.
    await run({ kind: "delete", from: container, items: [{ kind: "folder", path: "" }] });
    expect(await contentsOf(container, "")).toEqual({});
    // Each remaining kind of fault must have occurred at least once, or the test would claim more
    // than it tried.
    expect(faults.kinds.filter((kind) => faults.struck[kind] === 0)).toEqual([]);
    await manager.end();
    await faults.end();
}, 300_000);
