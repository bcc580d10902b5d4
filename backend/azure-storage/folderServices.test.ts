/*
 * Runs the same tests against a Data Lake and a file share, to show that both providers treat
 * names, order, moves and etags alike. Each service entry brings its clients, its holder and its
 * own way of writing a file past the provider. The tests after the shared block cover only the
 * lake: deleted files, leases, lost answers and access lists. Three of them use the container that
 * the shared block has made, so they depend on its setup having run. Both servers are started once
 * for the whole run and ended after the last test.
 */
import { afterAll, beforeAll, describe, expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { emulatorClients } from "../../tools/storageEmulator.ts";
import { startStorageLake } from "../../tools/storageLake.ts";
import { startStorageShares } from "../../tools/storageShares.ts";
import { createApHistoryHandlers } from "./history/ipcHandlers.ts";
import { providerOf } from "./providerOf.ts";
import type { StorageHolder, StorageItem, StorageProvider } from "./storageItems.ts";

const emulator = (await databaseServer("storage"))!;
const lake = await startStorageLake(emulator, "shopbackup");
const shares = await startStorageShares(emulator);
const { signal } = new AbortController();

/**
 * All 256 byte values, so that any conversion to text on the way would show.
 */
const everyByte = Uint8Array.from({ length: 256 }, (_, at) => at);

/**
 * The extra names differ because file shares refuse characters like "?", quotes, "*" and "|",
 * which a lake accepts.
 */
const services = {
    "a Data Lake": {
        clients: emulatorClients(lake),
        holder: { account: "shopbackup", kind: "container", name: "folder-services" } satisfies StorageHolder,
        more: ["who?.txt", 'it\'s "so"', "a*b|c"],
        // This reads the clients through "this", so it must be called on its service entry.
        async make() {
            await (await this.clients.blob("shopbackup")).createContainer("folder-services");
        },
        async write(path: string) {
            const container = (await this.clients.blob("shopbackup")).getContainerClient("folder-services");
            await container.getBlockBlobClient(path).uploadData(everyByte);
        },
    },
    "a file share": {
        clients: emulatorClients(shares),
        holder: { account: "shopfiles", kind: "share", name: "folder-services" } satisfies StorageHolder,
        more: ["ends with a dot."],
        async make() {
            await (await this.clients.share("shopfiles")).createShare("folder-services");
        },
        // Unlike in the lake, the parent folder must already exist here.
        async write(path: string) {
            const root = (await this.clients.share("shopfiles")).getShareClient("folder-services").rootDirectoryClient;
            await root.getFileClient(path).uploadData(Buffer.from(everyByte));
        },
    },
};

afterAll(() => Promise.all([lake.end(), shares.end()]));

/**
 * Joins the pages but keeps their order, which some tests compare.
 */
async function pathsOf(items: AsyncGenerator<StorageItem[]>): Promise<string[]> {
    const paths: string[] = [];
    for await (const page of items) {
        paths.push(...page.map(({ path }) => path));
    }
    return paths;
}

describe.each(Object.entries(services))("%s", (_, service) => {
    const { name } = service.holder;
    let provider: StorageProvider;
    const move = (from: string, to: string): Promise<void> => provider.rename.run(name, from, to, signal, () => {});

    // The container or share is made once for all tests of a service, so each test works in top
    // folders of its own.
    beforeAll(async () => {
        await service.make();
        provider = await providerOf(service, service.holder);
    });

    test("files with any name have the same content after writing and moving", async () => {
        // "100%41" would turn into "100A" if it were decoded once too often, and "#" would end the
        // path of an unescaped address.
        const names = ["100%41", "a#b", "in between", "日本", "plus+and&=;.txt", "\u{1F600}", ...service.more];
        await provider.makeFolder(name, "odd/");
        for (const one of names) {
            await service.write(`odd/${one}`);
        }
        // The parent of the target doesn't exist yet, so the move has to make it.
        await move("odd/", "moved 100%/#1/");
        expect(await provider.look(name, "odd/", signal)).toBeUndefined();
        // They are moved at the same time into a folder that doesn't exist yet.
        await Promise.all(names.map((one) => move(`moved 100%/#1/${one}`, `moved 100%/#2/${one}`)));
        for (const one of names) {
            const { size, etag, path } = (await provider.look(name, `moved 100%/#2/${one}`, signal))!;
            expect([path, size]).toEqual([`moved 100%/#2/${one}`, 256]);
            expect(new Uint8Array(await provider.read(name, path, 0, size!, etag, signal))).toEqual(everyByte);
            // The end is exclusive, so this expects the bytes 7, 8 and 9.
            expect(new Uint8Array(await provider.read(name, path, 7, 10, etag, signal))).toEqual(everyByte.slice(7, 10));
        }
        // Only completeness matters here, so both sides are sorted.
        expect((await pathsOf(provider.list(name, "moved 100%/#2/", signal))).toSorted()).toEqual(
            names.map((one) => `moved 100%/#2/${one}`).toSorted(),
        );
    });

    test("real folders are listed first, and a walk returns them last", async () => {
        await provider.makeFolder(name, "tree/b/empty/");
        // In plain text order "tree/b-c.txt" comes before "tree/b/", since "-" sorts before "/".
        // The expected order therefore can't come from sorting the paths.
        for (const path of ["tree/a.txt", "tree/b-c.txt", "tree/b/d.txt"]) {
            await service.write(path);
        }
        expect(await pathsOf(provider.list(name, "tree/", signal))).toEqual(["tree/b/", "tree/a.txt", "tree/b-c.txt"]);
        const walked = await pathsOf(provider.walk(name, "tree/", signal));
        // The order of the files among themselves is left open.
        expect(walked.slice(0, 3).toSorted()).toEqual(["tree/a.txt", "tree/b-c.txt", "tree/b/d.txt"]);
        // The deeper folder has to come first, since a folder can only be removed when it is
        // empty.
        expect(walked.slice(3)).toEqual(["tree/b/empty/", "tree/b/"]);
        // In this order everything can be deleted.
        await expect(provider.remove(name, "tree/b/")).rejects.toThrow();
        // The walk doesn't return the folder it started from, so that one is added at the end.
        for (const path of [...walked, "tree/"]) {
            await provider.remove(name, path);
        }
        expect(await provider.look(name, "tree/", signal)).toBeUndefined();
    });

    test("a move doesn't overwrite anything, and a changed file is neither read nor deleted", async () => {
        await provider.makeFolder(name, "there/");
        await service.write("there/one.txt");
        await service.write("there/two.txt");
        expect(provider.rename.isAtomic).toBe(true);
        await expect(move("there/one.txt", "there/two.txt")).rejects.toThrow("there/two.txt already exists.");
        // The target is the folder that contains the file, so the name is taken by the other kind
        // of item.
        await expect(move("there/one.txt", "there/")).rejects.toThrow("already exists");
        await expect(move("there/", "there/in/")).rejects.toThrow("can't be moved into itself");
        await expect(provider.makeFolder(name, "there/one.txt/")).rejects.toThrow("already exists");
        // File shares ignore case, so the new name already finds the file itself there. This must
        // not count as a taken target.
        await move("there/two.txt", "there/Two.txt");
        expect(await pathsOf(provider.list(name, "there/", signal))).toContain("there/Two.txt");
        const { etag } = (await provider.look(name, "there/one.txt", signal))!;
        // The same bytes are written again. Only the etag differs, so nothing but its check can
        // make the next two calls fail.
        await service.write("there/one.txt");
        await expect(provider.read(name, "there/one.txt", 0, 5, etag, signal)).rejects.toThrow();
        await expect(provider.remove(name, "there/one.txt", etag)).rejects.toThrow();
        // The refused removal has left the file in place.
        expect(await provider.look(name, "there/one.txt", signal)).toMatchObject({ kind: "file", size: 256 });
    });
});

test("deleted files in a Data Lake are listed, and the last one with a name can be restored", async () => {
    const { clients, holder } = services["a Data Lake"];
    const provider = await providerOf({ clients }, holder);
    const history = createApHistoryHandlers({ clients });
    const container = (await clients.blob("shopbackup")).getContainerClient(holder.name);
    // Each round writes and deletes the same path, which leaves two deleted contents behind. Both
    // are 5 bytes long.
    for (const content of ["older", "newer"]) {
        await container.getBlockBlobClient("gone/a ?.txt").upload(content, 5);
        await provider.remove(holder.name, "gone/a ?.txt");
    }
    expect(await pathsOf(provider.list(holder.name, "gone/", signal))).toEqual([]);
    const pages: StorageItem[] = [];
    for await (const page of provider.list(holder.name, "gone/", signal, true)) {
        pages.push(...page);
    }
    // Two deletions of one path give a single entry.
    expect(pages).toMatchObject([{ path: "gone/a ?.txt", isDeleted: true }]);
    await history.bringBack.lasting({ signal, send: async () => {} }, holder, "gone/a ?.txt");
    expect(String(await container.getBlobClient("gone/a ?.txt").downloadToBuffer())).toBe("newer");
    // The restored file is listed once, not a second time as deleted.
    expect(await pathsOf(provider.list(holder.name, "gone/", signal, true))).toEqual(["gone/a ?.txt"]);

    // A folder comes back with everything that was deleted before it.
    await services["a Data Lake"].write("gone/deep/b.txt");
    // Files go before their folders, and the deeper folder before the outer one, because only
    // empty folders can be removed.
    for (const path of ["gone/a ?.txt", "gone/deep/b.txt", "gone/deep/", "gone/"]) {
        await provider.remove(holder.name, path);
    }
    // The folder is given without its slash, and its subfolder and files are expected back too.
    await history.bringBack.lasting({ signal, send: async () => {} }, holder, "gone");
    expect(await pathsOf(provider.walk(holder.name, "gone/", signal))).toEqual(["gone/a ?.txt", "gone/deep/b.txt", "gone/deep/"]);
    expect(String(await container.getBlobClient("gone/a ?.txt").downloadToBuffer())).toBe("newer");
});

test("a file with Pelquin's lease can be moved, and one with someone else's lease can't", async () => {
    const { holder } = services["a Data Lake"];
    // Stands in for the app's record of its own leases. It starts empty, so the lease taken below
    // counts as someone else's.
    const held = new Map<string, string>();
    const clients = emulatorClients(lake, { leaseIdOf: async (_, path) => held.get(path) });
    const provider = await providerOf({ clients }, holder);
    const file = (await clients.blob("shopbackup")).getContainerClient(holder.name).getBlockBlobClient("leased.txt");
    await file.upload("leased", 6);
    const { leaseId } = await file.getBlobLeaseClient().acquireLease(60);
    const move = (to: string): Promise<void> => provider.rename.run(holder.name, "leased.txt", to, signal, () => {});
    await expect(move("one.txt")).rejects.toMatchObject({ code: "LeaseIdMissing" });
    // The provider stays the same, so the move only succeeds if the lease is asked for at each
    // attempt and not once at the start.
    held.set("leased.txt", leaseId!);
    await move("other.txt");
    expect(await provider.look(holder.name, "leased.txt", signal)).toBeUndefined();
});

test("a move whose answer gets lost is no failure", async () => {
    const { clients, holder } = services["a Data Lake"];
    const { rename, look } = await providerOf({ clients }, holder);
    // The same move is given to the server and called directly, so that it happens twice.
    const move = (): Promise<void> => rename.run(holder.name, "lost.txt", "found.txt", signal, () => {});
    await services["a Data Lake"].write("lost.txt");
    // The second attempt finds the item at its new place.
    lake.meanwhile = { move };
    await move();
    expect(await look(holder.name, "found.txt", signal)).toMatchObject({ size: 256 });
});

test("folders are never renamed by copying if that might lose their access lists", async () => {
    const clients = emulatorClients(lake);
    await (await clients.blob("shopbackup")).createContainer("closed-lake");
    const holder = { account: "shopbackup", kind: "container", name: "closed-lake" } as const;
    // This is set before the provider is made. It must be reset below, since the lake is shared by
    // the whole run.
    lake.isClosed = true;
    const { rename } = await providerOf({ clients }, holder);
    // The folders don't need to exist, because the refusal is expected in any case.
    await expect(rename.run(holder.name, "a/", "b/", signal, () => {})).rejects.toThrow("can't be renamed safely");
    lake.isClosed = false;
    expect((await providerOf({ clients }, holder)).rename.isAtomic).toBe(true);
});
