import type { EngineId } from "../../language/engines.ts";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { databaseOfTable, placeOf, type Target } from "../connections/savedConnection.ts";
import type { MetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import type { SchemaObject, Table } from "../metaInfo/schemaModel.ts";
import { askBackendSession } from "../metaInfo/askSession.ts";
import { readTable } from "../metaInfo/tableReader.ts";
import type { SchemaAnnotationStore } from "../schema-overview/schemaAnnotations.ts";
import { StatementError, type BackendSession } from "../sessions/backendSession.ts";
import type { ResultColumn } from "../sessions/engineSession.ts";
import { createKeptSessions } from "../sessions/keptSessions.ts";
import { inDatabase } from "../sessions/ownedSession.ts";
import type { Sessions } from "../sessions/sessions.ts";
import { explorerProviders } from "./explorerProviders.ts";
import { isOfSystem, knownObjects } from "./knownObjects.ts";
import type { KnownTable, OpenedTable } from "./openedTable.ts";
import { readableColumns } from "./readableColumns.ts";
import type { TablePlace } from "./requests.ts";
import { hiddenKey, tableShape } from "./tableShape.ts";

/** A session without queries for this long (ms) is closed. */
const idleTime = 5 * 60_000;

export interface TabTablesSurroundings {
    open: Sessions["open"];
    targetOf: (connection: string) => Promise<Target>;
    metaInfo: Pick<MetaInfoStore, "watch" | "objects" | "renew">;
    annotations: SchemaAnnotationStore;
}

/**
 * Each tab has one session for reading rows, one for what is shown with them, and one for counting all rows, which may take minutes. None
 * waits for the others.
 */
type Way = "rows" | "details" | "total";

interface ShownTable extends KnownTable {
    /** Where the connection led when the table's structure was read. */
    from: string;
}

/**
 * In milliseconds. SQL Server's readers wait for everybody who is changing the rows, maybe for another tab with an open transaction. Exports
 * have more time.
 */
const lockLimit = "SET LOCK_TIMEOUT 15000";
/** SQL Server's error after it has waited too long. */
const lockTimeout = "1222";
const lockedOut =
    "Another session has locked the table or its rows. It may be a tab whose transaction is still open. Refresh the table when that has ended.";

const keyOf = (...parts: unknown[]): string => JSON.stringify(parts);

/** The tables that tabs show, and the tabs' sessions. */
export class TabTables {
    private readonly surroundings: TabTablesSurroundings;
    /** By tab, purpose, connection and database. */
    private readonly sessions = createKeptSessions(idleTime);
    /** By tab and place. */
    private readonly tables = new Map<string, Promise<ShownTable>>();

    public constructor(surroundings: TabTablesSurroundings) {
        this.surroundings = surroundings;
    }

    /** Returns the table as the tab knows it. With `isNew`, its structure is read from the database again. */
    public async find(tab: string, place: TablePlace, signal: AbortSignal, isNew = false): Promise<ShownTable> {
        const { tables } = this;
        const key = keyOf(tab, place.connection, place.database, place.schema, place.name);
        const known = isNew ? undefined : await tables.get(key);
        // The table may have been reopened or forgotten since the rows of this request were read.
        const from = isNew ? [] : [known?.from, place.from].filter((led) => led !== undefined);
        if (from.length > 0) {
            const { connection } = inDatabase(await this.surroundings.targetOf(place.connection), place.database);
            const leadsTo = placeOf(connection);
            if (from.some((led) => led !== leadsTo)) {
                // The rows and changes in the tab belong to another database.
                throw new Error(
                    `${connection.name} has been edited and now leads to another database. Refresh to see that database's rows.`,
                );
            }
        }
        if (known) {
            return known;
        }
        const before = tables.get(key);
        const looking = this.look(tab, place, isNew, signal);
        if (before) {
            // Other requests use the previous structure until the new one has arrived.
            looking.then(
                () => tables.get(key) === before && tables.set(key, looking),
                () => {},
            );
        } else {
            tables.set(key, looking);
            looking.catch(() => tables.get(key) === looking && tables.delete(key));
        }
        return looking;
    }

    /** Runs a task with the table and the tab's session for this purpose. */
    public async within<Result>(
        tab: string,
        place: TablePlace,
        way: Way,
        signal: AbortSignal,
        task: (table: OpenedTable) => Promise<Result>,
    ): Promise<Result> {
        const { engine, shape } = await this.find(tab, place, signal);
        return this.withSession(tab, place, way, (session) => task({ session, engine, place, shape, signal }));
    }

    /** Forgets the tab's tables and closes its sessions. */
    public async end(tab: string): Promise<void> {
        const own = (key: string): boolean => (JSON.parse(key) as unknown[])[0] === tab;
        [...this.tables.keys()].filter(own).forEach((key) => this.tables.delete(key));
        await Promise.all(this.sessions.keys().filter(own).map(this.sessions.close));
    }

    /** Runs a task that only reads in the tab's session. */
    private async withSession<Result>(
        tab: string,
        place: TablePlace,
        way: Way,
        task: (session: BackendSession) => Promise<Result>,
    ): Promise<Result> {
        const { open, targetOf } = this.surroundings;
        const { connection } = place;
        const target = await targetOf(connection);
        const database = databaseOfTable(target.connection.engine, place);
        const key = keyOf(tab, way, target.connection, database);
        const openOwn = async (): Promise<BackendSession> => {
            const session = await open(connection, database);
            const { engine } = target.connection;
            const first = engine === "mssql" ? lockLimit : explorerProviders[engine].reads;
            try {
                await (first && session.query(first));
                return session;
            } catch (error) {
                await session.close();
                throw error;
            }
        };
        try {
            return await this.sessions.read(key, openOwn, task);
        } catch (error) {
            throw error instanceof StatementError && error.code === lockTimeout
                ? new StatementError({ severity: "error", text: lockedOut, code: lockTimeout })
                : error;
        }
    }

    private async look(tab: string, place: TablePlace, isNew: boolean, signal: AbortSignal): Promise<ShownTable> {
        const { targetOf, metaInfo, annotations } = this.surroundings;
        const { connection } = inDatabase(await targetOf(place.connection), place.database);
        const { engine } = connection;
        const [objects, { looseRelations }, shown] = await Promise.all([
            knownObjects(metaInfo, engine, place, signal).then((known) => {
                // The structure doesn't include the tables of extensions.
                const isKnown = known.some(({ schema, name }) => schema === place.schema && name === place.name);
                const isLeftOut = engine === "pgsql" && !isKnown && !isOfSystem(engine, place);
                return isNew || isLeftOut ? this.withFreshTable(tab, place, engine, known, signal) : known;
            }),
            annotations.read(place.connection, place.database),
            this.columnsOf(tab, place, engine, "*", signal).catch(async (error: Error) => {
                const names = error instanceof StatementError ? await this.readableIn(tab, place, engine, signal) : [];
                if (names.length === 0) {
                    throw error;
                }
                return this.columnsOf(tab, place, engine, names.join(", "), signal);
            }),
        ]);
        const hidden = hiddenKey(engine, place, shown, objects).map((name) => nameInSql(engine, name));
        const all = [...hidden, `${pathInSql(engine, place.schema, place.name)}.*`].join(", ");
        const columns =
            hidden.length === 0
                ? shown
                : await this.columnsOf(tab, place, engine, all, signal).catch((error: Error) => {
                      // If a key column no longer exists, the table has no key.
                      if (error instanceof StatementError) {
                          return shown;
                      }
                      throw error;
                  });
        return { from: placeOf(connection), engine, place, shape: tableShape(engine, place, columns, objects, looseRelations) };
    }

    /** The columns that the login may read. None if it can't read the table at all. */
    private async readableIn(tab: string, place: TablePlace, engine: EngineId, signal: AbortSignal): Promise<string[]> {
        const question = readableColumns[engine]?.(place);
        const rows = question
            ? await this.withSession(tab, place, "rows", (session) => session.rows(question, { signal })).catch(() => [])
            : [];
        return rows.map(([name]) => nameInSql(engine, String(name)));
    }

    /** Returns the columns of a query on the table. */
    private async columnsOf(
        tab: string,
        place: TablePlace,
        engine: EngineId,
        select: string,
        signal: AbortSignal,
    ): Promise<ResultColumn[]> {
        const from = pathInSql(engine, place.schema, place.name);
        // SQLite only reports an expression's type together with a value.
        const statement =
            engine === "sqlite" ? explorerProviders.sqlite.first({ select, from }, 1) : `SELECT ${select} FROM ${from} WHERE 1 = 0`;
        let columns: ResultColumn[] = [];
        await this.withSession(tab, place, "rows", (session) =>
            session.stream(
                statement,
                (_, described) => {
                    columns = described;
                },
                signal,
            ),
        );
        return columns;
    }

    /** Returns the known structure with this table's current state in the catalog, since other programs may have changed its key. */
    private async withFreshTable(
        tab: string,
        place: TablePlace,
        engine: EngineId,
        objects: readonly SchemaObject[],
        signal: AbortSignal,
    ): Promise<SchemaObject[]> {
        const isIt = (object: SchemaObject): boolean =>
            object.kind === "table" && object.schema === place.schema && object.name === place.name;
        const fresh = await this.withSession(tab, place, "details", async (session) => {
            try {
                return await readTable(engine, askBackendSession(session, signal, engine === "pgsql"), place);
            } catch (error) {
                if (error instanceof StatementError) {
                    return undefined;
                }
                throw error;
            } finally {
                if (engine === "mssql") {
                    // Reading the catalog has changed this setting.
                    await session.query(lockLimit);
                }
            }
        });
        if (fresh && !objects.some(isIt)) {
            // The complete structure couldn't be read.
            return [...objects, fresh];
        }
        return objects.map((object) =>
            fresh && isIt(object) ? { ...(object as Table), columns: fresh.columns, indexes: fresh.indexes } : object,
        );
    }
}
