import { createHash } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import { withTimeLimit } from "../../desktop/timeLimit.ts";
import { engines, type EngineId } from "../../language/engines.ts";
import { piecesOf } from "../../language/reader/index.ts";
import type { StatementIntent } from "../../language/statementIntent.ts";
import type { Target } from "../connections/savedConnection.ts";
import type { Processes } from "../processes/processes.ts";
import { openBackendSession, type BackendSession } from "../sessions/backendSession.ts";
import type { Cell, ResultColumn } from "../sessions/engineSession.ts";
import { createKeptSessions } from "../sessions/keptSessions.ts";
import { inDatabase } from "../sessions/ownedSession.ts";
import { explorerProviders } from "../table-explorer/explorerProviders.ts";
import { asName, type AssistantGate, type AssistantPlace } from "./assistantGate.ts";
import { readingTarget } from "./readingTarget.ts";
import type { ToolCall } from "./toolTable.ts";
import { unheldFunctions } from "./unheldFunctions.ts";

export interface AssistantRows {
    columns: Pick<ResultColumn, "name" | "type">[];
    rows: (string | null)[][];
    /** Whether there were more than the limit. */
    isCutOff: boolean;
    /** Rows that a change has touched. */
    changed: number;
}

export interface QueryPlace {
    connection: string;
    database?: string;
}

export interface QueryLimits {
    rows: number;
    seconds: number;
}

export interface AssistantQueries {
    /** Runs what is surely a mere query at once, and asks the user about everything else. */
    run(place: QueryPlace, text: string, limits: QueryLimits, call: ToolCall): Promise<AssistantRows>;
    /** For questions of our own to the catalog, in sessions that can't change anything. */
    within<Answer>(
        place: QueryPlace,
        call: ToolCall,
        work: (session: BackendSession, engine: EngineId) => Promise<Answer>,
    ): Promise<Answer>;
    end(): Promise<void>;
}

/** How long a session is kept between two questions (ms), and how long the rows of a change may be counted beforehand. */
const idleTime = 60_000;
const countPatience = 3000;
/** Agents ask several things at the same time: so many sessions work for one connection, so that a quick query waits for no slow one. */
const mostAtOnce = 4;
/** Of a value; a model has no use for more. */
const longestValue = 2000;

/** There the server itself refuses every change in a session that only reads. Elsewhere only a login can have it so. */
const refusesChanges = { pgsql: true, mysql: true, sqlite: true, mssql: false, oracle: false } satisfies Record<EngineId, boolean>;

export const placeOf = ({ connection: { id, name, assistant, engine, readOnly } }: Pick<Target, "connection">): AssistantPlace => ({
    id,
    name,
    assistant,
    engine,
    readOnly,
});

const shown = (value: Cell): string | null => {
    if (value === null) {
        return null;
    }
    if (typeof value !== "string") {
        return `0x${Buffer.from(value.subarray(0, 32)).toString("hex")}${value.length > 32 ? `… (${value.length} bytes)` : ""}`;
    }
    // Copied, or the short text would keep the whole one in memory.
    return value.length > longestValue
        ? `${Buffer.from(value.slice(0, longestValue), "utf16le").toString("utf16le")}… (${value.length} characters)`
        : value;
};

/** SQLite's files have one database, whatever a model calls it. */
const placedIn = (target: Target, database: string | undefined): Target =>
    target.connection.engine === "sqlite" ? target : inDatabase(target, database);

/** Says of a limit that has passed what a model can do about it. */
const inTime = (error: unknown, { seconds }: QueryLimits): Error =>
    (error as Error).name === "TimeoutError"
        ? Object.assign(new Error(`This took longer than ${seconds} s and was stopped. Ask for less, or give it more seconds.`), {
              name: "TimeoutError",
          })
        : (error as Error);

/** The rows were enough. */
class Enough extends Error {}

/** The first rows. A query is stopped then; a change has to go on to its end. */
async function readSome(
    session: BackendSession,
    text: string,
    limit: number,
    signal: AbortSignal,
    isQuery: boolean,
): Promise<AssistantRows> {
    const read: AssistantRows = { columns: [], rows: [], isCutOff: false, changed: 0 };
    try {
        const { changed } = await session.stream(
            text,
            (rows, columns) => {
                // A statement may give several results; the last one counts.
                if (read.columns !== columns) {
                    Object.assign(read, { columns, rows: [], isCutOff: false });
                }
                const room = limit - read.rows.length;
                read.rows.push(...rows.slice(0, room).map((row) => row.map(shown)));
                read.isCutOff ||= rows.length > room;
                if (read.isCutOff && isQuery) {
                    throw new Enough();
                }
            },
            signal,
        );
        read.changed = changed;
    } catch (error) {
        if (!(error instanceof Enough)) {
            throw error;
        }
    }
    return { ...read, columns: read.columns.map(({ name, type }) => ({ name, type })) };
}

interface Surroundings {
    processes: Processes;
    targetOf: (connection: string) => Promise<Target>;
    gate: AssistantGate;
    intentOf: (text: string, engine: EngineId) => Promise<StatementIntent>;
    /** Told after a change that the assistant has made. */
    restructured: (connection: string, database: string | undefined) => void;
}

