/*
 * Starts, follows, cancels and cleans up database clones, whose real work is done by jobs. A
 * started clone goes through carryOut, whose job sends parts back to take; take updates the run,
 * and change or changeTable reports it to the listeners. How far the creation has come is held in
 * isMade: false, "perhaps" while the server's answer is pending, then true. It decides whether a
 * copy may have to be removed, and is saved to the file early enough that the next start can still
 * offer the removal.
 */
import type { Handlers } from "../../desktop/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import { BackgroundRuns, endingOf } from "../backgroundRuns.ts";
import { checkPlace, placeOf, startDatabase, type SavedConnection, type Target } from "../connections/savedConnection.ts";
import { wholePath } from "../files/folders.ts";
import { doJob } from "../processes/job.ts";
import type { Processes } from "../processes/processes.ts";
import { createSavedItems } from "../savedItems.ts";
import { inDatabase } from "../sessions/ownedSession.ts";
import { Listeners, watchChanges } from "../watchState.ts";
import type { ClonePart, NewDatabase, TableName } from "./cloneTypes.ts";
import { isKnownByNameOnly } from "./databaseIdentity.ts";
import type { CloneChange, ClonePlace, CloneRun, CloneTable, CopyPlace, DatabaseCloneRequests } from "./requests.ts";

/** A database that every server has. */
const homes: Partial<Record<EngineId, string>> = { mssql: "master", mysql: "information_schema", pgsql: "postgres" };

/** In milliseconds. A server may need a while to stop. */
const longestStop = 20_000;
const longestRemoval = 10 * 60_000;
/** Changes of tables are reported together, since a database may have thousands of them. */
const tellEvery = 200;
/** Pelquin can't wait that long when it closes. */
const longestAtEnd = 3000;

/**
 * Positions in `tables` must stay stable, since `places`, `untold` and the reported pairs refer to
 * them. Tables are therefore only replaced or appended.
 */
interface Run {
    now: CloneRun;
    tables: CloneTable[];
    /** The position of each table in the list. */
    places: Map<string, number>;
    /** The positions of tables whose last change hasn't been reported. */
    untold: Set<number>;
    /** Reports them soon. */
    telling?: NodeJS.Timeout | undefined;
    /**
     * Set on cancelling: the incomplete copy is then left on the server, and its saved entry is
     * dropped.
     */
    keeps: boolean;
    /** The server of the copy at the time when it was created. */
    server?: string | undefined;
    /** Distinguishes the copy from a later database with the same name. */
    identity?: string | undefined;
}

/**
 * The tables aren't saved, so a clone restored at the next start has an empty list.
 */
type Unfinished = { id: string; run: CloneRun } & Pick<Run, "server" | "identity">;

interface Surroundings {
    /** Stores unfinished clones for the next start, in case Pelquin ends unexpectedly. */
    file: string;
    processes: Processes;
    targetOf: (connection: string) => Promise<Target>;
}

export interface CloneRuns {
    handlers: Handlers<DatabaseCloneRequests>;
    end(): Promise<void>;
}

const newRun = (now: CloneRun, tables: readonly CloneTable[]): Run => ({
    now,
    tables: [...tables],
    places: new Map(tables.map((table, place) => [keyOf(table), place])),
    untold: new Set(),
    keeps: false,
});

/** The connection's default database doesn't matter. */
const withoutDatabase = ({ database: _database, ...connection }: SavedConnection): SavedConnection => connection;
const serverOf = (connection: SavedConnection): string => placeOf(withoutDatabase(connection));

/**
 * JSON keeps the two names apart: schema "a.b" with table "c" and schema "a" with table "b.c"
 * would be the same text if joined by a dot.
 */
const keyOf = ({ schema, name }: TableName): string => JSON.stringify([schema, name]);

