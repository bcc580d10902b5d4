/*
 * Runs the transfer manager against scripted backends, with its transfers saved in real files
 * under a temporary folder. A test opens a manager under a name, starts orders and then polls the
 * list, because the work goes on in the background after a click returns. The scripted functions
 * often record their calls in local variables, which are compared with the expected ones at the
 * end. Opening the same name again after end() plays a restart of the program, since the new
 * manager takes up what the first one saved.
 */
import { mkdtempSync, readdirSync, readlinkSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate as turn } from "node:timers/promises";
import { afterAll, expect, test } from "vitest";
import { ACCOUNT_MOVED } from "../accounts/storageAccount.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { randomNumbers } from "../../../language/testSupport.ts";
import type { TransferBackend, TransferItem } from "./transferItemSeams.ts";
import { createTransferManager, type TransferManager } from "./transferManager.ts";
import type { Transfer, TransferOrder } from "./transferManagerTypes.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-manager-"));
afterAll(() => rmSync(folder, { recursive: true }));

const order = (to: string): TransferOrder => ({
    kind: "download",
    from: { account: "a", kind: "container", name: "c" },
    items: [],
    to,
    ifThere: "ask",
});
/**
 * The name chooses the subfolder, so two tests must not share one, while a single test can use it
 * twice to restart. The given backend overrides the defaults, for example atOnce. Only downloads
 * have a backend here.
 */
const open = (name: string, backend: Partial<TransferBackend>): Promise<TransferManager> =>
    createTransferManager({
        folder: join(folder, name),
        backends: { download: { atOnce: 4, cleanUp: async () => {}, ...backend } } as never,
        // The promise for "locked" never settles, which keeps such a transfer waiting for good.
        // Every other order is ready at once.
        ready: (given) => ((given as { to: string }).to === "locked" ? new Promise<never>(() => {}) : Promise.resolve()),
        pauses: { first: 1, longest: 1 },
    });
/**
 * "cancel" has to stay last: the test with random clicks leaves out the last entry for transfers
 * that must survive.
 */
const clicks = ["pause", "goOn", "retry", "cancel"] as const;
const stateOf = (manager: TransferManager, id: string): Transfer | undefined => manager.list().find((one) => one.id === id);

test.each([1, 2, 3, 4])(
    "after any clicks, no paused or cancelled transfer is running, and each has processed only its own items (seed %i)",
    async (seed) => {
        const random = randomNumbers(seed);
        const names = ["a", "b", "c", "d"];
        const ids = new Map<string, string>();
        const done = new Map(names.map((name) => [name, new Set<string>()]));
        const wrong: string[] = [];
        const manager = await open(`clicks ${seed}`, {
            async *plan(given) {
                const { to } = given as { to: string };
                yield Array.from({ length: 60 }, (_, at): TransferItem => ({ path: `${to} ${at}`, size: 1 }));
            },
            async run(given, { path }, { signal, keep }) {
                const { to } = given as { to: string };
                const { state } = stateOf(manager, ids.get(to)!) ?? {};
                if (!path.startsWith(`${to} `) || state !== "running") {
                    wrong.push(`${path} of ${to}, which is ${state}`);
                }
                keep({ begun: true });
                // Takes one turn more than the number drawn, so 3 gives four turns. A pause or
                // cancellation can thus fall into the middle of an item, and the check after each
                // turn keeps an aborted item from being noted as done.
                for (let turns = random(10); turns >= 0; turns--) {
                    await turn();
                    signal.throwIfAborted();
                }
                if (random(10) === 0) {
                    throw new Error("This one failed.");
                }
                done.get(to)!.add(path);
                return "done";
            },
            cleanUp: () => turn(),
        });
        names.forEach((name) => ids.set(name, manager.start(order(name), name, "")));
        const stopped = new Set<string>();
        for (let click = 0; click < 300; click++) {
            const name = names[random(names.length)]!;
            const id = ids.get(name)!;
            const kind = clicks[random(name === "d" ? 4 : 3)]!;
            // Some clicks come twice without a turn in between, as with a double click. The list
            // is checked first because the manager throws for an id that it no longer has.
            for (let times = random(3) === 0 ? 2 : 1; times > 0 && stateOf(manager, id); times--) {
                void manager[kind](id);
                if (kind === "cancel") {
                    stopped.add(id);
                }
            }
            await turn();
        }
        // The random clicks may have left these transfers paused, and some items fail on purpose,
        // so it can take several rounds of goOn and retry until all are done. "d" is included if
        // it was never cancelled.
        for (const id of [...ids.values()].filter((id) => !stopped.has(id))) {
            await expect
                .poll(() => {
                    const { state } = stateOf(manager, id)!;
                    if (state === "failed") {
                        manager.retry(id);
                    } else if (state === "paused") {
                        manager.goOn(id);
                    }
                    return state;
                })
                .toBe("done");
        }
        await expect.poll(() => [...stopped].filter((id) => stateOf(manager, id))).toEqual([]);
        expect(wrong).toEqual([]);
        // The sets hold paths, so an item that ran twice after an interruption counts once, but a
        // lost item leaves fewer than 60.
        names.filter((name) => !stopped.has(ids.get(name)!)).forEach((name) => expect(done.get(name)!.size, name).toBe(60));
        await manager.end();
    },
);

