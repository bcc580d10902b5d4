/*
 * Runs leases against a storage emulator: the keeper acquires, renews and releases them through
 * the port, while the store keeps their ids in a temporary folder. Clients built with that store
 * play the holder, and clients built without it play someone else whose changes the service
 * refuses. Where a situation is hard to bring about, a test replaces single methods of the port or
 * the store, or answers requests itself. The tests share one store and one container, and several
 * expect an empty list or exact counts, so a lease left behind by one test can make a later one
 * fail.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { PipelineLike } from "@azure/storage-blob";
import { afterAll, beforeEach, expect, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorClients } from "../../../tools/storageEmulator.ts";
import { createStorageFolderHandlers } from "../folders/ipcHandlers.ts";
import { ACCOUNT_MOVED } from "../accounts/storageAccount.ts";
import { serviceError } from "../serviceErrors.ts";
import type { StorageTools } from "../storageAreas.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { createShareWriter } from "../upload-options/sdkShareWriter.ts";
import { keepLeases } from "./leaseKeeper.ts";
import { nameLeases } from "./leaseNaming.ts";
import type { HeldLease } from "./leasePort.ts";
import { createLeaseStore, LEASE_STORE_MAX_PER_ACCOUNT } from "./leaseStore.ts";
import { createSdkLeasePort } from "./sdkLeasePort.ts";

const emulator = (await databaseServer("storage"))!;
const folder = mkdtempSync(join(tmpdir(), "pelquin-leases-"));
const store = createLeaseStore(folder);
/**
 * The store is what sets these clients apart: through it they find the id of a held lease and can
 * send it along.
 */
const clients = emulatorClients(emulator, store);
const port = createSdkLeasePort(clients);
const keeper = keepLeases(store, port);
/** A client that doesn't know about any lease. */
const others = (await emulatorClients(emulator).blob("shopfiles")).getContainerClient("leases");
const own = (await clients.blob("shopfiles")).getContainerClient("leases");
const holder = { account: "shopfiles", kind: "container", name: "leases" } as const;
const { signal } = new AbortController();

beforeEach(async () => {
    // One of the tests deletes the container, so its existence can't be taken for granted before
    // the next one.
    await others.createIfNotExists();
});
afterAll(() => rmSync(folder, { recursive: true }));

// The second path is full of characters that are encoded in an address. Its lease is only found if
// the address is decoded to exactly the path under which it was stored.
test.each(["plain.txt", "2026/price list & 100% <Süd>?#.csv"])(
    "while Pelquin has the lease on %s, only its own clients can change the file",
    async (path) => {
        await others.getBlockBlobClient(path).upload("one", 3);
        // Both calls start together for the same item, and neither may fail. A single release
        // further down must be enough to free the file again.
        await Promise.all([1, 2].map(() => keeper.acquire({ holder, path }, false)));
        await expect(others.getBlockBlobClient(path).upload("two", 3)).rejects.toMatchObject({ code: "LeaseIdMissing" });
        await own.getBlockBlobClient(path).upload("four", 4);
        await own.getBlobClient(path).setMetadata({ by: "us" });
        await own.getBlobClient(path).createSnapshot();
        // A blob with snapshots can only be deleted together with them, and the line before has
        // just made one.
        await own.getBlobClient(path).delete({ deleteSnapshots: "include" });
        // The lease ended with the deleted blob. The new file has none, and the service would
        // refuse a write that still named the old id.
        await own.getBlockBlobClient(path).upload("new", 3);
        // There is nothing left to release on the service, but this must still succeed and leave
        // no entry in the store.
        await keeper.release({ holder, path });
        await others.getBlockBlobClient(path).upload("two", 3);
        expect(await store.list()).toEqual([]);
    },
);