export function createAssistantQueries({ processes, targetOf, gate, intentOf, restructured }: Surroundings): AssistantQueries {
    const reading = createKeptSessions(idleTime);
    /** How many questions each session has now. */
    const users = new Map<string, number>();
    /** A session belongs to all that leads to it: with another login, say, the next question gets another one. */
    async function inReading<Answer>(target: Target, work: (session: BackendSession) => Promise<Answer>): Promise<Answer> {
        const own = readingTarget(target);
        // A digest, since the target holds passwords.
        const key = createHash("sha256").update(JSON.stringify(own)).digest("hex");
        const usersOf = (slot: string): number => users.get(slot) ?? 0;
        const slot = Array.from({ length: mostAtOnce }, (_, at) => `${at} ${key}`).reduce((best, other) =>
            usersOf(other) < usersOf(best) ? other : best,
        );
        users.set(slot, usersOf(slot) + 1);
        try {
            return await reading.within(slot, () => openBackendSession(processes, own), work);
        } finally {
            users.set(slot, usersOf(slot) - 1);
        }
    }

    async function count(target: Target, text: string | undefined, signal: AbortSignal): Promise<number | undefined> {
        if (text === undefined) {
            return undefined;
        }
        try {
            const limit = withTimeLimit(signal, countPatience);
            const [[rows] = []] = await inReading(target, (session) => session.rows(text, { signal: limit }));
            return Number(rows);
        } catch {
            return undefined;
        }
    }

    /** Several statements change everything or nothing, as far as the server can take them back. */
    async function change(target: Target, text: string, limits: QueryLimits, signal: AbortSignal): Promise<AssistantRows> {
        const { engine } = target.connection;
        const { begin, commit, rollback } = explorerProviders[engine];
        const statements = piecesOf(text, engine).map((piece) => {
            if (piece.kind !== "statement" || piece.rows) {
                throw new Error(
                    `"${text.slice(piece.start, piece.end).slice(0, 60)}" is for a console, not for the server. Send plain statements.`,
                );
            }
            return text.slice(piece.start, piece.end);
        });
        const isAlone = statements.length === 1;
        const session = await openBackendSession(processes, target, signal);
        try {
            if (!isAlone && begin) {
                await session.query(begin);
            }
            let last: AssistantRows = { columns: [], rows: [], isCutOff: false, changed: 0 };
            let changed = 0;
            for (const statement of statements) {
                last = await readSome(session, statement, limits.rows, signal, false);
                changed += last.changed;
            }
            if (session.transaction() !== "none") {
                await session.query(commit);
            }
            return { ...last, changed };
        } catch (error) {
            if (session.transaction() !== "none") {
                await session.query(rollback).catch(() => {});
            }
            throw error;
        } finally {
            await session.close();
        }
    }

    return {
        async run(at, text, limits, call) {
            const target = placedIn(await targetOf(at.connection), at.database);
            const place = placeOf(target);
            const { name, engine, user, database, assistantUser } = target.connection;
            const kept = { text, database };
            const signal = withTimeLimit(call.signal, limits.seconds * 1000);
            const { isQuery, calls = [], countQuery, destroys } = await intentOf(text, engine);
            const isEnforced = refusesChanges[engine] || assistantUser !== undefined;
            let unheld: string[] = [];
            if (place.assistant && calls.length > 0) {
                try {
                    unheld = await inReading(target, (session) => unheldFunctions(session, calls, signal));
                } catch (error) {
                    if (isQuery) {
                        return gate.read(place, call, kept, () => Promise.reject(inTime(error, limits)));
                    }
                    unheld = calls;
                }
            }
            const isHeld = isEnforced && unheld.length === 0;
            if (isQuery && isHeld) {
                return gate.read(place, call, kept, async () => {
                    const answer = await inReading(target, (session) => readSome(session, text, limits.rows, signal, true)).catch(
                        (error: unknown) => Promise.reject(inTime(error, limits)),
                    );
                    return { answer, rows: answer.rows.length };
                });
            }
            const rows = place.assistant === "ask" && isHeld ? await count(target, countQuery, call.signal) : undefined;
            const what = isQuery
                ? { title: `Let the assistant run this on ${name}?`, button: "Run it" }
                : rows === undefined
                  ? { title: `Let the assistant change ${name}?`, button: "Run it" }
                  : {
                        title: `Let the assistant change ${rows} ${rows === 1 ? "row" : "rows"} of ${name}?`,
                        button: `Change ${rows} ${rows === 1 ? "row" : "rows"}`,
                    };
            const who = [database && `database ${asName(database)}`, user && `as ${user}`].filter(Boolean).join(", ");
            const why = !isQuery
                ? ""
                : isEnforced
                  ? ` Pelquin can't know that ${unheld.join(" and ").toLowerCase()} changes nothing.`
                  : ` ${engines[engine].name} has no sessions that only read, so Pelquin can't know that it changes nothing.`;
            const asked = {
                ...kept,
                ...what,
                where: `${name}${who && `, ${who}`}.${why} This very text runs:`,
                shown: text,
                isQuery,
                destroys,
            };
            return gate.change(place, call, asked, async () => {
                // The time that the user took isn't the statement's.
                const limit = withTimeLimit(call.signal, limits.seconds * 1000);
                try {
                    const answer = await change(target, text, limits, limit);
                    return { answer, rows: answer.changed || answer.rows.length };
                } catch (error) {
                    throw inTime(error, limits);
                } finally {
                    restructured(at.connection, at.database);
                }
            });
        },
        async within(at, call, work) {
            const target = placedIn(await targetOf(at.connection), at.database);
            return gate.read(placeOf(target), call, {}, async () => ({
                answer: await inReading(target, (session) => work(session, target.connection.engine)),
            }));
        },
        async end() {
            await Promise.race([Promise.all(reading.keys().map((key) => reading.close(key))), wait(1000)]);
        },
    };
}
