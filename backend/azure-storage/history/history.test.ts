/*
 * Runs the history handlers against an emulated storage service, once for an account that keeps
 * versions, once for one that keeps deleted files without versions, and once for a Data Lake.
 * openAccount starts a history server on top of the shared emulator and returns the handlers
 * together with helpers that read through them. The tests of an account share one container, so
 * they keep apart by using different paths. The last test goes around the handlers and reads a
 * file through the port for shares.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buffer } from "node:stream/consumers";
import { afterAll, describe, expect, test } from "vitest";
import type { Call } from "../../../desktop/requests.ts";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorClients } from "../../../tools/storageEmulator.ts";
import { startStorageHistory } from "../../../tools/storageHistory.ts";
import { createBlobProvider } from "../blobProvider.ts";
import { createSdkBlobPort } from "../sdkBlobPort.ts";
import { serviceError } from "../serviceErrors.ts";
import type { FileContent } from "./historyPort.ts";
import { createApHistoryHandlers } from "./ipcHandlers.ts";
import { createShareHistoryPort } from "./shareHistoryPort.ts";
import { POLICY_CHANGED } from "./policy/policyWrite.ts";

/**
 * Awaited at the top level, because the describe blocks below already open their accounts while
 * the tests are being collected.
 */
const emulator = (await databaseServer("storage"))!;
/**
 * Downloads go here. The test that saves a version checks the complete list of names in this
 * folder, so another test that leaves a file in it would break that check.
 */
const folder = mkdtempSync(join(tmpdir(), "pelquin-history-"));
/**
 * Stands in for a running request. Nothing keeps the controller, so the signal is never aborted,
 * and parts are dropped unless a test passes a function that collects them.
 */
const call = <Part>(send: (part: Part) => void = () => {}): Call<Part> => ({
    signal: new AbortController().signal,
    send: async (part) => send(part),
});

afterAll(() => rmSync(folder, { recursive: true }));

/** Opens an account that keeps versions, or one that keeps only deleted files. */
async function openAccount(account: "shopfiles" | "shopbackup", hasVersions: boolean, isDataLake = false) {
    const history = await startStorageHistory(emulator, { account, hasVersions, isDataLake });
    const clients = emulatorClients(history);
    const container = (await clients.blob(account)).getContainerClient("history");
    await container.createIfNotExists();
    // The constant type keeps "container" a literal, which the handlers need to tell containers
    // from shares.
    const holder = { account, kind: "container", name: "history" } as const;
    const handlers = createApHistoryHandlers({ clients });
    // Joins the pages that the list handler sends. The handler returns after the last one, so the
    // array is complete by then.
    async function contentsOf(path: string): Promise<FileContent[]> {
        const contents: FileContent[] = [];
        await handlers.list.lasting(
            call((page) => contents.push(...page)),
            holder,
            path,
        );
        return contents;
    }
    const textOf = async (path: string): Promise<string> => (await container.getBlobClient(path).downloadToBuffer()).toString();
    /** Deletes a folder, in which another file was only replaced, and restores it. Returns what was restored. */
    async function restoredTree(): Promise<string[]> {
        // The second upload of "tree/there.csv" replaces the first, which leaves an old content
        // behind although the file still exists. "tree/empty/" ends with a slash, as a marker for
        // an empty folder does.
        for (const path of ["tree/a.csv", "tree/empty/", "tree/there.csv", "tree/there.csv"]) {
            // Each file contains its own path, so a restored file can be checked without a table
            // of contents. The length in characters is also the length in bytes, because these
            // paths are plain ASCII.
            await container.getBlockBlobClient(path).upload(path, path.length);
        }
        await container.deleteBlob("tree/a.csv");
        await container.deleteBlob("tree/empty/");
        const found: string[] = [];
        // Must find the two deleted files, but not "tree/there.csv", of which only a former
        // content is gone.
        await handlers.deletedIn.lasting(
            call((paths) => found.push(...paths)),
            holder,
            "tree/",
        );
        for (const path of found) {
            await handlers.bringBack.lasting(call(), holder, path);
            // A file restored with another file's content would fail here.
            expect(await textOf(path)).toBe(path);
        }
        return found;
    }
    afterAll(history.end);
    return { container, holder, handlers, contentsOf, textOf, restoredTree };
}

