import { createHash } from "node:crypto";
import { mkdirSync } from "node:fs";
import { readdir, rm } from "node:fs/promises";
import { join } from "node:path";
import type { Failure } from "../../desktop/requests.ts";
import { isEngineId, type EngineId } from "../../language/engines.ts";
import { placeOf, type SavedConnection, type Target } from "../connections/savedConnection.ts";
import { doJob } from "../processes/job.ts";
import type { Processes } from "../processes/processes.ts";
import { readSavedConnectionEngine } from "../savedConnections.ts";
import { inDatabase } from "../sessions/ownedSession.ts";
import { columnValues } from "./columnValues.ts";
import type { MetaInfoState, Provenance } from "./requests.ts";
import { objectKey, type ObjectName, type SchemaObject } from "./schemaModel.ts";

let stamps = 0;

export const nextProvenance = (source: Provenance["source"], at = Date.now()): Provenance => ({ stamp: ++stamps, source, at });

export interface MetaInfoStore {
    /** Calls the listener immediately and after each change, until the returned function is called. */
    watch(connection: string, database: string | undefined, mayConnect: boolean, listener: (state: MetaInfoState) => void): () => void;
    renew(connection: string, database: string | undefined): void;
    /** Reads the database again and returns the names of all its objects. Rejects if that fails, even if an older structure is known. */
    readAnew(connection: string, database: string | undefined): Promise<ObjectName[]>;
    /** To be called after the structure has changed. Reads the database again if a window is watching it. */
    restructured(connection: string, database: string | undefined): void;
    objects(connection: string, database: string | undefined, names: ObjectName[]): SchemaObject[];
    /** The allowed values of a column, based on all known objects. */
    columnValues(connection: string, database: string | undefined, table: ObjectName, column: string): string[] | undefined;
    /** The file in which the complete structure is saved after it has been read. */
    fileOf(connection: string, database: string | undefined): string;
    /** Forgets the databases of deleted connections, and of connections that now lead elsewhere. */
    keepOnly(connections: readonly SavedConnection[]): Promise<void>;
}

interface Known {
    connection: string;
    database: string | undefined;
    engine?: EngineId;
    provenance?: Provenance;
    names: ObjectName[];
    objects: Map<string, SchemaObject>;
    failure?: Failure;
    reading?: AbortController;
    /** The latest read that has started. */
    ended?: Promise<void>;
    /** Settles when no process is writing to the database's file any more. */
    written?: Promise<unknown>;
    /** Whether that read queries the server. */
    isAsking?: boolean;
    listeners: Set<(state: MetaInfoState) => void>;
}

const nameOf = ({ kind, schema, name, signature }: ObjectName): ObjectName => ({ kind, schema, name, signature });

function savedEngine(connection: string): EngineId | undefined {
    const engine = readSavedConnectionEngine(connection);
    return isEngineId(engine) ? engine : undefined;
}

