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
    /** Calls back with what is known, at once and after each change, until the returned function is called. */
    watch(connection: string, database: string | undefined, mayConnect: boolean, listener: (state: MetaInfoState) => void): () => void;
    renew(connection: string, database: string | undefined): void;
    /** Reads the database anew and answers the names of all that is in it. Rejects when that fails, whatever was known before. */
    readAnew(connection: string, database: string | undefined): Promise<ObjectName[]>;
    /** Renews what somebody follows, since its structure has changed. */
    restructured(connection: string, database: string | undefined): void;
    objects(connection: string, database: string | undefined, names: ObjectName[]): SchemaObject[];
    /** Of all objects that are known. */
    columnValues(connection: string, database: string | undefined, table: ObjectName, column: string): string[] | undefined;
    /** Where the whole structure is kept once it has been read. */
    fileOf(connection: string, database: string | undefined): string;
    /** Forgets what belongs to other connections than these, or was read where one of these has led before. */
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
    /** The last reading that has begun. */
    ended?: Promise<void>;
    /** Whether that reading asks the server. */
    isAsking?: boolean;
    listeners: Set<(state: MetaInfoState) => void>;
}

const nameOf = ({ kind, schema, name, signature }: ObjectName): ObjectName => ({ kind, schema, name, signature });

function savedEngine(connection: string): EngineId | undefined {
    const engine = readSavedConnectionEngine(connection);
    return isEngineId(engine) ? engine : undefined;
}

/** What the databases' structures are, as far as somebody wanted to know. `folder` keeps them for the next start. */
export function createMetaInfoStore(
    folder: string,
    processes: Processes,
    targetOf: (connection: string) => Promise<Target>,
): MetaInfoStore {
    const databases = new Map<string, Known>();
    /** Where the connections lead, by their ids. */
    let places = new Map<string, string>();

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

    /** A newer reading takes the place of an older one that is still under way. */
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
            // Without a server no password is needed, and nobody is asked for one.
            const target = mayConnect ? inDatabase(await targetOf(known.connection), known.database) : undefined;
            known.engine = target?.connection.engine ?? known.engine ?? savedEngine(known.connection);
            const order = { target, file: fileOf(known.connection, known.database), withLast: known.provenance === undefined };
            await doJob(processes, "metaInfo", order, reading.signal, (part) => {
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
                // The one that a connection begins in is known without its name.
                const isMeant = known.database === undefined || database === undefined || known.database === database;
                if (known.connection === connection && isMeant && known.provenance) {
                    if (known.listeners.size > 0) {
                        void read(known);
                    } else {
                        // Whoever asks next has it read again.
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
            for (const [key, known] of [...databases].filter(([, { connection }]) => !kept.has(connection))) {
                known.reading?.abort();
                known.reading = undefined;
                databases.delete(key);
                if (now.has(known.connection) && known.listeners.size > 0) {
                    const mayConnect = known.provenance?.source === "catalog";
                    const { connection, database, listeners } = known;
                    const fresh: Known = { connection, database, names: [], objects: new Map(), listeners };
                    databases.set(key, fresh);
                    moved.push(() => read(fresh, mayConnect));
                }
            }
            const files = await readdir(folder).catch(() => []);
            // The others are just being written.
            const left = files.filter((file) => file.endsWith(".json.gz") && !kept.has(file.replace(/\.\w+\.json\.gz$/, "")));
            await Promise.all(left.map((file) => rm(join(folder, file), { force: true })));
            await Promise.all(moved.map((readAnew) => readAnew()));
        },
    };
}
