/*
 * Checks listing, walking, moving and deleting of blobs against a storage emulator, mostly by
 * writing files with the SDK client and then acting through the provider. The tests share one
 * container and don't empty it, so they keep apart by using different paths. Failures are staged
 * by replacing single operations of the port that the provider is built on, or by building the
 * provider on a client whose requests go through another server or a changed pipeline. The results
 * are then read through the unchanged provider or client, which shows what is really stored.
 */
import { AccountSASPermissions, BlobServiceClient, newPipeline, StorageSharedKeyCredential } from "@azure/storage-blob";
import { beforeAll, expect, test } from "vitest";
import { databaseServer } from "../../tools/databaseServers.ts";
import { emulatorAccess, emulatorClients } from "../../tools/storageEmulator.ts";
import { startStorageFaults } from "../../tools/storageFaults.ts";
import { startStorageHistory } from "../../tools/storageHistory.ts";
import type { BlobPort } from "./blobPort.ts";
import { createBlobProvider } from "./blobProvider.ts";
import { createSdkBlobPort } from "./sdkBlobPort.ts";
import { createStorageClients } from "./storageClients.ts";
import { folderOf, nameOf, type StorageItem } from "./storageItems.ts";

const emulator = (await databaseServer("storage"))!;
const client = await emulatorClients(emulator).blob("shopfiles");
const port = createSdkBlobPort(client);
const provider = createBlobProvider(port);
const container = "blob-provider";
const { signal } = new AbortController();

/**
 * By default a file contains its own path, so a test can tell after a move where the content came
 * from. The length must be in bytes: "日本/語.txt" has 8 characters but 14 bytes.
 */
const write = (path: string, content = path, more: { tags?: Record<string, string>; metadata?: Record<string, string> } = {}) =>
    client.getContainerClient(container).getBlockBlobClient(path).upload(content, Buffer.byteLength(content), more);

/**
 * Takes size and etag from the same look, so the bytes belong to the state whose size was
 * reported. A missing file makes the test fail here.
 */
async function read(path: string): Promise<string> {
    const { size, etag } = (await provider.look(container, path, signal))!;
    return Buffer.from(await provider.read(container, path, 0, size!, etag, signal)).toString();
}

async function pathsOf(items: AsyncGenerator<StorageItem[]>): Promise<string[]> {
    const paths: string[] = [];
    for await (const page of items) {
        paths.push(...page.map(({ path }) => path));
    }
    return paths;
}

/**
 * Operations in `through` replace those of the real port for this move only. All others still
 * reach the emulator.
 */
const move = (from: string, to: string, through: Partial<BlobPort> = {}): Promise<void> =>
    createBlobProvider({ ...port, ...through }).rename.run(container, from, to, signal, () => {});

beforeAll(() => port.createContainer(container));

// The slash at the end of a folder's path isn't part of its name, unless the name would be empty:
// "a//" is a folder inside "a/" and is called "/". Line breaks count as ordinary characters.
test.each([
    ["a", "a", ""],
    ["a/b.txt", "b.txt", "a/"],
    ["a/b/", "b", "a/"],
    ["a//", "/", "a/"],
    ["/", "/", ""],
    ["a\n/b\n", "b\n", "a\n/"],
])("%j has the name %j and the folder %j", (path, name, folder) => {
    expect([nameOf(path), folderOf(path)]).toEqual([name, folder]);
});

test("folders are common beginnings of names, and a walk returns them after their content", async () => {
    await provider.makeFolder(container, "tree/empty/");
    for (const path of ["tree/a.txt", "tree/b/c/d.txt", "tree/b/e.txt", "tree/b.txt", "tree/b//f.txt"]) {
        await write(path);
    }
    expect(await pathsOf(provider.list(container, "tree/", signal))).toEqual(["tree/b/", "tree/empty/", "tree/a.txt", "tree/b.txt"]);
    expect(await pathsOf(provider.list(container, "tree/empty/", signal))).toEqual([]);
    // The order follows the complete names. "." sorts before "/", so tree/b.txt comes before
    // everything in tree/b/. A folder is returned once the names leave it, which is why tree/b//
    // follows its only file and tree/b/ comes after tree/b/e.txt.
    expect(await pathsOf(provider.walk(container, "tree/", signal))).toEqual([
        "tree/a.txt",
        "tree/b.txt",
        "tree/b//f.txt",
        "tree/b//",
        "tree/b/c/d.txt",
        "tree/b/c/",
        "tree/b/e.txt",
        "tree/b/",
        "tree/empty/",
    ]);
    await expect(provider.makeFolder(container, "tree/b/")).rejects.toThrow("tree/b/ already exists.");
    // Only tree/empty/ disappears, because nothing but its empty blob represented it. tree/b/
    // exists through the names of its files, so removing it alone changes nothing and must not
    // touch them.
    await provider.remove(container, "tree/empty/");
    await provider.remove(container, "tree/b/");
    expect(await pathsOf(provider.list(container, "tree/", signal))).toEqual(["tree/b/", "tree/a.txt", "tree/b.txt"]);
});

