import { isDeepStrictEqual } from "node:util";
import type { Handlers } from "../../desktop/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import { nameInSql } from "../../language/sqlNames.ts";
import type { AskRows } from "../catalogQuery.ts";
import { databaseOfTable, type Target } from "../connections/savedConnection.ts";
import { askBackendSession } from "../metaInfo/askSession.ts";
import { readTable } from "../metaInfo/tableReader.ts";
import type { MetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import { StatementError, type BackendSession } from "../sessions/backendSession.ts";
import type { Sessions } from "../sessions/sessions.ts";
import type { TablePlace } from "../table-explorer/requests.ts";
import { brokenUsers } from "./columnUsers.ts";
import { planDesignerSave } from "./designerSavePlan.ts";
import type { TableDesign } from "./designTypes.ts";
import type { PlanServer } from "./planServer.ts";
import { designOf, readDesign } from "./readDesign.ts";
import type { DesignSaved, TableDesignerRequests } from "./requests.ts";
import { runSteps, structureNumber } from "./runSteps.ts";

/** The time limit for all counts of a plan together, in milliseconds. */
const countingTime = 3000;
/** The time limit for reading a table after a save, in milliseconds. */
const readingTime = 60_000;

interface Surroundings {
    open: Sessions["open"];
    targetOf: (connection: string) => Promise<Target>;
    metaInfo: Pick<MetaInfoStore, "restructured">;
}

/** Most plans need nothing from the server, so a session is opened only for the first question. */
function createPlanServer(open: () => Promise<BackendSession>, signal: AbortSignal): PlanServer & { end: () => void } {
    let session: Promise<BackendSession> | undefined;
    let limit: Promise<"too late"> | undefined;
    let isLate = false;
    const opened = (): Promise<BackendSession> => (session ??= open());
    const end = (): void => {
        void session?.then(
            (own) => own.close(),
            () => {},
        );
        session = undefined;
    };
    return {
        end,
        ask: async (statement) => (await opened()).rows(statement, { signal, mostRows: Infinity }),
        async count(query) {
            if (isLate) {
                return undefined;
            }
            const counting = await opened();
            limit ??= new Promise((resolve) => setTimeout(resolve, countingTime, "too late").unref());
            const counted = counting.rows(query, { signal }).then((rows) => Number(rows[0]?.[0]));
            const found = await Promise.race([counted, limit]);
            if (found !== "too late") {
                return found;
            }
            // Not every engine can cancel the count, so the next question uses another session.
            counted.catch(() => {});
            isLate = true;
            end();
            return undefined;
        },
    };
}

/** Whether the table is no longer the one that the user changed. */
async function isOther(engine: EngineId, ask: AskRows, place: TablePlace, before: TableDesign | undefined, after: TableDesign) {
    const table = await readTable(engine, ask, before ? place : after);
    return before ? !table || !isDeepStrictEqual(designOf(table), before) : table !== undefined;
}

/** For a session that only runs Pelquin's own queries. */
const askReader = (engine: EngineId, session: BackendSession, signal: AbortSignal): AskRows =>
    askBackendSession(session, signal, engine === "pgsql" || engine === "mysql");

export function createTableDesigner({ open, targetOf, metaInfo }: Surroundings): Handlers<TableDesignerRequests> {
    /** `isReading` says that only Pelquin's own queries will run, so that MySQL may get several at once. */
    async function within<Result>(
        place: TablePlace,
        signal: AbortSignal,
        isReading: boolean,
        task: (session: BackendSession, engine: EngineId) => Promise<Result>,
    ): Promise<Result> {
        const { engine } = (await targetOf(place.connection)).connection;
        const session = await open(place.connection, databaseOfTable(engine, place), signal, { takesSeveral: isReading });
        try {
            return await task(session, engine);
        } finally {
            // There is no need to wait for its process to end.
            void session.close();
        }
    }

    /**
     * Saves need a session that runs what the user has designed, and MySQL must not take that for several statements. So it gets a second
     * one for reading, which is opened at the same time.
     */
    async function withReader<Result>(
        place: TablePlace,
        signal: AbortSignal,
        task: (session: BackendSession, reader: BackendSession, engine: EngineId) => Promise<Result>,
    ): Promise<Result> {
        const { engine } = (await targetOf(place.connection)).connection;
        if (engine !== "mysql") {
            return within(place, signal, false, (session) => task(session, session, engine));
        }
        const reading = open(place.connection, place.database, signal, { takesSeveral: true });
        reading.catch(() => {});
        try {
            return await within(place, signal, false, async (session) => task(session, await reading, engine));
        } finally {
            reading.then((reader) => reader.close()).catch(() => {});
        }
    }

    /**
     * If any view, trigger or check of a SQLite file has a text in double quotes, no column can be renamed, and no table rebuilt. Renaming a
     * column in a session that accepts such texts makes SQLite put them all in single quotes, even if the name stays the same.
     */
    async function rewriteQuotedTexts(session: BackendSession, { connection, name }: TablePlace, signal: AbortSignal): Promise<void> {
        const found = await session.rows({ text: "SELECT name FROM pragma_table_info(?) LIMIT 1", parameters: [name] });
        const [table, column] = [name, String(found[0]?.[0])].map((written) => nameInSql("sqlite", written));
        const rename = `ALTER TABLE ${table} RENAME COLUMN ${column} TO ${column}`;
        const why = await session.query(`BEGIN; ${rename}`).then(
            () => "",
            (error: Error) => error.message,
        );
        await session.query("ROLLBACK");
        if (/^error in .*should this be a string literal/s.test(why)) {
            const other = await open(connection, undefined, signal, { takesQuotedTexts: true });
            await other.query(rename).finally(() => void other.close());
        }
    }

    return {
        read: {
            lasting: ({ signal }, place) =>
                within(place, signal, true, (session, engine) => readDesign(engine, askReader(engine, session, signal), place)),
        },
        plan: {
            async lasting({ signal }, place, before, after) {
                const { engine } = (await targetOf(place.connection)).connection;
                const server = createPlanServer(
                    () => open(place.connection, databaseOfTable(engine, place), signal, { takesQuotedTexts: true }),
                    signal,
                );
                try {
                    const steps = await planDesignerSave(engine, before, after, server);
                    const breaks = before && steps.length > 0 ? await brokenUsers(engine, before, after, server.ask) : undefined;
                    return breaks === undefined ? steps : steps.with(0, { ...steps[0]!, breaks });
                } finally {
                    server.end();
                }
            },
        },
        save: {
            lasting: ({ signal, send }, place, before, after, shown) =>
                withReader(place, signal, async (session, reader, engine): Promise<DesignSaved> => {
                    async function readAnew(name: string): Promise<DesignSaved["read"]> {
                        const readBy = async (own: BackendSession): Promise<DesignSaved["read"]> => {
                            const ask = askReader(engine, own, AbortSignal.timeout(readingTime));
                            const table = await readTable(engine, ask, { ...place, name });
                            return table ? { design: designOf(table) } : {};
                        };
                        try {
                            return await readBy(reader);
                        } catch (error) {
                            if (!reader.isLost()) {
                                throw error;
                            }
                            // The server may have made the changes before the connection broke.
                            return within(place, AbortSignal.timeout(readingTime), true, readBy);
                        }
                    }
                    if (engine === "sqlite" && before && shown.some((sql) => / RENAME | DROP COLUMN /.test(sql))) {
                        await rewriteQuotedTexts(session, place, signal);
                    }
                    const structure = await structureNumber(session, engine);
                    if (await isOther(engine, askReader(engine, reader, signal), place, before, after)) {
                        return { is: "changed", read: await readAnew(before ? place.name : after.name) };
                    }
                    const ask: AskRows = (statement) => session.rows(statement, { signal });
                    // The losses and costs have already been shown, so nothing is counted.
                    const steps = await planDesignerSave(engine, before, after, { ask, count: async () => undefined });
                    const statements = steps.map(({ sql }) => sql);
                    // The texts of triggers may just have got other quotes.
                    const compared = (all: readonly string[]): string[] =>
                        engine === "sqlite" ? all.map((sql) => sql.replaceAll(/["'`[\]]/g, "")) : [...all];
                    if (!isDeepStrictEqual(compared(statements), compared(shown))) {
                        return { is: "changed", read: await readAnew(place.name) };
                    }
                    const refused = await runSteps(session, engine, steps, signal, (step) => void send(step), structure).finally(() =>
                        metaInfo.restructured(place.connection, databaseOfTable(engine, place)),
                    );
                    if (!refused) {
                        return { is: "saved", read: await readAnew(after.name) };
                    }
                    if (refused.isOutdated) {
                        return { is: "changed", read: await readAnew(place.name) };
                    }
                    const { error, done, step, isUnknown } = refused;
                    const { code, detail } = error as Partial<StatementError>;
                    const why = detail ? `${error.message.replace(/\.?$/, ".")} ${detail}` : error.message;
                    // If the save isn't one transaction, the table may already have its new name.
                    const old = before ? await readAnew(place.name) : undefined;
                    const now = old?.design ? old : await readAnew(after.name);
                    const isAllOrNothing = !step || steps.length === 1;
                    if (isUnknown && isAllOrNothing && now.design && !isDeepStrictEqual(now.design, before)) {
                        // The changes were made, and only the server's answer was lost.
                        return { is: "saved", read: now };
                    }
                    return {
                        is: "refused",
                        ...(step && { step }),
                        why,
                        ...(code && { code }),
                        done,
                        ...(isUnknown && step && { isUnknown }),
                        read: now,
                    };
                }),
        },
    };
}