/** Clones that are running, or have run since Pelquin started. Each continues whether a window shows it or not. */
export function createCloneRuns({ file, processes, targetOf }: Surroundings): CloneRuns {
    const runs = new BackgroundRuns<Run>();
    const changes = new Listeners<[CloneChange]>();
    const unfinished = createSavedItems<Unfinished>(file, "unfinished clones");
    // Resolves even if the list can't be read, since the error is only logged. The saved isMade is
    // kept and the status becomes "failed", which is what leftCopy needs to find the copy.
    const known = unfinished.list().then(
        (items) =>
            items.forEach(({ id, run: now, server, identity }) => {
                const why = "Pelquin was closed in the meantime.";
                const run: Run = { ...newRun(now, []), server, identity, now: { ...now, status: "failed", why } };
                runs.keep(id, run);
                change(id, run, {});
            }),
        (error: Error) => console.error(error.message),
    );

    // Sends the run with all table changes that are still waiting. The timer is cleared first, so
    // an immediate report also replaces the delayed one.
    function tell(id: string, run: Run): void {
        clearTimeout(run.telling);
        run.telling = undefined;
        const tables = [...run.untold].map((place): [number, CloneTable] => [place, run.tables[place]!]);
        run.untold.clear();
        changes.tell({ id, run: run.now, tables });
    }

    function change(id: string, run: Run, changed: Partial<CloneRun>): void {
        run.now = { ...run.now, ...changed, ms: Date.now() - run.now.started };
        tell(id, run);
    }

    // The first change starts the timer and later ones don't restart it, so reports keep coming
    // during a steady flow. Changes of one table after 0, 50 and 150 ms lead to one report at
    // about 200 ms, with its latest state only.
    function changeTable(id: string, run: Run, named: TableName, changed: Partial<CloneTable>): void {
        // Calls the function below, which hides the imported placeOf within createCloneRuns.
        // serverOf, outside, uses the imported one.
        const place = placeOf(run, named);
        run.tables[place] = { ...run.tables[place]!, ...changed };
        run.untold.add(place);
        run.telling ??= setTimeout(() => change(id, run, {}), tellEvery);
    }

    /** A table that was created after the user's choice is added to the list. */
    function placeOf(run: Run, table: TableName): number {
        const key = keyOf(table);
        const place = run.places.get(key) ?? run.tables.length;
        // Known positions are below the length, so equality means a new table: with three tables
        // at 0 to 2, an unknown one gets 3.
        if (place === run.tables.length) {
            run.places.set(key, place);
            run.tables.push({ ...table, take: "rows", state: "waiting", copied: 0 });
        }
        return place;
    }

    // Not awaited: the clone goes on while the entry is written, and also if that fails.
    const keep = (id: string, { now, server, identity }: Run): void =>
        void unfinished.save({ id, run: now, server, identity }).catch((error: Error) => console.error(error.message));

    /** An older clone of the same name must already be gone, so it can no longer be removed. */
    function replaceOlder(id: string, { now: { copy }, server }: Run): void {
        for (const [other, older] of runs.all()) {
            const { isMade, status, copy: its } = older.now;
            if (other !== id && isMade && status !== "succeeded" && older.server === server && its.name === copy.name) {
                // leftCopy then returns nothing for the older run, so removing that one can't drop
                // the new database of the same name.
                change(other, older, { isMade: false });
                void unfinished.remove(other).catch((error: Error) => console.error(error.message));
            }
        }
    }

    function take(id: string, run: Run, part: ClonePart): void {
        switch (part.is) {
            case "making":
                // If the answer never arrives, the value stays "perhaps", and a removal then
                // insists on an empty database.
                change(id, run, { isMade: "perhaps" });
                keep(id, run);
                break;
            case "refused":
                // The saved entry still says "perhaps" here. carryOut deletes it at the end,
                // because nothing was made.
                change(id, run, { isMade: false });
                break;
            case "made":
                change(id, run, { isMade: true });
                keep(id, run);
                replaceOlder(id, run);
                break;
            case "identified":
                // Only saved, not reported, since the identity isn't part of what listeners
                // receive.
                run.identity = part.identity;
                keep(id, run);
                break;
            case "step":
                change(id, run, { step: part.step, stepBegan: Date.now() - run.now.started });
                break;
            case "copying":
                changeTable(id, run, part.table, { state: part.state, copied: part.rows });
                break;
            case "checked": {
                const { rows, difference } = part.check;
                // The counted rows replace the number reported while copying.
                changeTable(id, run, part.table, { state: "checked", copied: rows, ...(difference && { difference }) });
                break;
            }
        }
    }

    async function copyOf({ connection, name }: CopyPlace, engine?: EngineId): Promise<NewDatabase> {
        if (connection === undefined) {
            const path = wholePath(name);
            return { server: { connection: { id: "", engine: "sqlite", name: path, file: path }, secrets: {} }, name: path };
        }
        const server = await targetOf(connection);
        // Also applies to removal, since leftCopy gets its target here.
        if (server.connection.readOnly) {
            throw new Error(`${server.connection.name} is a read-only connection. Choose another one for the copy.`);
        }
        if (engine !== undefined && server.connection.engine !== engine) {
            throw new Error(`${server.connection.name} has a different engine. Choose a connection with the same engine as the original.`);
        }
        const { connection: own } = server;
        // Sessions can't start in the copy, since it doesn't exist yet. Azure creates, lists and drops databases only in "master".
        const isElsewhere = own.engine === "mssql" || startDatabase(own) === name;
        // For example, if a PostgreSQL connection starts in "shop" and the copy is to be called
        // "shop", the session starts in "postgres" instead. For a copy called "shop2" the
        // connection stays as it is.
        return { server: isElsewhere ? inDatabase(server, homes[own.engine]) : server, name };
    }

    /** The incomplete copy of a clone that has ended. */
    async function leftCopy({ now: { isMade, status, copy: place }, server }: Run): Promise<NewDatabase | undefined> {
        if (!isMade || (status !== "failed" && status !== "cancelled")) {
            return undefined;
        }
        // The connection is looked up again and may have been edited since, so its server is
        // compared with the one noted at creation.
        const copy = await copyOf(place);
        if (place.connection !== undefined) {
            checkPlace(withoutDatabase(copy.server.connection), server, `${copy.name} was created on another server and stays there.`);
        }
        return copy;
    }

    // Does the work, then removes an incomplete copy, then updates the saved entry. The final
    // status is reported last, so remove and lookInside find nothing to act on before the cleanup
    // is over.
    async function carryOut(id: string, run: Run, withRights: boolean, signal: AbortSignal): Promise<void> {
        let copy: NewDatabase | undefined;
        const { state, ...told } = await endingOf(signal, async () => {
            const { source } = run.now;
            const onPart = (part: ClonePart): void => take(id, run, part);
            if ("blueprint" in source) {
                const bundle = wholePath(source.blueprint);
                copy = await copyOf(run.now.copy);
                // Must be set before the job starts, because the entry saved on "making" contains
                // it.
                run.server = serverOf(copy.server.connection);
                return doJob(processes, "databaseBuild", { bundle, copy }, signal, onPart, longestStop);
            }
            const original = inDatabase(await targetOf(source.connection), source.database);
            copy = await copyOf(run.now.copy, original.connection.engine);
            run.server = serverOf(copy.server.connection);
            const tables = run.tables.map(({ schema, name, take: taken }) => ({ schema, name, take: taken }));
            return doJob(processes, "databaseClone", { source: original, copy, tables, withRights }, signal, onPart, longestStop);
        });
        const outcome: Partial<CloneRun> = { ...told, status: state === "done" ? "succeeded" : state };
        // `copy` is still undefined if the clone failed before its target was known. "perhaps"
        // counts as made here.
        if (outcome.status !== "succeeded" && run.now.isMade && copy && !run.keeps) {
            // Failed clones show this status during the removal, too. It also makes cancel ignore
            // further requests.
            change(id, run, { status: "cancelling" });
            try {
                // While the creation is unconfirmed, a database with this name may belong to
                // someone else, so it may only go if it is empty.
                const order = { ...copy, identity: run.identity, mustBeEmpty: run.now.isMade === "perhaps" };
                // Needs its own signal, since that of a cancelled run has already been aborted.
                await doJob(processes, "databaseRemove", order, AbortSignal.timeout(longestRemoval));
                outcome.isMade = false;
            } catch (error) {
                outcome.notes = [`${copy.name} couldn't be removed: ${(error as Error).message}`];
            }
        }
        // The entry stays only if a copy is left against the user's wish. After a failed removal,
        // outcome.isMade is undefined, so the run's own value counts and the next start lists the
        // clone again.
        if (outcome.status === "succeeded" || !(outcome.isMade ?? run.now.isMade) || run.keeps) {
            await unfinished.remove(id).catch((error: Error) => console.error(error.message));
        }
        change(id, run, outcome);
    }

    return {
        handlers: {
            look: {
                async lasting({ signal }, { connection, database }: ClonePlace) {
                    return doJob(processes, "databaseLook", inDatabase(await targetOf(connection), database), signal);
                },
            },
            start(id, source, copy, tables, withRights) {
                if (runs.isUnderWay(id)) {
                    return;
                }
                const now: CloneRun = {
                    source,
                    copy,
                    status: "running",
                    step: "reading",
                    stepBegan: 0,
                    isMade: false,
                    started: Date.now(),
                    ms: 0,
                    notes: [],
                };
                const run = newRun(
                    now,
                    tables.map((table) => ({ ...table, state: "waiting", copied: 0 })),
                );
                // Makes the first report contain the whole list. Later ones contain only changed
                // tables.
                run.tables.forEach((_, place) => run.untold.add(place));
                change(id, run, {});
                runs.start(id, run, (signal) => carryOut(id, run, withRights, signal));
            },
            watch: watchChanges(
                () => runs.all().map(([id, { now, tables }]) => ({ id, run: now, tables: [...tables.entries()] })),
                changes,
                () => known,
            ),
            cancel(id, keeps) {
                const run = runs.get(id);
                if (run?.now.status === "running") {
                    // Must precede the cancelling, since carryOut reads it once the job has ended.
                    run.keeps = keeps;
                    change(id, run, { status: "cancelling" });
                    runs.cancel(id);
                }
            },
            lookInside: {
                async lasting({ signal }, id) {
                    const run = runs.get(id);
                    const copy = run && (await leftCopy(run));
                    // Undefined if no copy is left, or if its engine offers more than the name to
                    // recognize it by.
                    return copy && isKnownByNameOnly(copy.server.connection.engine)
                        ? doJob(processes, "databaseInside", copy, signal)
                        : undefined;
                },
            },
            remove: {
                async lasting({ signal }, id) {
                    const run = runs.get(id);
                    const copy = run && (await leftCopy(run));
                    if (copy) {
                        const order = { ...copy, identity: run.identity, mustBeEmpty: run.now.isMade === "perhaps" };
                        const isRemoved = await doJob(processes, "databaseRemove", order, signal);
                        // Done even if nothing was removed: the name then belongs to another
                        // database, so there is nothing left to offer. The error is thrown only
                        // after both records are updated.
                        change(id, run, { isMade: false, notes: [] });
                        await unfinished.remove(id);
                        if (!isRemoved) {
                            throw new Error(
                                `${copy.name} was not removed: it is now another database, not the one that the clone created.`,
                            );
                        }
                    }
                },
            },
            async forget(id) {
                if (runs.forget(id)) {
                    await unfinished.remove(id);
                }
            },
        },
        // A clone whose cleanup takes longer keeps its saved entry, and is listed as failed at the
        // next start.
        end: () => runs.end(longestAtEnd),
    };
}