test("an empty file with which another program represents a folder is shown, moved and deleted as this folder", async () => {
    // These marks have no slash at the end, so without their metadata they would look like empty
    // files beside the folders of the same name.
    for (const path of ["marked", "marked/in"]) {
        await write(path, "", { metadata: { hdi_isfolder: "true" } });
    }
    await write("marked/in/a.txt");
    expect(await pathsOf(provider.list(container, "marked/", signal))).toEqual(["marked/in/"]);
    expect(await pathsOf(provider.walk(container, "marked/", signal))).toEqual(["marked/in/a.txt", "marked/in/"]);
    await move("marked/", "renamed/");
    expect(await provider.look(container, "marked", signal)).toBeUndefined();
    expect(await pathsOf(provider.list(container, "renamed/", signal))).toEqual(["renamed/in/"]);
    // Once its content is gone, renamed/ must be gone as well: the move leaves no mark for the
    // outer folder that would keep it alive.
    await provider.remove(container, "renamed/in/a.txt");
    await provider.remove(container, "renamed/in/");
    expect(await provider.look(container, "renamed/", signal)).toBeUndefined();
});

test.each([true, false])("deleted files are listed on request if the account keeps them, with versions: %s", async (hasVersions) => {
    const history = await startStorageHistory(emulator, { hasVersions });
    try {
        const kept = await emulatorClients(history).blob("shopfiles");
        // Both runs use the same container, so each needs its own folder.
        const folder = `deleted ${hasVersions}/`;
        for (const path of ["a.txt", "b.txt", "in/c.txt"]) {
            await kept
                .getContainerClient(container)
                .getBlockBlobClient(folder + path)
                .upload(path, path.length);
        }
        await kept.getContainerClient(container).getBlobClient(`${folder}a.txt`).delete();
        const { list } = createBlobProvider(createSdkBlobPort(kept));
        expect(await pathsOf(list(container, folder, signal))).toEqual([`${folder}in/`, `${folder}b.txt`]);
        // Only the first page is read. The deleted file takes its usual place among the files,
        // after the folders.
        const { value } = await list(container, folder, signal, true).next();
        expect(value).toMatchObject([{ path: `${folder}in/` }, { path: `${folder}a.txt`, isDeleted: true }, { path: `${folder}b.txt` }]);
    } finally {
        await history.end();
    }
});

test("moving a folder preserves names, contents, metadata and tags", async () => {
    // Each name breaks if an address is built from it carelessly: "?" and "#" would end the path,
    // "100%41" would be decoded to "100A", and blanks could be trimmed. The target folder contains
    // such characters too, so both ends of the copy are covered.
    const names = ["who?.txt", "100%41", "a#b", " blank ", "日本/語.txt", "plus+and&=.txt", 'it\'s "so"', "\u{1F600}", "new\nline"];
    for (const name of names) {
        await write(`odd/${name}`, `content of ${name}`, { metadata: { made: "by hand" }, tags: { kind: "odd one" } });
    }
    await move("odd/", "moved ? 100% #/odd/");
    for (const name of names) {
        expect(await read(`moved ? 100% #/odd/${name}`)).toBe(`content of ${name}`);
    }
    const copy = client.getContainerClient(container).getBlobClient("moved ? 100% #/odd/a#b");
    // The comparison is exact, so a move may not leave any notes of its own in the metadata.
    expect((await copy.getProperties()).metadata).toEqual({ made: "by hand" });
    expect((await copy.getTags()).tags).toEqual({ kind: "odd one" });
    expect(await provider.look(container, "odd/", signal)).toBeUndefined();
});

const failing: BlobPort["copy"] = async (...given) => {
    if (given[1].name === "whole/9") {
        throw new Error("The cable is cut.");
    }
    return port.copy(...given);
};

/**
 * Changes the original after its copy was made but before the deletions begin. The etag from the
 * list is then outdated, so the original must survive.
 */
const changedMeanwhile: BlobPort["copy"] = async (...given) => {
    const copy = await port.copy(...given);
    if (given[1].name === "whole/3") {
        await write("whole/3", "newer");
    }
    return copy;
};

/** The answer gets lost, so the request is sent again. */
const repeated: BlobPort["remove"] = async (...given) => {
    await port.remove(...given);
    await port.remove(...given);
};

