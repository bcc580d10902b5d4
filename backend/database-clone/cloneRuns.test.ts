/*
 * Tests how runs of clones are started, watched and removed, with the clones themselves in
 * separate processes. The first test begins with a stored list of unfinished runs and checks that
 * only a run's own file is deleted. The second one clones on a server into the database that the
 * connection itself names. Both follow the runs through the watch handler, which lasts until its
 * signal is aborted.
 */
import { existsSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { original, testedEngines, within } from "../../tools/filledDatabases.ts";
import { processProgram } from "../../tools/sessionTest.ts";
import { remove } from "../../tools/systems.ts";
import { placeOf } from "../connections/savedConnection.ts";
import { createProcesses } from "../processes/processes.ts";
import { createCloneRuns } from "./cloneRuns.ts";
import { databaseIdentity } from "./databaseIdentity.ts";
import type { CloneChange, CloneRun } from "./requests.ts";

const folder = mkdtempSync(join(tmpdir(), "pelquin-"));
const processes = createProcesses(processProgram);
// The processes end first, because they may still use files in the folder.
afterAll(async () => {
    await processes.end();
    remove(folder);
});

/**
 * A connection's id is also the name of its file, so "shop" leads to shop.db in the folder.
 */
const targetOf = async (id: string) => ({
    connection: { id, engine: "sqlite", name: id, file: join(folder, `${id}.db`) } as const,
    secrets: {},
});

test("only an incomplete clone is removed, not a database that has taken its place", async () => {
    const pathOf = (name: string): string => join(folder, `${name}.db`);
    const names = ["own", "other", "remade", "shop"];
    // SQLite accepts an empty file as a database without tables.
    names.forEach((name) => writeFileSync(pathOf(name), ""));
    const unfinished = await Promise.all(
        ["own", "other", "remade"].map(async (name) => {
            const run: CloneRun = {
                source: { connection: "shop" },
                copy: { name: pathOf(name) },
                status: "running",
                step: "rows",
                stepBegan: 0,
                isMade: true,
                started: 0,
                ms: 0,
                notes: [],
            };
            const { connection, secrets } = await targetOf(name);
            // The identity is taken from the file as it is now. For other, an outdated one is
            // stored instead, as if another file had replaced the clone's.
            const identity = await databaseIdentity({ server: { connection, secrets }, name: pathOf(name) });
            return { id: name, run, server: placeOf(connection), identity: name === "other" ? "an older file" : identity };
        }),
    );
    const file = join(folder, "unfinished.json");
    // The list has to exist before createCloneRuns gets its path, so that the three runs count as
    // left over from earlier.
    writeFileSync(file, JSON.stringify(unfinished));
    const { handlers } = createCloneRuns({ file, processes, targetOf });
    const watching = new AbortController();
    const runs = new Map<string, CloneRun>();
    let look: (() => void) | undefined;
    const send = async ({ id, run }: CloneChange): Promise<void> => {
        runs.set(id, run);
        look?.();
    };
    // Checks the condition at once and again after each change. There is a single look, so only
    // one wait can be active at a time.
    const until = (fits: () => boolean): Promise<void> =>
        new Promise((resolve) => {
            look = () => fits() && resolve();
            look();
        });
    const watched = handlers.watch.lasting({ signal: watching.signal, send });
    await until(() => runs.size === 3);
    const call = { signal: watching.signal, send: async () => {} };

    await handlers.remove.lasting(call, "own");
    await expect(handlers.remove.lasting(call, "other")).rejects.toThrow("other.db was not removed");
    // The new run creates another database at the path of remade, so the older run must no longer
    // delete what is there.
    remove(pathOf("remade"));
    handlers.start("again", { connection: "shop" }, { name: pathOf("remade") }, [], false);
    await until(() => runs.get("again")?.status === "succeeded");
    await handlers.remove.lasting(call, "remade");
    expect(names.map((name) => existsSync(pathOf(name)))).toEqual([false, true, true, true]);
    // A Map keeps the order of first insertion, so the last value belongs to again, the only run
    // that still has its database.
    expect([...runs.values()].map(({ isMade }) => isMade)).toEqual([false, false, false, true]);
    watching.abort();
    await watched;
});

test.each(testedEngines.filter((engine) => engine !== "sqlite"))(
    "a clone can become the database in which its connection starts: %s",
    async (engine) => {
        await original(engine, "friday", ["create table t (a int)"]);
        const { handlers } = createCloneRuns({
            file: join(folder, `${engine}.json`),
            processes,
            // The connection starts in monday, which doesn't exist until the clone has made it.
            // The source therefore names its database friday explicitly.
            targetOf: async () => within(engine, "monday"),
        });
        const watching = new AbortController();
        // The watch begins before the run is started, and the promise settles with the first state
        // other than "running", whether success or failure.
        const ended = new Promise<CloneRun>((resolve) => {
            const send = async ({ run }: CloneChange): Promise<void> => void (run.status !== "running" && resolve(run));
            void handlers.watch.lasting({ signal: watching.signal, send });
        });
        handlers.start("weekly", { connection: engine, database: "friday" }, { connection: engine, name: "monday" }, [], false);
        expect(await ended).toMatchObject({ status: "succeeded", isMade: true });
        watching.abort();
    },
);