test("replacing a leased file in a share sends its lease in the header that the service expects", async () => {
    const { AnonymousCredential, newPipeline, ShareServiceClient } = await import("@azure/storage-file-share");
    const address = "https://shop.file.core.windows.net";
    const pipeline = newPipeline(new AnonymousCredential());
    let named: (string | undefined)[] = [];
    nameLeases(pipeline as PipelineLike, address, "share", "shop", {
        // Only the file that is replaced has a lease. Any other path, such as that of a temporary
        // file, gets no id.
        leaseIdOf: async (_, path) => (path === "plan.txt" ? "ours" : undefined),
    });
    // This stands in for the service. It never passes a request on, so nothing is sent to the
    // address above, and as it is added after the lease naming, it can see the headers set there.
    pipeline.factories.push({
        create: () => ({
            async sendRequest(request) {
                const { headers, url } = request;
                if (new URL(url).searchParams.get("comp") === "rename") {
                    named = ["x-ms-destination-lease-id", "x-ms-lease-id"].map((name) => headers.get(name));
                }
                // The SDK treats an unexpected status as a failure, so requests with a comp
                // parameter, such as the rename, get 200 and the others 201.
                return { request, status: new URL(url).searchParams.has("comp") ? 200 : 201, headers: headers.clone() };
            },
        }),
    });
    const writer = createShareWriter(new ShareServiceClient(address, pipeline), "docs");
    await writer.finish("plan.txt", "job", 3, { contentType: "text/plain", metadata: {}, blobType: "block" }, undefined, signal);
    // The order is that of the two header names above: the destination carries the lease, and the
    // source of the rename has none.
    expect(named).toEqual(["ours", undefined]);
});

test("only the holder of a container's lease can delete the container", async () => {
    // An empty path means the container itself.
    await keeper.acquire({ holder, path: "" }, true);
    expect(await port.look({ holder, path: "" })).toEqual({ state: "leased", isEndless: true });
    await expect(others.delete()).rejects.toMatchObject({ code: "LeaseIdMissing" });
    await own.getBlockBlobClient("inside.txt").upload("one", 3);
    await own.delete();
    // The lease was removed with the container, so it doesn't count as lost.
    await keeper.renew({ holder, path: "" });
    expect(await store.list()).toEqual([]);
});

test("counting files before a deletion shows how many leases are Pelquin's own", async () => {
    for (const path of ["ours", "theirs", "free"]) {
        await others.getBlockBlobClient(`counted/${path}`).upload("one", 3);
    }
    await keeper.acquire({ holder, path: "counted/ours" }, false);
    // Fifteen seconds is the shortest lease that the service grants. It ends by itself, so the
    // test doesn't release it.
    await others.getBlobClient("counted/theirs").getBlobLeaseClient().acquireLease(15);
    const { count } = createStorageFolderHandlers({ clients, leases: store } as StorageTools);
    // The second path lies inside the first. Its file must count once: three files of 3 bytes give
    // 9, while counting it twice would give four files and 12 bytes.
    const amount = count.lasting({ signal: new AbortController().signal, send: async () => {} }, holder, ["counted/", "counted/ours"]);
    expect(await amount).toEqual({ files: 3, bytes: 9, leased: 2, held: 1 });
    // An empty path covers the whole container, so a lease left over from an earlier test would
    // raise these numbers.
    const all = count.lasting({ signal: new AbortController().signal, send: async () => {} }, holder, [""]);
    expect(await all).toMatchObject({ leased: 2, held: 1 });
    await keeper.release({ holder, path: "counted/ours" });
});

test("a lease is renewed after a restart, and one that was broken is reported as lost and no longer sent", async () => {
    const item = { holder, path: "kept.txt" };
    await others.getBlockBlobClient(item.path).upload("one", 3);
    await keeper.acquire(item, false);
    // A second store on the same folder knows only what the first one saved there, just as after a
    // restart.
    const again = createLeaseStore(folder);
    const next = keepLeases(again, port);
    await next.renew(item);
    expect(await again.leaseIdOf(holder, item.path)).toBeDefined();

    // Zero seconds end the lease at once instead of letting its holder finish.
    await port.break(item, 0);
    // The failed renewal doesn't reject. It marks the entry as lost, so that the user can still
    // see what happened.
    await next.renew(item);
    expect(await again.list()).toEqual([expect.objectContaining({ isLost: true, problem: "Someone broke the lease." })]);
    expect(await again.leaseIdOf(holder, item.path)).toBeUndefined();
    await next.acquire(item, false);
    // The list has exactly one entry, so the new lease has taken the place of the lost one.
    expect(await again.list()).toEqual([expect.objectContaining({ since: expect.any(Number), isEndless: false })]);
    await next.release(item);
});

