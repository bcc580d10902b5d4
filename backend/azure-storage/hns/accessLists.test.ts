/*
 * Tests reading, saving and recursively changing access lists through the handlers, against a lake
 * that is started for these tests. They share one container and its four files, and what the first
 * test writes stays there, so the second one only looks at the lists of other files. Changes to a
 * whole folder run either directly, with `change`, or in the background, with `retry`. The last
 * tests only call the check of a request and need no lake.
 */
import { afterAll, beforeAll, expect, test } from "vitest";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { emulatorClients } from "../../../tools/storageEmulator.ts";
import { startStorageLake } from "../../../tools/storageLake.ts";
import type { StorageHolder } from "../storageItems.ts";
import type { AclEntry, ItemAccess } from "./accessList.ts";
import { aclRecursiveRequestProblem } from "./acl/aclStart.ts";
import type { AclStep } from "./dataLakePort.ts";
import { sameAcl } from "./hnsAclOps.ts";
import { createS8Handlers } from "./ipcHandlers.ts";
import type { AclChange, AclOutcome, AclProgress, AclRun } from "./requests.ts";

const lake = await startStorageLake((await databaseServer("storage"))!);
const clients = emulatorClients(lake);
const handlers = createS8Handlers({ clients });
const holder: StorageHolder = { account: "shopfiles", kind: "container", name: "access-lists" };
const ada = "6f2a1f0c-0000-4000-8000-000000000001";
const entry = (subject: AclEntry["subject"], rights: string, id = "", isDefault = false): AclEntry => ({ isDefault, subject, id, rights });

const access = (path: string): Promise<ItemAccess> => handlers.readAccess(holder, path) as Promise<ItemAccess>;

async function change(steps: AclStep[]): Promise<AclOutcome & { told: AclProgress[] }> {
    const told: AclProgress[] = [];
    // Keeps the progress reports in order, so that the last one can be compared with the outcome.
    const call = { signal: new AbortController().signal, send: async (progress: AclProgress) => void told.push(progress) };
    const given: AclChange = { holder, folder: "in/", steps };
    return { ...(await handlers.changeBelow.lasting(call, given)), told };
}

/** Tries the failed items again, like a run in the background. */
async function retry(steps: AclStep[], failed: string[]): Promise<AclRun> {
    const id = await handlers.startBelow({ holder, folder: "in/", steps }, failed);
    const looking = new AbortController();
    let run: AclRun | undefined;
    const send = async (runs: AclRun[]): Promise<void> => {
        run = runs.find((one) => one.id === id);
        // A run that isn't in the list counts as ended too, since `undefined` differs from
        // "running". Aborting is what ends the watch below.
        if (run?.state !== "running") {
            looking.abort();
        }
    };
    await handlers.watchBelow.lasting({ signal: looking.signal, send });
    return run!;
}

beforeAll(async () => {
    const container = (await clients.blob("shopfiles")).getContainerClient(holder.name);
    await container.create();
    // Only files are uploaded, and the folders `in/` and `in/b/` come into being with them. The
    // space and the question mark need escaping in a URL, so the first name also tests how paths
    // are encoded.
    for (const path of ["in/a ?.txt", "in/b/c.txt", "in/b/d.txt", "top.txt"]) {
        await container.getBlockBlobClient(path).upload(path, Buffer.byteLength(path));
    }
});
afterAll(() => lake.end());

test("a list is read back as it was written, and isn't written if nothing changed or others have changed it", async () => {
    for (const path of ["", "in/b/", "in/a ?.txt"]) {
        const before = await access(path);
        // The mask limits the rights of named users and groups. With "rwx" it takes nothing away
        // from them.
        const wanted = {
            ...before,
            entries: [...before.entries, entry("mask", "rwx"), entry("user", "r-x", ada), entry("group", "-w-", ada)],
        };
        await handlers.saveAccess(holder, path, before, wanted);
        const after = await access(path);
        expect(sameAcl(after.entries, wanted.entries)).toBe(true);
        // `before` is out of date after the first save, so the comparison with the current list
        // fails and nothing is written.
        await expect(handlers.saveAccess(holder, path, before, { ...wanted, owner: ada })).rejects.toThrow("Someone has changed this list");
        // This `before` is just as outdated, but the wanted list differs from it only in its
        // order. The save therefore ends before it looks at the current list, without a conflict.
        await handlers.saveAccess(holder, path, before, { ...before, entries: before.entries.toReversed() });
        expect(await access(path)).toEqual(after);
        await handlers.saveAccess(holder, path, after, { ...after, owner: ada });
        expect(await access(path)).toEqual({ ...after, owner: ada });
    }
});

