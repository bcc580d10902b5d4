import { createHash } from "node:crypto";
import { mkdir, readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { replaceFile } from "../../desktop/safeFiles.ts";
import { withTimeLimit } from "../../desktop/timeLimit.ts";
import { createTurns } from "../../desktop/turns.ts";
import { engines, type EngineId } from "../../language/engines.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import { startDatabase, type SavedConnection } from "../connections/savedConnection.ts";
import type { MetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import type { MetaInfoState } from "../metaInfo/requests.ts";
import { createSavedItems } from "../savedItems.ts";
import type { Sessions } from "../sessions/sessions.ts";
import type { RowsObject } from "./objectText.ts";
import type { SeenSchema, SeenTableName } from "./requests.ts";
import { schemaExportProviders } from "./schema-export-providers/index.ts";
import { rowsKey, type ExportedFile, type RowCounts } from "./schema-export-providers/schemaExportProvider.ts";

/** The stored part of a choice. */
interface ChosenSchema extends Pick<SeenSchema, "connection" | "database" | "tables"> {
    id: string;
}

interface Followed {
    /** The connection as it is saved now. */
    connection: SavedConnection;
    stop: () => void;
    /** Aborts when another choice replaces this one. */
    over: AbortController;
    /** Identifies the reading of the schema whose files have been written. */
    stamp?: number;
    writtenAt?: number;
    failure?: string;
}

export interface AiWorkspace {
    state(): Promise<SeenSchema[]>;
    /** Calls the listener after each change until the returned function is called. */
    onChange(listener: () => void): () => void;
    choose(connection: string, database: string | undefined, tables: SeenTableName[] | null): Promise<void>;
    /** Returns all tables and views that the assistant may know about. If the database hasn't been read yet, it is read first. */
    objects(connection: SavedConnection, database: string | undefined, signal: AbortSignal): Promise<RowsObject[]>;
    /** Returns the folder with the files if the user has chosen any tables. */
    folderOf(connection: SavedConnection, database: string | undefined): Promise<string | undefined>;
}

interface Surroundings {
    userData: string;
    connections: Pick<ConnectionStore, "state" | "onChange">;
    metaInfo: Pick<MetaInfoStore, "watch" | "objects">;
    open: Sessions["open"];
    /** After this aborts, nothing more is written. */
    gone: AbortSignal;
}

/** If the server takes longer than this (in milliseconds), the numbers of rows are omitted. */
const countPatience = 30_000;

const keyOf = (connection: SavedConnection, database: string | undefined): string =>
    createHash("sha256")
        .update(JSON.stringify([connection.id, database ?? startDatabase(connection) ?? ""]))
        .digest("hex")
        .slice(0, 16);

/** Queries for engines where only the server knows a login's default database. */
const currentDatabase: Partial<Record<EngineId, string>> = {
    mssql: "select db_name()",
    mysql: "select ifnull(database(), '')",
    oracle: "select sys_context('USERENV', 'CURRENT_SCHEMA') from dual",
    pgsql: "select current_database()",
};

const hasRows = (object: { kind: string }): object is RowsObject => ["table", "view", "materialized view"].includes(object.kind);

const among = (tables: readonly SeenTableName[], objects: readonly RowsObject[]): RowsObject[] => {
    const keys = new Set(tables.map(({ schema, name }) => rowsKey(schema, name)));
    return objects.filter(({ schema, name }) => keys.has(rowsKey(schema, name)));
};

const titleOf = (connection: SavedConnection, database: string | undefined): string =>
    `${connection.name} (${[database ?? startDatabase(connection), engines[connection.engine].name].filter(Boolean).join(", ")})`;

/** Renames files from an earlier start, when the connection may have had another name. */
async function renameFiles(folder: string, title: string): Promise<void> {
    const file = join(folder, "overview.md");
    const text = await readFile(file, "utf8").catch(() => "");
    const renamed = text.replace(/^# .*/, () => `# ${title}`);
    if (renamed !== text) {
        await replaceFile(file, renamed);
    }
}

/** Writes the files that have changed, and deletes those that no longer belong there. */
async function writeFiles(folder: string, files: readonly ExportedFile[]): Promise<void> {
    await mkdir(join(folder, "tables"), { recursive: true });
    for (const { path, text } of files) {
        const file = join(folder, path);
        if ((await readFile(file, "utf8").catch(() => undefined)) !== text) {
            await replaceFile(file, text);
        }
    }
    const kept = new Set(files.map(({ path }) => path));
    const left = (await readdir(join(folder, "tables"))).filter((name) => !kept.has(`tables/${name}`));
    await Promise.all(left.map((name) => rm(join(folder, "tables", name), { force: true })));
}

/** The parts of database schemas that the user lets the assistant see, and the files in which it can read them. */
export function createAiWorkspace({ userData, connections, metaInfo, open, gone }: Surroundings): AiWorkspace {
    const chosen = createSavedItems<ChosenSchema>(join(userData, "assistantSchemas.json"), "schemas for the assistant");
    const home = join(userData, "assistantSchemas");
    const turns = createTurns();
    const followed = new Map<string, Followed>();
    const listeners = new Set<() => void>();
    const tell = (): void => listeners.forEach((listener) => listener());

    const knownObjects = ({ id }: SavedConnection, database: string | undefined, names: MetaInfoState["names"]): RowsObject[] =>
        metaInfo.objects(id, database, (names ?? []).filter(hasRows)).filter(hasRows);

    async function countRows(
        { id, engine }: SavedConnection,
        database: string | undefined,
        objects: RowsObject[],
        over: AbortSignal,
    ): Promise<RowCounts> {
        const signal = withTimeLimit(over, countPatience);
        try {
            const session = await open(id, database, signal);
            try {
                return await schemaExportProviders[engine].rowCounts((statement) => session.rows(statement, { signal }), objects);
            } finally {
                await session.close();
            }
        } catch {
            // The files are useful even without the numbers of rows.
            return new Map();
        }
    }

    async function write(entry: Followed, { id, database, tables }: ChosenSchema, names: MetaInfoState["names"]): Promise<void> {
        const over = AbortSignal.any([gone, entry.over.signal]);
        if (over.aborted) {
            return;
        }
        const objects = among(tables, knownObjects(entry.connection, database, names));
        const counts = await countRows(entry.connection, database, objects, over);
        if (over.aborted) {
            return;
        }
        try {
            const { files } = schemaExportProviders[entry.connection.engine];
            await writeFiles(join(home, id), files(titleOf(entry.connection, database), objects, counts));
            Object.assign(entry, { writtenAt: Date.now(), failure: undefined });
        } catch (error) {
            entry.failure = (error as Error).message;
        }
        tell();
    }

    function follow(connection: SavedConnection, schema: ChosenSchema, mayConnect: boolean): void {
        const { id, database } = schema;
        const entry: Followed = { connection, stop: () => {}, over: new AbortController() };
        followed.set(id, entry);
        let known: MetaInfoState["names"];
        entry.stop = metaInfo.watch(connection.id, database, mayConnect, ({ provenance, names = known }) => {
            known = names;
            // Until the server has answered, the files from the last start are kept.
            if (provenance?.source === "catalog" && provenance.stamp !== entry.stamp) {
                entry.stamp = provenance.stamp;
                void turns.take(id, () => write(entry, schema, known));
            }
        });
    }

    function unfollow(id: string): void {
        const entry = followed.get(id);
        entry?.stop();
        entry?.over.abort();
        followed.delete(id);
    }

    const removeFiles = (id: string): Promise<void> => turns.take(id, () => rm(join(home, id), { recursive: true, force: true }));

    /** Keeps files only for connections that are open to the assistant. */
    const reconcile = (): Promise<void> =>
        turns.take("", async () => {
            const { connections: saved } = await connections.state();
            for (const schema of await chosen.list()) {
                const connection = saved.find(({ id }) => id === schema.connection);
                if (connection?.assistant) {
                    const entry = followed.get(schema.id);
                    if (entry) {
                        entry.connection = connection;
                    } else {
                        follow(connection, schema, false);
                    }
                    const title = titleOf(connection, schema.database);
                    // Not awaited, since other files may have to be deleted while the server is still counting rows.
                    turns.take(schema.id, () => renameFiles(join(home, schema.id), title)).catch(console.error);
                } else {
                    unfollow(schema.id);
                    await removeFiles(schema.id);
                }
                if (!connection) {
                    await chosen.remove(schema.id);
                }
            }
            tell();
        });

    connections.onChange(() => void reconcile().catch(console.error));
    void reconcile().catch(console.error);

    async function readNames(
        { id, name }: SavedConnection,
        database: string | undefined,
        signal: AbortSignal,
    ): Promise<MetaInfoState["names"]> {
        let stop: (() => void) | undefined;
        try {
            return await new Promise((resolve, reject) => {
                signal.throwIfAborted();
                signal.addEventListener("abort", () => reject(signal.reason as Error), { once: true });
                let known: MetaInfoState["names"];
                let isFirst = true;
                stop = metaInfo.watch(id, database, true, ({ provenance, isReading, failure, names = known }) => {
                    known = names;
                    if (provenance?.source === "catalog" && !isReading) {
                        resolve(known);
                    } else if (!isFirst && !isReading && failure) {
                        reject(new Error(`${name} can't be read: ${failure.message}`));
                    }
                    // The first report may be an earlier failure, which is being retried now.
                    isFirst = false;
                });
            });
        } finally {
            stop?.();
        }
    }

    /** The caller may name the database that is the connection's default. */
    async function nameOf(connection: SavedConnection, database: string | undefined): Promise<string> {
        const known = database || startDatabase(connection);
        const question = currentDatabase[connection.engine];
        if (known || question === undefined) {
            return known ?? "";
        }
        const session = await open(connection.id);
        try {
            const [[name] = []] = await session.rows(question);
            return String(name);
        } finally {
            await session.close();
        }
    }

    /** Returns the user's choice for a database, whether or not the database is named. A choice survives changes to its connection. */
    async function choiceOf(connection: SavedConnection, database: string | undefined): Promise<ChosenSchema | undefined> {
        const own = (await chosen.list()).filter((one) => one.connection === connection.id);
        const same = own.find((one) => connection.engine === "sqlite" || (one.database ?? "") === (database ?? ""));
        if (same || own.length === 0) {
            return same;
        }
        // Only PostgreSQL distinguishes names by case on every system.
        const fold = (name: string): string => (connection.engine === "pgsql" ? name : name.toLowerCase());
        const name = fold(await nameOf(connection, database));
        for (const one of own) {
            if (fold(await nameOf(connection, one.database)) === name) {
                return one;
            }
        }
        return undefined;
    }

    return {
        async state() {
            return (await chosen.list()).map(({ id, connection, database, tables }) => {
                const { writtenAt, failure } = followed.get(id) ?? {};
                return { connection, database, tables, folder: join(home, id), writtenAt, failure };
            });
        },
        onChange(listener) {
            listeners.add(listener);
            return () => listeners.delete(listener);
        },
        choose: (id, database, tables) =>
            turns.take("", async () => {
                const connection = (await connections.state()).connections.find((one) => one.id === id);
                if (!connection) {
                    throw new Error("This connection is no longer saved. Choose another one.");
                }
                const key = (await choiceOf(connection, database))?.id ?? keyOf(connection, database);
                unfollow(key);
                if (tables === null) {
                    await chosen.remove(key);
                    await removeFiles(key);
                } else {
                    const schema = { id: key, connection: id, database, tables };
                    await chosen.save(schema);
                    if (connection.assistant) {
                        follow(connection, schema, true);
                    }
                }
                tell();
            }),
        async objects(connection, database, signal) {
            const names = await readNames(connection, database, signal);
            const objects = knownObjects(connection, database, names);
            const choice = await choiceOf(connection, database);
            return choice ? among(choice.tables, objects) : objects;
        },
        async folderOf(connection, database) {
            const choice = await choiceOf(connection, database);
            return choice && join(home, choice.id);
        },
    };
}
