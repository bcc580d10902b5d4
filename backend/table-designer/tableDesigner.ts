import { isDeepStrictEqual } from "node:util";
import type { Handlers } from "../../desktop/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import type { Target } from "../connections/savedConnection.ts";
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
import type { DesignSaved, ReadDesign, TableDesignerRequests } from "./requests.ts";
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

const asker =
    (session: BackendSession, signal: AbortSignal): AskRows =>
    (statement) =>
        session.rows(statement, { signal, mostRows: Infinity });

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
        ask: async (statement) => asker(await opened(), signal)(statement),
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

export function createTableDesigner({ open, targetOf, metaInfo }: Surroundings): Handlers<TableDesignerRequests> {
    async function within<Result>(
        place: TablePlace,
        signal: AbortSignal,
        task: (session: BackendSession, engine: EngineId) => Promise<Result>,
    ): Promise<Result> {
        const { engine } = (await targetOf(place.connection)).connection;
        const session = await open(place.connection, place.database, signal);
        try {
            return await task(session, engine);
        } finally {
            // There is no need to wait for its process to end.
            void session.close();
        }
    }

    return {
        read: {
            lasting: ({ signal }, place) => within(place, signal, (session, engine) => readDesign(engine, asker(session, signal), place)),
        },
        plan: {
            async lasting({ signal }, place, before, after) {
                const { engine } = (await targetOf(place.connection)).connection;
                const server = createPlanServer(() => open(place.connection, place.database, signal), signal);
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
                within(place, signal, async (session, engine): Promise<DesignSaved> => {
                    const ask = asker(session, signal);
                    async function readAnew(name: string): Promise<ReadDesign> {
                        const readBy = (own: BackendSession): Promise<ReadDesign> =>
                            readDesign(engine, asker(own, AbortSignal.timeout(readingTime)), { ...place, name });
                        try {
                            return await readBy(session);
                        } catch (error) {
                            if (!session.isLost()) {
                                throw error;
                            }
                            // The server may have made the changes before the connection broke.
                            return within(place, AbortSignal.timeout(readingTime), readBy);
                        }
                    }
                    const structure = await structureNumber(session, engine);
                    if (await isOther(engine, ask, place, before, after)) {
                        return { is: "changed", read: await readAnew(before ? place.name : after.name) };
                    }
                    if (engine === "pgsql") {
                        // The catalog is read without a search path, but users write names as they would in their own sessions.
                        await session.query("RESET search_path");
                    }
                    // The losses and costs have already been shown, so nothing is counted.
                    const steps = await planDesignerSave(engine, before, after, { ask, count: async () => undefined });
                    const statements = steps.map(({ sql }) => sql);
                    if (!isDeepStrictEqual(statements, shown)) {
                        return { is: "changed", read: await readAnew(place.name) };
                    }
                    const refused = await runSteps(session, engine, steps, signal, (step) => void send(step), structure).finally(() =>
                        metaInfo.restructured(place.connection, place.database),
                    );
                    if (!refused) {
                        return { is: "saved", read: await readAnew(after.name) };
                    }
                    if (refused.isOutdated) {
                        return { is: "changed", read: await readAnew(place.name) };
                    }
                    const { error, done, step, isUnknown } = refused;
                    const { code, detail } = error as Partial<StatementError>;
                    const why = [error.message, detail].filter(Boolean).join(" ");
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