test("a failed move changes nothing, and one that can't delete the originals reports it", async () => {
    await Promise.all(Array.from({ length: 20 }, (_, at) => write(`whole/${at}`)));
    await expect(move("whole/", "parts/", { copy: failing })).rejects.toThrow("The cable is cut.");
    expect(await provider.look(container, "parts/", signal)).toBeUndefined();
    expect(await pathsOf(provider.list(container, "whole/", signal))).toHaveLength(20);

    const stop = new AbortController();
    // The progress callback runs after the first finished copy, so the move is cancelled while it
    // is still copying. The copies made until then have to be removed again.
    const cancelled = provider.rename.run(container, "whole/", "parts/", stop.signal, () => stop.abort(new Error("This was cancelled.")));
    await expect(cancelled).rejects.toThrow();
    expect(await provider.look(container, "parts/", signal)).toBeUndefined();
    expect(await pathsOf(provider.list(container, "whole/", signal))).toHaveLength(20);

    await expect(move("whole/", "parts/", { copy: changedMeanwhile })).rejects.toThrow(
        "Everything has been copied to parts/, but these still exist at the old place, too: whole/3. It has changed",
    );
    expect(await read("whole/3")).toBe("newer");
    expect(await pathsOf(provider.list(container, "parts/", signal))).toHaveLength(20);

    // The second removal fails because the blob is already gone. The move must look for the blob
    // and count its absence as success, or it would report every original as still existing.
    await move("parts/", "others/", { remove: repeated });
    expect(await provider.look(container, "parts/", signal)).toBeUndefined();
});

test("a move continues if the answers to some of its requests get lost", async () => {
    await Promise.all(Array.from({ length: 40 }, (_, at) => write(`noisy/${at}`)));
    const faults = await startStorageFaults(emulator, 1);
    Object.assign(faults, { share: 0.1, kinds: ["lost"] });
    const overFaults = createBlobProvider(createSdkBlobPort(await emulatorClients(faults).blob("shopfiles")));
    await overFaults.rename.run(container, "noisy/", "quiet/", signal, () => {});
    // Makes sure that answers really were lost. Otherwise the test could pass without having met a
    // single fault.
    expect(faults.struck.lost).toBeGreaterThan(5);
    await faults.end();
    expect(await provider.look(container, "noisy/", signal)).toBeUndefined();
    expect(await pathsOf(provider.list(container, "quiet/", signal))).toHaveLength(40);
});

/**
 * Copies the given number of blobs, or deletes the given number from the folder, and then never answers: for the service, the program has
 * ended.
 */
function dyingPort(does: "copy" | "delete", most: number, folder: string): Pick<BlobPort, "copy" | "remove"> & { died: Promise<unknown> } {
    const begun: Promise<unknown>[] = [];
    let counted = 0;
    let die!: (all: Promise<unknown>) => void;
    const died = new Promise<unknown>((resolve) => {
        die = resolve;
    });
    async function unlessDead<Answer>(counts: boolean, work: () => Promise<Answer>): Promise<Answer> {
        // This applies to calls that aren't counted, too: after the end, neither operation gets an
        // answer, so the move can't clean up or go on. `died` resolves only when the requests
        // begun earlier have settled, so the next move doesn't overlap with them.
        if (counted === most) {
            // Requests that have already been sent still arrive.
            die(Promise.allSettled(begun));
            return new Promise<never>(() => {});
        }
        counted += Number(counts);
        const answer = work();
        begun.push(answer);
        return answer;
    }
    return {
        died,
        copy: (...given) => unlessDead(does === "copy", () => port.copy(...given)),
        // Only deletions of originals count. Before continuing, a move may also delete a copy from
        // the target folder to renew it, and that must not use up the number.
        remove: (...given) => unlessDead(does === "delete" && given[1].startsWith(folder), () => port.remove(...given)),
    };
}

test("a move that was interrupted by the end of the program is completed only by the same move", async () => {
    await Promise.all(Array.from({ length: 20 }, (_, at) => write(`broken/${at}`)));
    const copying = dyingPort("copy", 7, "broken/");
    void move("broken/", "completed/", copying);
    await copying.died;
    // The list is in the order of names, so 0, 1 and 10 to 14 are copied first, and 3 isn't among
    // the seven. Had it been copied already, the different size would make the next move refuse.
    await write("broken/3", "newer, and longer");
    // The copies in completed/ come from broken/, so they don't match the originals of this move.
    // It is refused before whole/ is even listed.
    await expect(move("whole/", "completed/")).rejects.toThrow("completed/ already exists.");
    const deleting = dyingPort("delete", 5, "broken/");
    void move("broken/", "completed/", deleting);
    await deleting.died;
    // Five originals are already deleted, so this move finds 15 originals but 20 copies. Copies
    // without an original must be accepted, as they hold the only remaining content.
    await move("broken/", "completed/");
    expect(await provider.look(container, "broken/", signal)).toBeUndefined();
    expect(await pathsOf(provider.list(container, "completed/", signal))).toHaveLength(20);
    expect(await read("completed/3")).toBe("newer, and longer");
    expect(await read("completed/4")).toBe("broken/4");
});