test("a lease stays with its file while the account leads elsewhere, and can be released when it leads back", async () => {
    const item = { holder, path: "moved.txt" };
    await others.getBlockBlobClient(item.path).upload("one", 3);
    await keeper.acquire(item, true);
    const refusal = new StorageRefusal(storageError("conflict", "It now leads elsewhere.", { code: ACCOUNT_MOVED }));
    const refuse = () => Promise.reject(refusal);
    // Only renewing and releasing are replaced. The store is the real one, so the entry must
    // survive both refusals there.
    const elsewhere = keepLeases(store, { ...port, renew: refuse, release: refuse });
    await elsewhere.renew(item);
    // Unlike the renewal, a release reports the refusal to its caller, and it must not drop the
    // entry: without the id, the lease couldn't be released later.
    await expect(elsewhere.release(item)).rejects.toThrow("now leads elsewhere");
    expect(await store.list()).toEqual([expect.objectContaining({ path: item.path, problem: "It now leads elsewhere." })]);
    await keeper.release(item);
    // Someone else can write again, which proves that the lease has ended on the service and not
    // only in the store.
    await others.getBlockBlobClient(item.path).upload("two", 3);
});

test("the leases of a removed account are removed", async () => {
    const item = { holder, path: "forgotten.txt" };
    // The entry is saved directly, without a lease on the service, because the renewal below is
    // refused before it would matter.
    await store.save({ id: "forgotten", ...item, isEndless: false, since: 1 });
    const noAccount = keepLeases(store, {
        ...port,
        renew: () => Promise.reject(new StorageRefusal(storageError("missing", "This storage account has been removed."))),
    });
    // A removed account is final, so its entry goes, whereas an account that leads elsewhere keeps
    // its entries.
    await noAccount.renew(item);
    expect(await store.list()).toEqual([]);
});

test("renewals don't pile up while the user is asked for a key", async () => {
    const item = { holder, path: "asked.txt" };
    // The list always contains this one lease, so each renewal finds something to renew without
    // anything being saved.
    const list = async (): Promise<HeldLease[]> => [{ id: "asked", ...item, isEndless: false, since: 1 }];
    let renewals = 0;
    // The promise runs its function immediately, so this is set before it is called, which the
    // type checker can't see.
    let give!: () => void;
    const key = new Promise<void>((resolve) => {
        give = resolve;
    });
    const renew = async (): Promise<void> => {
        renewals++;
        await key;
    };
    const asking = keepLeases({ ...store, list }, { ...port, renew });
    const all = Array.from({ length: 10 }, () => asking.renew(item));
    // Nothing before the key needs more than promises, so all ten are waiting for it after this.
    await new Promise(setImmediate);
    give();
    await Promise.all(all);
    // The ten calls overlapped, so they must have shared a single request.
    expect(renewals).toBe(1);
});

test("someone else's lease isn't taken over, and the number of leases in an account is limited", async () => {
    const item = { holder, path: "theirs.txt" };
    const blob = others.getBlockBlobClient(item.path);
    await blob.upload("one", 3);
    await blob.getBlobLeaseClient().acquireLease(-1);
    // The refusal becomes the result here. If the lease were granted after all, there would be no
    // error to match and the test would fail.
    const refused = await keeper.acquire(item, false).catch(serviceError);
    expect(refused).toMatchObject({ category: "conflict", message: expect.stringMatching(/^Someone else has a lease on it/) });
    expect(await store.list()).toEqual([]);

    for (let at = 0; at < LEASE_STORE_MAX_PER_ACCOUNT; at++) {
        // These entries are all lost, and they still count towards the limit.
        await store.save({ id: String(at), holder, path: String(at), isEndless: true, since: 1, isLost: true });
    }
    await expect(keeper.acquire(item, false)).rejects.toThrow(`more than ${LEASE_STORE_MAX_PER_ACCOUNT} at once`);
    // The limit applies to each account separately, so one more entry is accepted for another
    // account.
    await store.save({ id: "other account", holder: { ...holder, account: "shopbackup" }, path: "", isEndless: true });
});
