import { create } from "zustand";
import { META_INFO_CHANNELS, type MetaInfoRequests, type Provenance } from "../../backend/metaInfo/requests.ts";
import { objectKey, type ObjectName, type SchemaObject } from "../../backend/metaInfo/schemaModel.ts";
import type { Failure } from "../../desktop/requests.ts";
import { backend } from "../backend/index.ts";
import { onRedirected, serverBehind } from "../connections/connectionStore.ts";
import { tell } from "../pieces/toasts.tsx";

export const metaInfoRequests = backend.client<MetaInfoRequests>(META_INFO_CHANNELS);

/** The known structure of a database. */
export interface KnownDatabase {
    provenance?: Provenance;
    isReading: boolean;
    failure?: Failure;
    names: readonly ObjectName[];
    /** The complete objects that have been requested so far, by `objectKey`. */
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

/** `database` is undefined for the connection's default database. */
const keyOf = (connection: string, database: string | undefined): string => JSON.stringify([connection, database ?? null]);

export const databaseOf = (connection: string, database: string | undefined): KnownDatabase =>
    getState().databases.get(keyOf(connection, database)) ?? nothing;

const change = (key: string, changes: Partial<KnownDatabase>): void =>
    setState(({ databases }) => ({ databases: new Map(databases).set(key, { ...(databases.get(key) ?? nothing), ...changes }) }));

/** The databases that are being watched, and whether their servers may be queried. */
const followed = new Map<string, boolean>();

/** Watches a database's structure until the window closes. Without `mayConnect`, only the structure saved at an earlier start is loaded. */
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
            // If the connection now leads elsewhere, the old names are removed.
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

/**
 * If the server doesn't answer, the known databases stay in the list. The user is only told if `isAsked` is true. Otherwise, every change to
 * another tab would report the same outage.
 */
export async function listDatabases(connection: string, isAsked = false): Promise<void> {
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
        if (!isKnown) {
            put({ message });
        } else if (isAsked) {
            tell(`The databases are shown as they were last read: ${message}`, { failed: true });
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

/** Loads complete objects, except for those that are already known. */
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
        // While a database is being read, only its names may be known. Without this check, code that loads again after each change would
        // never stop.
        if (loaded.length > 0) {
            const known = new Map(databaseOf(connection, database).objects);
            loaded.forEach((object) => known.set(objectKey(object), object));
            change(keyOf(connection, database), { objects: known });
        }
    }
    const { objects: now } = databaseOf(connection, database);
    return names.flatMap((name) => now.get(objectKey(name)) ?? []);
}