test("a move that would lose or overwrite something is refused before anything changes", async () => {
    await write("stuck/snapped.txt");
    await client.getContainerClient(container).getBlobClient("stuck/snapped.txt").createSnapshot();
    await write("free.txt");
    await write("taken.txt");
    await expect(move("stuck/", "free/")).rejects.toThrow("stuck wasn't moved: stuck/snapped.txt has snapshots");
    await expect(move("free.txt", "taken.txt")).rejects.toThrow("taken.txt already exists.");
    await expect(move("free.txt", "new.txt", { isKept: async () => true })).rejects.toThrow("a policy of blob-provider prevents deletions");
    // The user made this copy to keep the earlier content.
    await write("report.txt", "January");
    // The service records report.txt as the source, so the backup looks just like the remains of
    // an interrupted move. Only the comparison of sizes and times tells them apart: here 7 bytes
    // against 8, which works even if both were written within the same second.
    await port.copy(container, { name: "report.txt" }, "backup.txt", signal);
    await write("report.txt", "February");
    await expect(move("report.txt", "backup.txt")).rejects.toThrow("backup.txt already exists, with an earlier content");
    expect(await read("backup.txt")).toBe("January");
    await expect(move("stuck/", "stuck/in/")).rejects.toThrow("can't be moved into itself");
    // The address would be the one of taken.txt.
    await expect(move("free.txt", "stuck/../taken.txt")).rejects.toThrow("can't be reached");
    await expect(provider.remove(container, "stuck/../taken.txt")).rejects.toThrow("can't be reached");
    expect(await read("taken.txt")).toBe("taken.txt");
});

test("a signed address is enough to move files, unless it would lose their tags", async () => {
    await write("signed/a ?.txt", "signed/a ?.txt", { tags: { kind: "draft" } });
    const { account } = emulatorAccess(emulator);
    const moveWith = async (rights: string): Promise<void> => {
        const signed = client.generateAccountSasUrl(new Date(Date.now() + 60_000), AccountSASPermissions.parse(rights), "sco");
        const clients = createStorageClients(async () => ({
            account: { ...account, access: "address" },
            secrets: { signature: new URL(signed).search.slice(1) },
        }));
        const signedProvider = createBlobProvider(createSdkBlobPort(await clients.blob(account.id)));
        await signedProvider.rename.run(container, "signed/", "moved by address/", signal, () => {});
    };
    // These rights lack "t", the one for tags. The move has to fail rather than make a copy
    // without them, and the next call, which has it, must still find the original.
    await expect(moveWith("rwdlac")).rejects.toThrow("It has tags");
    await moveWith("rwdlactf");
    expect(await read("moved by address/a ?.txt")).toBe("signed/a ?.txt");
});

/** Returns a port whose copies report the given states first. The emulator itself completes copies immediately. */
function portWithSlowCopies(states: string[]): BlobPort {
    const { account, secrets } = emulatorAccess(emulator);
    const pipeline = newPipeline(new StorageSharedKeyCredential(account.account, secrets.key!));
    pipeline.factories.unshift({
        create: (next) => ({
            async sendRequest(request) {
                const response = await next.sendRequest(request);
                // The client uses the parsed headers.
                const { parsedHeaders } = response;
                // Each answer with a copy status uses up one of the given states. When none are
                // left, the emulator's own state gets through.
                if (parsedHeaders?.copyStatus && states.length > 0) {
                    parsedHeaders.copyStatus = states.shift();
                }
                return response;
            },
        }),
    });
    return createSdkBlobPort(new BlobServiceClient(account.endpoints!.blob!, pipeline));
}

test("a move waits for a slow copy, and one that the service gives up leaves nothing", async () => {
    await write("slow/a.txt");
    // The emulator has in fact completed this copy, so slow/b.txt exists when the failure is
    // reported. `moveBlobs` removes only copies that `port.copy` has returned, so the port itself
    // must delete this one.
    await expect(move("slow/a.txt", "slow/b.txt", portWithSlowCopies(["pending", "pending", "failed"]))).rejects.toThrow();
    expect(await pathsOf(provider.list(container, "slow/", signal))).toEqual(["slow/a.txt"]);
    const states = ["pending", "pending"];
    await move("slow/a.txt", "slow/b.txt", portWithSlowCopies(states));
    // The array is emptied in place, which proves that the move asked again until the copy was
    // complete.
    expect(states).toEqual([]);
    expect(await pathsOf(provider.list(container, "slow/", signal))).toEqual(["slow/b.txt"]);
});