test("everything in a folder is changed, and items that fail are listed and can be retried", async () => {
    // Both entries are for the same user, but they differ in `isDefault`, so they aren't
    // duplicates.
    const update: AclStep = { mode: "update", entries: [entry("user", "rwx", ada), entry("user", "r--", ada, true)] };
    // Folders are locked without the slash at the end, but reported with it, as `in/b/`.
    lake.locked.add("access-lists/in/b").add("access-lists/in/b/d.txt");
    const { changed, failed, failures, told } = await change([update]);
    // There are five items: `in/`, `in/b/` and three files. Two are locked, so three change.
    // `in/b/c.txt` is one of them, although its folder fails.
    expect([changed, failed, failures.map(({ path }) => path)]).toEqual([3, 2, ["in/b/", "in/b/d.txt"]]);
    expect(told.at(-1)).toEqual({ changed: 3, failed: 2 });
    expect((await access("in/b/c.txt")).entries).toContainEqual(entry("user", "rwx", ada));
    expect((await access("in/b/d.txt")).entries).not.toContainEqual(entry("user", "rwx", ada));

    // Both failed paths lead to the same start, `in/b/`, which is gone through once: the folder
    // and its two files make 3. Starting from each path separately would count `d.txt` twice.
    lake.locked.clear();
    // Retrying the folder includes the file in it.
    expect(await retry([update], ["in/b/", "in/b/d.txt"])).toMatchObject({ state: "done", changed: 3, failed: 0 });
    expect((await access("in/b/d.txt")).entries).toContainEqual(entry("user", "rwx", ada));
    // This file is outside `in/`, so no entry was added to it.
    expect((await access("top.txt")).entries).toHaveLength(3);

    // Both entries have an id, so they may be removed from single lists.
    await change([{ mode: "remove", entries: update.entries }]);
    expect((await access("in/b/c.txt")).entries).not.toContainEqual(entry("user", "rwx", ada));
});

const usual = [entry("user", "rwx"), entry("group", "r-x"), entry("other", "---")];

// The 3 usual entries and 30 named users make 33, one more than allowed. An id like
// `ada,other::rwx` would bring a further entry into the written list, since commas separate
// entries.
test.each<[string, AclStep, string | undefined]>([
    ["in/", { mode: "set", entries: usual }, undefined],
    ["in/a.txt", { mode: "set", entries: usual }, "is a file"],
    ["in/", { mode: "update", entries: [] }, "There are no changes"],
    ["in/", { mode: "set", entries: usual.slice(1) }, "needs entries for the owner"],
    ["in/", { mode: "set", entries: [...usual, entry("user", "rwx", "ada,other::rwx")] }, "isn't an object id"],
    ["in/", { mode: "set", entries: [...usual, ...Array.from({ length: 30 }, (_, at) => entry("user", "r--", `id${at}`))] }, "33 entries"],
    ["in/", { mode: "remove", entries: [entry("user", "rwx", "", true)] }, "can't be removed from single lists"],
    ["in/", { mode: "update", entries: [entry("user", "rwx", ada), entry("user", "r--", ada)] }, "is in the list twice"],
])("below %s %j is refused: %s", (folder, step, problem) => {
    // The path decides by its last character whether it is a folder, so these items needn't exist.
    const found = aclRecursiveRequestProblem({ folder, steps: [step] });
    expect(found).toEqual(problem === undefined ? undefined : expect.stringContaining(problem));
});
