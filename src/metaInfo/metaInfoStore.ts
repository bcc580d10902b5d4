import { create } from "zustand";
import { META_INFO_CHANNELS, type MetaInfoRequests, type Provenance } from "../../backend/metaInfo/requests.ts";
import { objectKey, type ObjectName, type SchemaObject } from "../../backend/metaInfo/schemaModel.ts";
import type { Failure } from "../../desktop/requests.ts";
import { backend } from "../backend/index.ts";
import { onRedirected, serverBehind } from "../connections/connectionStore.ts";
import { tell } from "../pieces/toasts.tsx";

export const metaInfoRequests = backend.client<MetaInfoRequests>(META_INFO_CHANNELS);

/** What is known of a database's structure. */
export interface KnownDatabase {
    provenance?: Provenance;
    isReading: boolean;
    failure?: Failure;
    names: readonly ObjectName[];
    /** Objects whole, as far as somebody has asked for them, by `objectKey`. */
    objects: ReadonlyMap<string, SchemaObject>;
}

export type DatabaseList = readonly string[] | "loading" | Failure;

interface MetaInfo {
    databases: ReadonlyMap<string, KnownDatabase>;
    /** The databases of each connection's server. */
    lists: ReadonlyMap<string, DatabaseList>;
}

const nothing: KnownDatabase = { isReading: false, names: [], objects: new Map() };

export const useMetaInfoStore = create<MetaInfo>(() => ({ databases: new Map(), lists: new Map() }));
const { getState, setState } = useMetaInfoStore;

/** Nothing for the database that the connection begins in. */
const keyOf = (connection: string, database: string | undefined): string => JSON.stringify([connection, database ?? null]);

export const databaseOf = (connection: string, database: string | undefined): KnownDatabase =>
    getState().databases.get(keyOf(connection, database)) ?? nothing;

const change = (key: string, changes: Partial<KnownDatabase>): void =>
    setState(({ databases }) => ({ databases: new Map(databases).set(key, { ...(databases.get(key) ?? nothing), ...changes }) }));

/** Whether the server may be asked, by the databases that are followed. */
const followed = new Map<string, boolean>();

/** Learns a database's structure and how it changes, until the window ends. Without `mayConnect` only what an earlier start knew. */
export function followDatabase(connection: string, database: string | undefined, mayConnect: boolean): void {
    const key = keyOf(connection, database);
    const before = followed.get(key);
    if (before === true || before === mayConnect) {
        return;
    }
    followed.set(key, mayConnect);
    if (before === false) {
        void metaInfoRequests.renew(connection, database);
        return;
    }
    metaInfoRequests
        .watch(connection, database, mayConnect)
        .onPart(({ names: told, ...state }) => {
            // A connection that leads elsewhere now begins again with nothing.
            const names = state.provenance ? told : [];
            const { provenance } = databaseOf(connection, database);
            const isOther = provenance?.stamp !== state.provenance?.stamp;
            change(key, {
                failure: undefined,
                provenance: undefined,
                ...state,
                ...(names && { names }),
                ...(isOther && { objects: new Map() }),
            });
        })
        .catch(() => followed.delete(key));
}

/** What was known stays when the server doesn't answer. */
export async function listDatabases(connection: string): Promise<void> {
    const put = (list: DatabaseList): void => setState(({ lists }) => ({ lists: new Map(lists).set(connection, list) }));
    const isKnown = Array.isArray(getState().lists.get(connection));
    const server = serverBehind(connection);
    const isLate = (): boolean => serverBehind(connection) !== server;
    if (!isKnown) {
        put("loading");
    }
    try {
        const list = await metaInfoRequests.databases(connection);
        if (!isLate()) {
            put(list);
        }
    } catch (error) {
        const { message } = error as Error;
        if (isLate()) {
            return;
        }
        if (isKnown) {
            tell(`The databases are shown as they were last read: ${message}`, { failed: true });
        } else {
            put({ message });
        }
    }
}

onRedirected((connection) => {
    const lists = new Map(getState().lists);
    if (lists.delete(connection)) {
        setState({ lists });
        if (serverBehind(connection) !== undefined) {
            void listDatabases(connection);
        }
    }
});

/** Fetches objects whole; those that are known already aren't asked for again. */
export async function loadObjects(
    connection: string,
    database: string | undefined,
    names: readonly ObjectName[],
): Promise<readonly SchemaObject[]> {
    const { objects } = databaseOf(connection, database);
    const missing = names.filter((name) => !objects.has(objectKey(name)));
    if (missing.length > 0) {
        const loaded = await metaInfoRequests.objects(
            connection,
            database,
            missing.map(({ kind, schema, name, signature }) => ({ kind, schema, name, signature })),
        );
        // Of a database that is being read the names may be all that is known. Who asks again with each change would never stop.
        if (loaded.length > 0) {
            const known = new Map(databaseOf(connection, database).objects);
            loaded.forEach((object) => known.set(objectKey(object), object));
            change(keyOf(connection, database), { objects: known });
        }
    }
    const { objects: now } = databaseOf(connection, database);
    return names.flatMap((name) => now.get(objectKey(name)) ?? []);
}