/** Keeps the structures of the databases that have been requested so far. `folder` stores them for the next start. */
export function createMetaInfoStore(
    folder: string,
    processes: Processes,
    targetOf: (connection: string) => Promise<Target>,
): MetaInfoStore {
    const databases = new Map<string, Known>();
    /** Where each connection leads, by its id. */
    let places = new Map<string, string>();
    /** Settles when the files of changed connections have been removed. */
    let cleared: Promise<void> = Promise.resolve();

    function entryOf(connection: string, database: string | undefined): Known {
        const key = JSON.stringify([connection, database]);
        const known = databases.get(key) ?? { connection, database, names: [], objects: new Map(), listeners: new Set() };
        databases.set(key, known);
        return known;
    }

    const fileOf = (connection: string, database = ""): string => {
        const hash = createHash("sha256").update(database).digest("hex").slice(0, 16);
        return join(folder, `${connection}.${hash}.json.gz`);
    };

    function tell(known: Known, withNames: boolean): void {
        const { provenance, failure, reading, names, listeners } = known;
        const state: MetaInfoState = { provenance, isReading: reading !== undefined, failure, ...(withNames && { names }) };
        listeners.forEach((listener) => listener(state));
    }

    /** A new read replaces one that is still running. */
    function read(known: Known, mayConnect = true): Promise<void> {
        known.ended = readOnce(known, mayConnect);
        return known.ended;
    }

    async function readOnce(known: Known, mayConnect: boolean): Promise<void> {
        known.reading?.abort();
        const reading = new AbortController();
        known.reading = reading;
        known.isAsking = mayConnect;
        tell(known, false);
        let arrived = new Map<string, SchemaObject>();
        const takeAll = (provenance: Provenance): void => {
            known.provenance = provenance;
            known.objects = arrived;
            known.names = [...arrived.values()].map(nameOf);
            arrived = new Map();
        };
        try {
            mkdirSync(folder, { recursive: true });
            // Without a connection no password is needed, so the user isn't asked for one.
            const target = mayConnect ? inDatabase(await targetOf(known.connection), known.database) : undefined;
            known.engine = target?.connection.engine ?? known.engine ?? savedEngine(known.connection);
            const order = { target, file: fileOf(known.connection, known.database), withLast: known.provenance === undefined };
            reading.signal.throwIfAborted();
            await cleared;
            const job = doJob(processes, "metaInfo", order, reading.signal, (part) => {
                if (known.reading !== reading) {
                    return;
                }
                if (part.is === "objects") {
                    part.objects.forEach((object) => arrived.set(objectKey(object), object));
                } else if (part.is === "last") {
                    takeAll(nextProvenance("last start", part.at));
                    tell(known, true);
                } else if (known.provenance === undefined) {
                    known.provenance = nextProvenance("names");
                    known.names = part.names;
                    tell(known, true);
                }
            });
            known.written = Promise.allSettled([known.written, job]);
            await job;
            if (known.reading === reading && mayConnect) {
                takeAll(nextProvenance("catalog"));
                known.failure = undefined;
            }
        } catch (error) {
            const { message, name, code } = error as NodeJS.ErrnoException;
            if (known.reading === reading) {
                known.failure = { message, kind: name, code };
            }
        }
        if (known.reading === reading) {
            known.reading = undefined;
            tell(known, known.failure === undefined && mayConnect);
        }
    }

    return {
        fileOf,
        watch(connection, database, mayConnect, listener) {
            const known = entryOf(connection, database);
            known.listeners.add(listener);
            const isKnown = known.provenance && (known.provenance.source === "catalog" || !mayConnect);
            listener({ provenance: known.provenance, isReading: known.reading !== undefined, failure: known.failure, names: known.names });
            if (!isKnown && !(known.reading && (known.isAsking || !mayConnect))) {
                void read(known, mayConnect);
            }
            return () => known.listeners.delete(listener);
        },
        renew(connection, database) {
            void read(entryOf(connection, database));
        },
        async readAnew(connection, database) {
            const known = entryOf(connection, database);
            void read(known);
            for (let ended; ended !== known.ended;) {
                ended = known.ended;
                await ended;
            }
            if (known.failure) {
                throw new Error(known.failure.message);
            }
            if (entryOf(connection, database) !== known) {
                throw new Error("The connection was changed while the database was being read. Try again.");
            }
            return known.names;
        },
        restructured(connection, database) {
            for (const known of databases.values()) {
                // A connection's default database is stored without a name.
                const isMeant = known.database === undefined || database === undefined || known.database === database;
                if (known.connection === connection && isMeant && known.provenance) {
                    if (known.listeners.size > 0) {
                        void read(known);
                    } else {
                        // The next request reads it again.
                        known.provenance = { ...known.provenance, source: "last start" };
                    }
                }
            }
        },
        objects(connection, database, names) {
            const { objects } = entryOf(connection, database);
            return names.flatMap((name) => objects.get(objectKey(name)) ?? []);
        },
        columnValues(connection, database, name, column) {
            const { engine, objects } = entryOf(connection, database);
            const table = objects.get(objectKey(name));
            return engine && table?.kind === "table" ? columnValues(engine, table, column, objects.values()) : undefined;
        },
        async keepOnly(connections) {
            const now = new Map(connections.map((connection) => [connection.id, placeOf(connection)]));
            const kept = new Set([...now].filter(([id, place]) => (places.get(id) ?? place) === place).map(([id]) => id));
            places = now;
            const moved: (() => Promise<void>)[] = [];
            const written: (Promise<unknown> | undefined)[] = [cleared];
            for (const [key, known] of [...databases].filter(([, { connection }]) => !kept.has(connection))) {
                known.reading?.abort();
                known.reading = undefined;
                written.push(known.written);
                databases.delete(key);
                if (now.has(known.connection) && known.listeners.size > 0) {
                    const mayConnect = known.isAsking ?? false;
                    const { connection, database, listeners } = known;
                    const fresh: Known = { connection, database, names: [], objects: new Map(), listeners };
                    databases.set(key, fresh);
                    moved.push(() => read(fresh, mayConnect));
                }
            }
            const clear = async (): Promise<void> => {
                // A cancelled read may still be writing the old server's structure to the file.
                await Promise.all(written);
                const files = await readdir(folder).catch(() => []);
                // Other files are temporary ones that are still being written.
                const left = files.filter((file) => file.endsWith(".json.gz") && !kept.has(file.replace(/\.\w+\.json\.gz$/, "")));
                await Promise.all(left.map((file) => rm(join(folder, file), { force: true })));
            };
            const clearing = clear();
            // A file that can't be removed now is removed with the next change.
            cleared = clearing.catch(() => {});
            await clearing;
            await Promise.all(moved.map((readAnew) => readAnew()));
        },
    };
}