test("finished transfers keep no files open, and the oldest of many leave the list", async () => {
    const manager = await open("many", {
        async *plan() {
            yield [{ path: "file", size: 5 }];
        },
        run: async () => "done",
    });
    for (let count = 0; count < 120; count++) {
        const id = manager.start(order("x"), String(count), "");
        await expect.poll(() => stateOf(manager, id)!.state, { interval: 1 }).toBe("done");
    }
    await expect.poll(() => manager.list().length).toBe(100);
    // Titles count from 0, so of 120 transfers "0" to "19" are gone and "20" is the oldest.
    expect(manager.list()[0]).toMatchObject({ title: "20", files: { all: 1, done: 1 }, bytes: { done: 5 } });
    await manager.end();

    // A transfer that can't be read doesn't affect the others.
    writeFileSync(join(folder, "many/00000100/transfer.json"), "{");
    // Ids count from 1, so the damaged 00000100 is the transfer titled "99", one of the 100 that
    // stayed. It comes back as "stuck", which leaves 99 that are done. The backend can be empty
    // because finished transfers don't run again.
    const again = await open("many", {});
    expect(again.list().filter(({ state }) => state === "done")).toHaveLength(99);
    expect(again.list().find(({ state }) => state === "stuck")).toMatchObject({ why: expect.stringContaining("can't be read") });
    if (process.platform === "linux") {
        const files = readdirSync("/proc/self/fd").map((file) => {
            try {
                return readlinkSync(`/proc/self/fd/${file}`);
            } catch {
                // The descriptor with which readdirSync read the folder is closed by now, so its
                // link can't be read.
                return "";
            }
        });
        expect(files.filter((file) => file.startsWith(folder))).toEqual([]);
    }
    await again.end();
});

test("a transfer that waits for its account's key doesn't delay others, and can be cancelled", async () => {
    const one: Partial<TransferBackend> = {
        async *plan() {
            yield [{ path: "one", size: 5 }];
        },
        run: async () => "done",
    };
    const before = await open("locked", one);
    before.start(order("locked"), "locked", "");
    // Ending isn't pausing: the manifest isn't marked as paused, so the next manager starts the
    // transfer again by itself.
    await before.end();
    const manager = await open("locked", one);
    // The manager opens although this transfer can't proceed, and shows "counting" because its
    // plan was never completed.
    expect(manager.list()).toMatchObject([{ title: "locked", state: "counting" }]);
    const id = manager.start(order("free"), "free", "");
    await expect.poll(() => stateOf(manager, id)!.state).toBe("done");
    await manager.cancel(manager.list()[0]!.id);
    expect(manager.list()).toMatchObject([{ title: "free" }]);
    await manager.end();
});

