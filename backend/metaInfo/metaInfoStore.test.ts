/*
 * Runs the store on real SQLite files in a temporary folder, with the reads done by the program
 * that `processes` starts. A call of `open` gives a store that knows nothing yet but shares the
 * folder with earlier ones, so it acts like the next start of the application. `targetOf` looks a
 * connection up in `files` when a read needs it, so changing that map moves the connection.
 * `follow` collects the states up to the end of a read, and the tests check their order and
 * content.
 */
import { mkdtempSync, readdirSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";
import { afterAll, expect, test, vi } from "vitest";
import { remove } from "../../tools/systems.ts";
import type { SavedConnection, Target } from "../connections/savedConnection.ts";
import { createProcesses } from "../processes/processes.ts";
import { createMetaInfoStore, type MetaInfoStore } from "./metaInfoStore.ts";
import type { MetaInfoState } from "./requests.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
vi.stubEnv("PELQUIN_DATA", folder);
const processes = createProcesses(join(import.meta.dirname, "../../tools/taskProgram.mjs"));
afterAll(async () => {
    // The processes end first, since one of them could still be writing to the folder.
    await processes.end();
    remove(folder);
});

const file = join(folder, "shop.db");
const database = new DatabaseSync(file);
database.exec("create table orders (id integer primary key, note text check (note in ('new', 'paid')))");

const connectionOf = (id: string): SavedConnection => ({ id, engine: "sqlite", name: id, file: files.get(id) ?? file });
const files = new Map<string, string>();
const targetOf = async (id: string): Promise<Target> => {
    if (id === "gone") {
        throw new Error("This connection is no longer saved.");
    }
    return { connection: connectionOf(id), secrets: {} };
};
const open = (): MetaInfoStore => createMetaInfoStore(join(folder, "metaInfo"), processes, targetOf);

/** The states that a window receives until the current read has ended. */
const follow = (store: MetaInfoStore, connection: string): Promise<MetaInfoState[]> =>
    new Promise((resolve) => {
        const states: MetaInfoState[] = [];
        const stop = store.watch(connection, undefined, true, (state) => {
            states.push(state);
            // The immediate call may come before a read has begun, with `isReading` false, so the
            // first state doesn't count as the end.
            if (!state.isReading && states.length > 1) {
                // Stopping waits for setImmediate, so the listener is still registered when the
                // awaiting test goes on. `restructured`, called without a further wait, then finds
                // a watcher and reads at once.
                setImmediate(() => stop());
                resolve(states);
            }
        });
    });
const orders = { kind: "table", schema: "", name: "orders", signature: "" } as const;

test("names come first, then everything, and the next start immediately shows the saved structure", async () => {
    const first = open();
    const states = await follow(first, "shop");
    // The first state is the immediate call and the second says that a read has begun. Neither has
    // a provenance, since nothing is saved yet.
    expect(states.map(({ provenance }) => provenance?.source)).toEqual([undefined, undefined, "names", "catalog"]);
    expect(states[2]!.names).toEqual([orders]);
    expect(first.objects("shop", undefined, [orders])).toMatchObject([{ columns: [{ name: "id" }, { name: "note" }] }]);

    expect(first.columnValues("shop", undefined, orders, "note")).toEqual(["new", "paid"]);

    database.exec("create table more (id integer)");
    first.restructured("shop", undefined);
    const renewed = await follow(first, "shop");
    expect(renewed.at(-1)!.names!.map(({ name }) => name)).toEqual(["more", "orders"]);
    expect(renewed.at(-1)!.provenance!.stamp).toBeGreaterThan(states.at(-1)!.provenance!.stamp);

    // No tab has connected yet.
    writeFileSync(join(folder, "connections.json"), JSON.stringify([connectionOf("shop")]));
    // Without a connection there is no target to take the engine from. It comes from the saved
    // connections, and `columnValues` would return undefined without it.
    const unconnected = open();
    await new Promise<void>((resolve) => {
        unconnected.watch("shop", undefined, false, ({ names }) => names?.length && resolve());
    });
    expect(unconnected.columnValues("shop", undefined, orders, "note")).toEqual(["new", "paid"]);

    const second = open();
    const again = await follow(second, "shop");
    // The saved structure takes the place of the names, which the task sends if no file could be
    // read.
    expect(again.map(({ provenance }) => provenance?.source)).toEqual([undefined, undefined, "last start", "catalog"]);
    await second.keepOnly([connectionOf("other")]);
    expect(readdirSync(join(folder, "metaInfo"))).toEqual([]);
});

test("a failure is reported, and the known structure stays", async () => {
    const states = await follow(open(), "gone");
    expect(states.at(-1)).toMatchObject({ isReading: false, failure: { message: "This connection is no longer saved." } });
});

test.each(["shop.db", "none/mistyped.db"])(
    "after a connection is changed from %s to another database, everything that watches it gets the new structure",
    async (first) => {
        const store = open();
        files.set("moved", join(folder, first));
        // An id without a recorded place counts as unmoved, so this call has to record the first
        // place before the file changes.
        await store.keepOnly([connectionOf("moved")]);
        await follow(store, "moved");
        const told: MetaInfoState[] = [];
        store.watch("moved", undefined, true, (state) => told.push(state));
        files.set("moved", join(folder, "other.db"));
        const other = new DatabaseSync(join(folder, "other.db"));
        // Both cases share this file, so the table may exist already.
        other.exec("create table if not exists visits (id integer primary key)");
        other.close();
        // This waits for the new read as well, so the last state told is its result.
        await store.keepOnly([connectionOf("moved")]);
        expect(told.at(-1)).toMatchObject({ provenance: { source: "catalog" }, isReading: false, names: [{ name: "visits" }] });
        expect(store.objects("moved", undefined, [orders])).toEqual([]);
    },
);