describe("an account that keeps versions", async () => {
    const { container, holder, handlers, contentsOf, textOf, restoredTree } = await openAccount("shopfiles", true);

    test("a file's history contains only its own versions, snapshots and deleted contents, whatever its name", async () => {
        // The spaces, "&", "%", "<", "ü", "?" and "#" would change the meaning of an address if
        // one of them weren't encoded.
        const path = "2026/price list & 100% <Süd>?#.csv";
        const blob = container.getBlockBlobClient(path);
        // This name begins with the whole path of the file, so a listing by prefix finds it too
        // and has to drop it.
        await container.getBlockBlobClient(`${path}.old`).upload("other", 5);
        const { versionId: first } = await blob.upload("one", 3);
        const { snapshot } = await blob.createSnapshot();
        await blob.upload("four", 4);
        // Deletes the version with "one". The snapshot has the same three bytes but stays, which
        // shows that the two are separate contents.
        await handlers.remove(holder, path, { version: first });

        const contents = await contentsOf(path);
        expect(contents).toHaveLength(3);
        expect(contents).toContainEqual(expect.objectContaining({ version: first, isCurrent: false, size: 3, deleted: { daysLeft: 13 } }));
        expect(contents).toContainEqual(expect.objectContaining({ snapshot, isCurrent: false, size: 3, deleted: undefined }));
        expect(contents).toContainEqual(expect.objectContaining({ isCurrent: true, size: 4, tier: "Hot" }));
        // Both files begin with this text, but neither has it as its whole name.
        expect(await contentsOf("2026/price")).toEqual([]);

        // The first version was deleted above and has to be back before it can be saved.
        await handlers.undelete(holder, path);
        const file = join(folder, "saved.csv");
        await handlers.save.lasting(call(), holder, path, { version: first }, file);
        expect(readFileSync(file, "utf8")).toBe("one");
        // At most two bytes are requested, so "one" is cut to "on".
        expect(Buffer.from(await handlers.read.lasting(call<never>(), holder, path, { snapshot }, 2)).toString()).toBe("on");
        // There is no version of this time. Opening the content fails before the local file is
        // touched, so the folder still has just the file saved before.
        await expect(handlers.save.lasting(call(), holder, path, { version: "2020-01-01T00:00:00.0000000Z" }, file)).rejects.toThrow();
        expect(readdirSync(folder)).toEqual(["saved.csv"]);
    });

    test("an old version becomes the current one unless the file has changed, and the replaced content is preserved", async () => {
        const path = "promoted.csv";
        const blob = container.getBlockBlobClient(path);
        const { versionId } = await blob.upload("one", 3);
        await blob.upload("four", 4);
        // Becomes outdated with the next upload, as if the user had looked at the history before
        // somebody else wrote.
        const known = (await contentsOf(path)).find(({ isCurrent }) => isCurrent)!.etag;
        await blob.upload("somebody else's", 15);
        const request = { holder, path, content: { version: versionId } };
        await expect(handlers.promote.lasting(call(), { ...request, known })).rejects.toThrow("The file has changed since");
        expect(await textOf(path)).toBe("somebody else's");

        const now = (await contentsOf(path)).find(({ isCurrent }) => isCurrent)!.etag;
        await handlers.promote.lasting(call(), { ...request, known: now });
        expect(await textOf(path)).toBe("one");
        // The three uploads have 3, 4 and 15 bytes, and the promoted copy adds another 3. Without
        // a compare function, numbers are sorted as text, so 15 comes first, but the same happens
        // on both sides.
        expect((await contentsOf(path)).map(({ size }) => size).toSorted()).toEqual([15, 3, 3, 4].toSorted());
        // Neither a version nor a snapshot is named, so the request is refused before the service
        // is asked.
        await expect(handlers.promote.lasting(call(), { holder, path, content: {} })).rejects.toThrow("Choose one version or one snapshot");
    });

    test("a deleted file is restored with its last content", async () => {
        const blob = container.getBlockBlobClient("gone.csv");
        await blob.upload("one", 3);
        await blob.upload("four", 4);
        // With versions, this leaves no current content: "one" and "four" remain as versions, and
        // restoring has to promote the later one.
        await blob.delete();
        await handlers.bringBack.lasting(call(), holder, "gone.csv");
        expect(await textOf("gone.csv")).toBe("four");
        // Nothing is listed for this path, so there is nothing to undelete or promote. The catch
        // turns the rejection into a value whose category can be compared.
        const nothing = await Promise.resolve(handlers.bringBack.lasting(call(), holder, "never.csv")).catch(serviceError);
        expect(nothing).toMatchObject({ category: "missing" });
        expect(await restoredTree()).toEqual(["tree/a.csv", "tree/empty/"]);
    });
});