test("a paused transfer shows how much of a large file has arrived, even after a restart, and no earlier failure", async () => {
    const large: Partial<TransferBackend> = {
        async *plan() {
            yield [{ path: "large", size: 5 }];
        },
        run: async (_order, _item, { isAgain, progress, signal }) => {
            // The first call fails as unreachable, which makes the manager call again with isAgain
            // set. Only then do bytes arrive.
            if (!isAgain) {
                throw new StorageRefusal(storageError("unreachable", "The service is busy."));
            }
            progress(3);
            await new Promise((_, reject) => {
                signal.addEventListener("abort", () => reject(signal.reason as Error));
            });
            return "done";
        },
    };
    const manager = await open("paused", large);
    const id = manager.start(order("x"), "x", "");
    await expect.poll(() => stateOf(manager, id)!.bytes).toEqual({ all: 5, done: 3 });
    expect(stateOf(manager, id)!.why).toBeUndefined();
    manager.pause(id);
    await manager.end();
    expect(stateOf(manager, id)).toMatchObject({ state: "paused", bytes: { done: 3 } });
    const again = await open("paused", large);
    // Nothing runs after the restart because the manifest says paused. The 3 bytes therefore come
    // from the manifest: 0 from finished items plus 3 begun.
    expect(stateOf(again, id)).toMatchObject({ state: "paused", bytes: { done: 3 } });
    await again.end();
});

test("a full disk ends a transfer, which continues with all remaining files when there is space again", async () => {
    let tried = 0;
    let hasSpace = false;
    const manager = await open("full", {
        async *plan() {
            yield Array.from({ length: 50 }, (_, at) => ({ path: String(at), size: 5 }));
        },
        async run() {
            tried++;
            if (tried > 10 && !hasSpace) {
                throw Object.assign(new Error("The disk is full."), { code: "ENOSPC" });
            }
            return "done";
        },
    });
    const id = manager.start(order("x"), "x", "");
    // The items that met the full disk don't count as failed. They keep waiting, so a retry takes
    // them up with the rest.
    await expect
        .poll(() => stateOf(manager, id))
        .toMatchObject({ state: "failed", why: "The disk is full.", files: { done: 10, failed: 0 } });
    // With four items at once, a few attempts may follow the tenth before the transfer ends, but
    // not one for each of the 40 that remain.
    expect(tried).toBeLessThan(20);
    hasSpace = true;
    manager.retry(id);
    await expect.poll(() => stateOf(manager, id)).toMatchObject({ state: "done", files: { done: 50 } });
    await manager.end();
});

test("failed items continue where they stopped, and their reasons are shown even if one of them is incomplete", async () => {
    const kept: unknown[] = [];
    const manager = await open("failures", {
        async *plan() {
            yield [
                { path: "one", size: 5 },
                { path: "two", size: 5 },
            ];
        },
        async run(_, { path }, { facts, keep }) {
            kept.push(facts);
            keep({ until: path });
            if (facts === undefined) {
                // Has the same message as the full disk in the test before, but no code, so it
                // counts as a failure of this item alone.
                throw new Error("The disk is full.");
            }
            return "done";
        },
    });
    const id = manager.start(order("x"), "x", "");
    await expect.poll(() => stateOf(manager, id)!.state).toBe("failed");
    // Appends a line that breaks off in the middle, as after an interrupted write. The list of
    // failures must pass over it.
    writeFileSync(join(folder, "failures", id, "failures.jsonl"), '\n{"path":"b.t', { flag: "a" });
    expect(manager.failures(id)).toEqual(["one", "two"].map((path) => ({ path, why: "The disk is full." })));
    manager.retry(id);
    // The second retry must do nothing, since a run exists already. Otherwise more than four calls
    // could be recorded.
    manager.retry(id);
    await expect.poll(() => stateOf(manager, id)!.state).toBe("done");
    expect(kept).toEqual([undefined, undefined, { until: "one" }, { until: "two" }]);
    await manager.end();
});

