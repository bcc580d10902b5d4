import type { EngineId } from "../../language/engines.ts";
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import type { Handlers } from "../../desktop/requests.ts";
import { valueInParts } from "../binary-value/binaryParts.ts";
import { placeOf, type Target } from "../connections/savedConnection.ts";
import type { FileProcess } from "../files/fileProcess.ts";
import { wholePath } from "../files/folders.ts";
import type { MetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import type { MetaInfoState } from "../metaInfo/requests.ts";
import type { SchemaObject, Table } from "../metaInfo/schemaModel.ts";
import { readTable } from "../metaInfo/tableReader.ts";
import { doJob } from "../processes/job.ts";
import type { Processes } from "../processes/processes.ts";
import type { SchemaAnnotationStore } from "../schema-overview/schemaAnnotations.ts";
import type { Relation } from "../schema-overview/schemaAnnotationTypes.ts";
import { StatementError, type BackendSession } from "../sessions/backendSession.ts";
import type { ResultColumn } from "../sessions/engineSession.ts";
import { createKeptSessions } from "../sessions/keptSessions.ts";
import { inDatabase } from "../sessions/ownedSession.ts";
import type { Sessions } from "../sessions/sessions.ts";
import { changedTable, keyCondition } from "./changeGenerator/changeUtils.ts";
import { writtenEdits } from "./changeGenerator/index.ts";
import { declaredSrids, hasDeclaredSrids } from "./declaredSrids.ts";
import { explorerProviders } from "./explorerProviders.ts";
import { TableQueries } from "./pageQuery.ts";
import { readPage } from "./readPage.ts";
import { choicesOf, countRelated, labelsOf } from "./relatedRows.ts";
import type { TableExplorerRequests, TablePlace, TableShape } from "./requests.ts";
import { ChangeRun } from "./saveChanges.ts";
import { tableScript } from "./tableScripts.ts";
import { hiddenKey, tableShape } from "./tableShape.ts";
import { wholeValues } from "./wholeValues.ts";

/** A session that nobody has asked anything for so long (ms) is closed. */
const idleTime = 5 * 60_000;

interface Surroundings {
    processes: Processes;
    files: FileProcess;
    open: Sessions["open"];
    targetOf: (connection: string) => Promise<Target>;
    metaInfo: Pick<MetaInfoStore, "watch" | "objects" | "renew">;
    annotations: SchemaAnnotationStore;
}

/** What a table is, as far as its own questions need it. */
interface KnownTable {
    /** Where its connection led when it was looked at. */
    from: string;
    engine: EngineId;
    shape: TableShape;
}

const keyOf = (...parts: unknown[]): string => JSON.stringify(parts);

const isSameRelation = (one: Relation, other: Relation): boolean =>
    (["schema", "table", "columns", "targetSchema", "targetTable", "targetColumns"] as const).every(
        (part) => JSON.stringify(one[part]) === JSON.stringify(other[part]),
    );

export function createTableExplorer({
    processes,
    files,
    open,
    targetOf,
    metaInfo,
    annotations,
}: Surroundings): Handlers<TableExplorerRequests> {
    const sessions = createKeptSessions(idleTime);
    const tables = new Map<string, Promise<KnownTable>>();

    /** Works with the tab's own session. Counting goes another way than reading, since neither shall wait for the other. */
    const within = async <Result>(
        tab: string,
        { connection, database }: Pick<TablePlace, "connection" | "database">,
        way: "rows" | "counts",
        task: (session: BackendSession) => Promise<Result>,
    ): Promise<Result> =>
        sessions.within(keyOf(tab, way, (await targetOf(connection)).connection, database), () => open(connection, database), task);

    /** The database's whole structure, as soon as it is known; what an earlier start knew is good enough if it has the table. */
    function knownObjects({ connection, database, schema, name }: TablePlace, signal: AbortSignal): Promise<SchemaObject[]> {
        return new Promise((resolve, reject) => {
            let stop: (() => void) | undefined;
            let names: NonNullable<MetaInfoState["names"]> = [];
            const finish = (): void => {
                signal.removeEventListener("abort", cancel);
                // The first call comes before there is a way to stop.
                queueMicrotask(() => stop?.());
            };
            const cancel = (): void => {
                finish();
                reject(signal.reason as Error);
            };
            signal.addEventListener("abort", cancel);
            // What went wrong earlier says nothing: whoever watches has it tried again.
            let isTried = false;
            let isRenewed = false;
            stop = metaInfo.watch(connection, database, true, ({ provenance, isReading, failure, names: newest }) => {
                names = newest ?? names;
                const hasTable = names.some((object) => object.schema === schema && object.name === name);
                const isWhole = provenance?.source === "catalog" || provenance?.source === "last start";
                const isLast = !isReading && isTried && (failure !== undefined || isRenewed);
                if ((isWhole && hasTable) || isLast) {
                    finish();
                    resolve(metaInfo.objects(connection, database, names));
                } else if (provenance?.source === "catalog" && !isReading && !isRenewed) {
                    // Another program has made it since.
                    isRenewed = true;
                    queueMicrotask(() => metaInfo.renew(connection, database));
                }
                isTried = true;
            });
        });
    }

    /** The table as the catalog has it now, in the structure as far as that is known: other programs may have changed its key. */
    async function withFreshTable(
        tab: string,
        place: TablePlace,
        engine: EngineId,
        objects: readonly SchemaObject[],
        signal: AbortSignal,
    ): Promise<SchemaObject[]> {
        const isIt = (object: SchemaObject): boolean =>
            object.kind === "table" && object.schema === place.schema && object.name === place.name;
        const fresh = await within(tab, place, "counts", async (session) => {
            try {
                return await readTable(engine, (statement) => session.rows(statement, { signal }), place);
            } catch (error) {
                if (error instanceof StatementError) {
                    return undefined;
                }
                throw error;
            } finally {
                if (engine === "pgsql") {
                    // Reading has changed it, and people write names as their sessions understand them.
                    await session.query("RESET search_path; RESET lock_timeout");
                }
            }
        });
        return objects.map((object) =>
            fresh && isIt(object) ? { ...(object as Table), columns: fresh.columns, indexes: fresh.indexes } : object,
        );
    }

    async function look(tab: string, place: TablePlace, isNew: boolean, signal: AbortSignal): Promise<KnownTable> {
        const { connection } = await targetOf(place.connection);
        const { engine } = connection;
        const from = pathInSql(engine, place.schema, place.name);
        const columnsOf = async (select: string): Promise<ResultColumn[]> => {
            // SQLite tells what an expression gives by a value only.
            const statement =
                engine === "sqlite" ? explorerProviders.sqlite.first({ select, from }, 1) : `SELECT ${select} FROM ${from} WHERE 1 = 0`;
            let columns: ResultColumn[] = [];
            await within(tab, place, "rows", (session) =>
                session.stream(
                    statement,
                    (_, described) => {
                        columns = described;
                    },
                    signal,
                ),
            );
            return columns;
        };
        const [objects, { looseRelations }, shown] = await Promise.all([
            knownObjects(place, signal).then((known) => (isNew ? withFreshTable(tab, place, engine, known, signal) : known)),
            annotations.read(place.connection, place.database),
            columnsOf("*"),
        ]);
        const hidden = hiddenKey(engine, place, shown, objects).map((name) => nameInSql(engine, name));
        const columns =
            hidden.length === 0
                ? shown
                : await columnsOf([...hidden, `${from}.*`].join(", ")).catch((error: Error) => {
                      // A column that is gone leaves the table without a key.
                      if (error instanceof StatementError) {
                          return shown;
                      }
                      throw error;
                  });
        return { from: placeOf(connection), engine, shape: tableShape(engine, place, columns, objects, looseRelations) };
    }

    async function tableOf(tab: string, place: TablePlace, signal: AbortSignal, isNew = false): Promise<KnownTable> {
        const key = keyOf(tab, place.connection, place.database, place.schema, place.name);
        const known = isNew ? undefined : await tables.get(key);
        if (known) {
            const { connection } = await targetOf(place.connection);
            if (placeOf(connection) !== known.from) {
                // What was read and changed in the tab belongs to another database.
                throw new Error(
                    `${connection.name} has been changed and leads to another database now. Read the rows anew to see its own.`,
                );
            }
            return known;
        }
        const before = tables.get(key);
        const looking = look(tab, place, isNew, signal);
        if (before) {
            // Whoever reads rows meanwhile needn't wait.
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

    const changeRelations = (
        connection: string,
        database: string | undefined,
        change: (relations: Relation[]) => Relation[],
    ): Promise<void> =>
        annotations.change(connection, database, (before) => ({ ...before, looseRelations: change(before.looseRelations) }));

    return {
        shape: { lasting: async ({ signal }, tab, place, isNew) => (await tableOf(tab, place, signal, isNew)).shape },
        page: {
            async lasting({ signal }, tab, place, query, after, count) {
                const { engine, shape } = await tableOf(tab, place, signal);
                const queries = new TableQueries(engine, place, shape);
                return within(tab, place, "rows", (session) => readPage(session, queries, query, after, count, signal));
            },
        },
        count: {
            async lasting({ signal }, tab, place, query) {
                const { engine, shape } = await tableOf(tab, place, signal);
                const statement = new TableQueries(engine, place, shape).count(query);
                const [[count] = []] = await within(tab, place, "counts", (session) => session.rows(statement, { signal }));
                return Number(count);
            },
        },
        value: {
            async lasting({ signal }, tab, place, key, column) {
                const { engine, shape } = await tableOf(tab, place, signal);
                const [value] = await within(tab, place, "rows", (session) =>
                    wholeValues(session, engine, place, shape, [key], column, signal),
                );
                if (value === undefined) {
                    throw new Error("This row isn't there any more. Read the table anew.");
                }
                return value;
            },
        },
        values: {
            async lasting({ signal }, tab, place, keys, column) {
                const { engine, shape } = await tableOf(tab, place, signal);
                const values = await within(tab, place, "counts", (session) =>
                    wholeValues(session, engine, place, shape, keys, column, signal),
                );
                return values.map((value) => value ?? null);
            },
        },
        srids: {
            async lasting({ signal }, tab, place) {
                const { engine } = await tableOf(tab, place, signal);
                return hasDeclaredSrids(engine)
                    ? within(tab, place, "counts", (session) => declaredSrids(session, engine, place, signal))
                    : [];
            },
        },
        valueToFile: {
            async lasting({ signal, send }, tab, place, key, column, typed) {
                const { engine, shape } = await tableOf(tab, place, signal);
                const table = changedTable(engine, place, shape);
                const values = { parameters: [] };
                const where = (): string => keyCondition(table, key, (of, value) => explorerProviders[engine].value(of, value, values));
                const text = valueInParts(engine, table.path, nameInSql(engine, shape.columns[column]!.name), where);
                const file = wholePath(typed);
                if (await files.ask("look", file)) {
                    throw new Error(`${file} is there already.`);
                }
                const target = inDatabase(await targetOf(place.connection), place.database);
                const order = { target, statement: { text, ...values }, file };
                return doJob(processes, "valueFile", order, signal, (written) => void send(written));
            },
        },
        wholeQuery: {
            async lasting({ signal }, tab, place, query) {
                const { engine, shape } = await tableOf(tab, place, signal);
                return new TableQueries(engine, place, shape).all(query);
            },
        },
        labels: {
            async lasting({ signal }, tab, place, reference, values) {
                const { engine, shape } = await tableOf(tab, place, signal);
                return within(tab, place, "counts", (session) =>
                    labelsOf(session, engine, shape, shape.references[reference]!, values, signal),
                );
            },
        },
        choices: {
            async lasting({ signal }, tab, place, reference, typed) {
                const { engine, shape } = await tableOf(tab, place, signal);
                return within(tab, place, "counts", (session) =>
                    choicesOf(session, engine, shape, shape.references[reference]!, typed, signal),
                );
            },
        },
        related: {
            async lasting({ signal, send }, tab, place, row) {
                const { engine, shape } = await tableOf(tab, place, signal);
                await within(tab, place, "counts", (session) =>
                    countRelated(session, engine, shape, row, (count) => void send(count), signal),
                );
            },
        },
        written: {
            async lasting({ signal }, tab, place, edits) {
                const { engine, shape } = await tableOf(tab, place, signal);
                return writtenEdits(changedTable(engine, place, shape), edits);
            },
        },
        save: {
            async lasting({ signal, send }, tab, place, edits) {
                const { engine, shape } = await tableOf(tab, place, signal);
                const session = await open(place.connection, place.database, signal);
                try {
                    return await new ChangeRun(session, changedTable(engine, place, shape), files, signal).save(
                        edits,
                        (done) => void send(done),
                    );
                } finally {
                    await session.close();
                }
            },
        },
        script: {
            async lasting({ signal }, tab, place, kind) {
                const { engine, shape } = await tableOf(tab, place, signal);
                const objects = await knownObjects(place, signal);
                return within(tab, place, "rows", (session) => tableScript(kind, engine, place, shape, objects, session));
            },
        },
        addRelation: (connection, database, relation) =>
            changeRelations(connection, database, (relations) => [
                ...relations.filter((other) => !isSameRelation(other, relation)),
                relation,
            ]),
        removeRelation: (connection, database, relation) =>
            changeRelations(connection, database, (relations) => relations.filter((other) => !isSameRelation(other, relation))),
        async end(tab) {
            const own = (key: string): boolean => (JSON.parse(key) as unknown[])[0] === tab;
            [...tables.keys()].filter(own).forEach((key) => tables.delete(key));
            await Promise.all(sessions.keys().filter(own).map(sessions.close));
        },
    };
}