describe("an account without versions", async () => {
    const { container, holder, handlers, contentsOf, textOf, restoredTree } = await openAccount("shopbackup", false);

    test("a snapshot becomes the current content with its tags, and the replaced content becomes another snapshot", async () => {
        const blob = container.getBlockBlobClient("promoted.csv");
        // Only this upload has tags. The next one has none, so the tags found at the end must have
        // come from the snapshot.
        await blob.upload("one", 3, { tags: { state: "checked" } });
        const { snapshot } = await blob.createSnapshot();
        await blob.upload("four", 4);
        const known = (await contentsOf("promoted.csv")).find(({ isCurrent }) => isCurrent)!.etag;
        await handlers.promote.lasting(call(), { holder, path: "promoted.csv", content: { snapshot }, known });
        expect(await textOf("promoted.csv")).toBe("one");
        expect((await blob.getTags()).tags).toEqual({ state: "checked" });
        // The replaced "four" has 4 bytes and is no longer current. Without versions, it survives
        // because a snapshot is taken before the copy.
        expect((await contentsOf("promoted.csv")).map(({ size, isCurrent }) => [size, isCurrent])).toContainEqual([4, false]);
    });

    test("a deleted file is restored with its snapshots", async () => {
        const blob = container.getBlockBlobClient("gone.csv");
        await blob.upload("one", 3);
        await blob.createSnapshot();
        // The service refuses to delete a file that has snapshots unless they are included.
        await blob.delete({ deleteSnapshots: "include" });
        expect((await contentsOf("gone.csv")).map(({ deleted }) => deleted)).toEqual([{ daysLeft: 13 }, { daysLeft: 13 }]);
        // Undeleting already brings back a current content here, so nothing is promoted.
        await handlers.bringBack.lasting(call(), holder, "gone.csv");
        expect(await textOf("gone.csv")).toBe("one");
        expect((await contentsOf("gone.csv")).map(({ deleted }) => deleted)).toEqual([undefined, undefined]);
        expect(await restoredTree()).toEqual(["tree/a.csv", "tree/empty/"]);
    });

    test("a policy that someone else has changed isn't overwritten", async () => {
        const { account } = holder;
        // The policy just read is passed as the known one, so the comparison succeeds and 14 days
        // are written.
        expect(await handlers.setPolicy(account, await handlers.policy(account), { days: 14 })).toEqual({ is: "written" });
        expect(await handlers.policy(account)).toEqual({ days: 14 });
        // The caller believes in 7 days while 14 are set. The write is refused, and the answer
        // contains the real policy.
        expect(await handlers.setPolicy(account, { days: 7 }, {})).toEqual({ is: POLICY_CHANGED, now: { days: 14 } });
        // The number of days is checked before the policy is read, so 0 is rejected although the
        // known policy is right.
        await expect(handlers.setPolicy(account, { days: 14 }, { days: 0 })).rejects.toThrow("1 to 365 whole days");
        // A policy without days turns the keeping of deleted items off.
        expect(await handlers.setPolicy(account, { days: 14 }, {})).toEqual({ is: "written" });
        expect(await handlers.policy(account)).toEqual({});
    });
});

test("a Data Lake, which has no versions, shows the file and its snapshots", async () => {
    const { container, contentsOf } = await openAccount("shopbackup", false, true);
    const blob = container.getBlockBlobClient("lake.csv");
    await blob.upload("one", 3);
    await blob.createSnapshot();
    // As text, "false" sorts before "true", so the expected order doesn't depend on the order of
    // the listing.
    expect((await contentsOf("lake.csv")).map(({ isCurrent }) => isCurrent).toSorted()).toEqual([false, true]);
});

test("the current content of a file in a share is read in parts", async () => {
    // Any provider works here: this one already has files.
    const client = await emulatorClients(emulator).blob("shopfiles");
    const port = createShareHistoryPort(createBlobProvider(createSdkBlobPort(client)));
    const container = client.getContainerClient("history");
    // 4,194,304 + 3 bytes, so the content doesn't end at a whole mebibyte and a short rest has to
    // be read as well.
    const bytes = Buffer.alloc((4 << 20) + 3, "price list;");
    await container.getBlockBlobClient("shared.csv").upload(bytes, bytes.length);
    const holder = { account: "shopfiles", kind: "share", name: "history" } as const;
    const { signal } = call();
    // Takes only the first page, which must already contain the file.
    const { value } = await port.list(holder, "shared.csv", signal).next();
    expect(value).toEqual([expect.objectContaining({ isCurrent: true, size: bytes.length, lease: undefined })]);
    // An empty content name means the current content.
    expect(bytes.equals(await buffer(await port.read(holder, "shared.csv", {}, signal)))).toBe(true);
    expect(await buffer(await port.read(holder, "shared.csv", {}, signal, 5))).toEqual(bytes.subarray(0, 5));
    await expect(port.makeSnapshot(holder, "shared.csv")).rejects.toThrow("Files in shares don't have their own versions");
});