test("a transfer whose account was edited waits until it leads back, and keeps its progress", async () => {
    let leadsThere = true;
    const went: string[] = [];
    const manager = await open("moved", {
        atOnce: 1,
        async *plan() {
            yield ["one", "two"].map((path): TransferItem => ({ path, size: 5 }));
        },
        async run(_, { path }, { facts, keep }) {
            // Without facts, this is the first attempt at "two". Repeated attempts get the saved
            // facts, so they don't turn leadsThere off again and the item can finish.
            if (path === "two" && !facts) {
                keep({ until: 3 });
                leadsThere = false;
            }
            if (!leadsThere) {
                throw new StorageRefusal(storageError("conflict", "It now leads elsewhere.", { code: ACCOUNT_MOVED }));
            }
            went.push(path);
            return "done";
        },
    });
    const id = manager.start(order("x"), "x", "");
    await expect.poll(() => stateOf(manager, id)).toMatchObject({ state: "running", files: { done: 1 }, why: "It now leads elsewhere." });
    leadsThere = true;
    await expect.poll(() => stateOf(manager, id)!.state).toBe("done");
    expect(went).toEqual(["one", "two"]);
    await manager.end();
});

test("agreeing to replace files doesn't include files that were created later", async () => {
    const seen: string[] = [];
    const manager = await open("later", {
        async *plan() {
            yield [
                { path: "seen", size: 5, isFree: false },
                { path: "later", size: 5, isFree: true },
            ];
        },
        async run(_, { path }, { ifThere }) {
            seen.push(`${path} ${ifThere}`);
            return ifThere === "ask" ? "there" : "done";
        },
    });
    const id = manager.start({ ...order("x"), ifThere: "replace" } as TransferOrder, "x", "");
    await expect.poll(() => stateOf(manager, id)!.state).toBe("asks");
    manager.answer(id, "replace");
    await expect.poll(() => stateOf(manager, id)!.state).toBe("done");
    // "later" is asked about despite the order's "replace", because isFree says that it wasn't
    // there when the user agreed. The answer then covers it.
    expect(seen).toEqual(["seen replace", "later ask", "later replace"]);
    await manager.end();
});

test("the answer for existing files applies only to the files in the question, even after a pause", async () => {
    const seen: string[] = [];
    let isLocked = true;
    const manager = await open("answers", {
        async *plan() {
            yield ["there", "locked"].map((path): TransferItem => ({ path, size: 5 }));
        },
        async run(_, { path }, { ifThere, signal }) {
            seen.push(`${path} ${ifThere}`);
            if (path === "locked" && isLocked) {
                throw new Error("Another program has the file open.");
            }
            // Holds only the third call, the first one with the answer, so that the pause meets it
            // in progress. After goOn, the same item makes the fourth call and passes.
            if (ifThere === "replace" && seen.length === 3) {
                await new Promise((_, reject) => signal.addEventListener("abort", reject));
            }
            return ifThere === "ask" ? "there" : "done";
        },
    });
    const id = manager.start(order("x"), "x", "");
    const state = (wanted: string) => expect.poll(() => stateOf(manager, id)!.state).toBe(wanted);
    await state("asks");
    manager.answer(id, "replace");
    await expect.poll(() => seen.length).toBe(3);
    manager.pause(id);
    manager.goOn(id);
    await state("failed");
    isLocked = false;
    // Retrying drops the earlier answer, so "locked" is asked about although "there" was replaced.
    manager.retry(id);
    await state("asks");
    expect(seen).toEqual(["there ask", "locked ask", "there replace", "there replace", "locked ask"]);
    await manager.end();
});
