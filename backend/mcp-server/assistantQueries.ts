import { createHash } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import { withTimeLimit } from "../../desktop/timeLimit.ts";
import { createTurns } from "../../desktop/turns.ts";
import { engines, type EngineId } from "../../language/engines.ts";
import type { ChangedTable, QueryCode } from "../../language/statementIntent.ts";
import { tunnelServers, type SavedConnection, type Target } from "../connections/savedConnection.ts";
import { counted } from "../counted.ts";
import { withoutValues } from "../mcp-audit/withoutValues.ts";
import type { Processes } from "../processes/processes.ts";
import { openBackendSession, type BackendSession } from "../sessions/backendSession.ts";
import type { Cell, ResultColumn, Statement } from "../sessions/engineSession.ts";
import { createKeptSessions } from "../sessions/keptSessions.ts";
import { inDatabase } from "../sessions/ownedSession.ts";
import { explorerProviders } from "../table-explorer/explorerProviders.ts";
import { asName, type AssistantGate, type AssistantPlace } from "./assistantGate.ts";
import { judges } from "./judges/index.ts";
import { secretVariable } from "./judges/mysqlSecrets.ts";
import { readingTarget } from "./readingTarget.ts";
import { runsAlong } from "./runsAlong.ts";
import type { StatementIntents } from "./statementIntents.ts";
import type { ToolCall } from "./toolTable.ts";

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
/** Of a value, and of a whole answer, in characters; a model has no use for more. */
const longestValue = 2000;
const longestAnswer = 400_000;

/** There the server itself refuses every change in a session that only reads. Elsewhere only a login can have it so. */
const refusesChanges = { pgsql: true, mysql: true, sqlite: true, mssql: false, oracle: false } satisfies Record<EngineId, boolean>;

/** What says nothing about where a change goes, and as whom. */
const besides = new Set<string>([
    "name",
    "production",
    "readOnly",
    "assistant",
    "assistantUser",
    "hasAssistantPassword",
    "hasPassword",
] satisfies (keyof SavedConnection)[]);

/** All else of a connection, as one text. */
export const leadsTo = (connection: SavedConnection): string =>
    JSON.stringify(
        Object.entries(connection)
            .filter(([field, value]) => !besides.has(field) && value !== undefined)
            .toSorted(),
    );

function factsOf({ engine, host, port, user, file, database, tunnel }: SavedConnection): string[] {
    if (engine === "sqlite") {
        return [file ?? ""];
    }
    const through = tunnelServers(tunnel).map((server) => `through ${server.host}`);
    const own = [`${host ?? "localhost"}${port === undefined ? "" : `:${port}`}`, ...through];
    return [...own, ...(database ? [`database ${asName(database)}`] : []), ...(user ? [`as ${user}`] : [])];
}

export function placeOf({ connection }: Pick<Target, "connection">): AssistantPlace {
    const { id, name, assistant, engine, readOnly, production } = connection;
    return { id, name, assistant, engine, readOnly, isProduction: production, facts: factsOf(connection), target: leadsTo(connection) };
}

const shown = (value: Cell, longest: number): string | null => {
    if (value === null) {
        return null;
    }
    if (typeof value !== "string") {
        return `0x${Buffer.from(value.subarray(0, 32)).toString("hex")}${value.length > 32 ? `… (${value.length} bytes)` : ""}`;
    }
    if (value.length <= longest) {
        return value;
    }
    // Copied, or the short text would keep the whole one in memory. A character may be two units.
    const start = value.slice(0, /[\uD800-\uDBFF]/.test(value.charAt(longest - 1)) ? longest - 1 : longest);
    return `${Buffer.from(start, "utf16le").toString("utf16le")}… (${value.length} characters)`;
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

/** Waits no longer than the signal lets it: a session may still be on its way to a server that doesn't answer. */
function until<Answer>(signal: AbortSignal, work: Promise<Answer>): Promise<Answer> {
    return new Promise((resolve, reject) => {
        const leave = (): void => reject(signal.reason as Error);
        signal.addEventListener("abort", leave, { once: true });
        work.then(resolve, reject).finally(() => signal.removeEventListener("abort", leave));
    });
}

/** The rows were enough. */
class Enough extends Error {}

/** The first rows. A query is stopped then; a change has to go on to its end. */
async function readSome(
    session: BackendSession,
    statement: string | Statement,
    limit: number,
    signal: AbortSignal,
    isQuery: boolean,
): Promise<AssistantRows> {
    const read: AssistantRows = { columns: [], rows: [], isCutOff: false, changed: 0 };
    let room = longestAnswer;
    try {
        const { changed } = await session.stream(
            statement,
            (rows, columns) => {
                // A statement may give several results; the last one counts.
                if (read.columns !== columns) {
                    Object.assign(read, { columns, rows: [], isCutOff: false });
                    room = longestAnswer;
                }
                const longest = Math.min(longestValue, Math.ceil(longestAnswer / columns.length));
                for (const row of rows) {
                    if (read.rows.length === limit || (room <= 0 && read.rows.length > 0)) {
                        read.isCutOff = true;
                        break;
                    }
                    const cells = row.map((value) => shown(value, longest));
                    room -= cells.reduce((sum, cell) => sum + (cell?.length ?? 0) + 3, 0);
                    read.rows.push(cells);
                }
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
    intents: StatementIntents;
    /** Told after a change that the assistant has made. */
    restructured: (connection: string, database: string | undefined) => void;
}

/** What the server tells by itself may have passwords in it, as users' rights do. */
const withoutPasswords = ({ rows, ...answer }: AssistantRows, engine: EngineId): AssistantRows => ({
    ...answer,
    rows: rows.map((row) =>
        row.map((cell, at) =>
            cell !== null && row[at - 1] === secretVariable
                ? "…"
                : cell !== null && /identified|password|:\/\//i.test(cell)
                  ? withoutValues(cell, engine, "passwords")
                  : cell,
        ),
    ),
});

/** A session belongs to all that leads to it: with another login, say, the next question gets another one. A digest, since there are passwords. */
const keyOf = (target: Target): string => createHash("sha256").update(JSON.stringify(target)).digest("hex");

/** MySQL and Oracle commit what was done before such a statement, even if it fails itself. */
const commitsFirst = /^\s*(?:create|alter|drop|truncate|rename|grant|revoke|comment|analyze)\b/i;

/** A model that hears only of the failure would do it all again. */
const withKept = (error: Error, kept: number, all: number): Error =>
    kept === 0
        ? error
        : Object.assign(
              new Error(
                  `${error.message}\n${kept === 1 ? "Statement 1" : `Statements 1 to ${kept}`} of ${all} had run before that and can't be taken back. Don't run ${kept === 1 ? "it" : "them"} again.`,
              ),
              { name: error.name, code: (error as NodeJS.ErrnoException).code },
          );

export function createAssistantQueries({ processes, targetOf, gate, intents, restructured }: Surroundings): AssistantQueries {
    const kept = createKeptSessions(idleTime);
    const turns = createTurns();
    /** How many questions each session has now. */
    const users = new Map<string, number>();

    async function inReading<Answer>(target: Target, work: (session: BackendSession) => Promise<Answer>): Promise<Answer> {
        const own = readingTarget(target);
        const key = keyOf(own);
        const usersOf = (slot: string): number => users.get(slot) ?? 0;
        const slot = Array.from({ length: mostAtOnce }, (_, at) => `${at} ${key}`).reduce((best, other) =>
            usersOf(other) < usersOf(best) ? other : best,
        );
        users.set(slot, usersOf(slot) + 1);
        try {
            return await kept.within(slot, () => openBackendSession(processes, own), work);
        } finally {
            users.set(slot, usersOf(slot) - 1);
        }
    }

    /** PostgreSQL understands a query as a view, which it makes and takes back at once. Only the judge gets such a session. */
    async function inJudging<Answer>(target: Target, work: (session: BackendSession) => Promise<Answer>): Promise<Answer> {
        if (target.connection.engine !== "pgsql") {
            return inReading(target, work);
        }
        const reading = readingTarget(target);
        const own: Target = { ...reading, onlyQueries: false, connection: { ...reading.connection, readOnly: false } };
        const key = keyOf(own);
        // The first session for reading opens at the same time, so that a query doesn't wait for one after the other.
        kept.within(
            `0 ${keyOf(reading)}`,
            () => openBackendSession(processes, reading),
            async () => {},
        ).catch(() => {});
        return turns.take(key, () => kept.within(key, () => openBackendSession(processes, own), work));
    }

    /** Why a query has to be asked about; nothing for one that runs unasked. */
    async function reasonsAgainst(target: Target, query: QueryCode, signal: AbortSignal): Promise<string[]> {
        const { engine, assistantUser } = target.connection;
        if (!refusesChanges[engine] && assistantUser === undefined) {
            return [`${engines[engine].name} has no read-only sessions, so Pelquin can't be sure that it changes nothing.`];
        }
        return inJudging(target, (session) => judges[engine](query, { session, namesIn: intents.namesIn, signal }));
    }

    async function count(target: Target, query: QueryCode | undefined, given: AbortSignal): Promise<number | undefined> {
        if (!query) {
            return undefined;
        }
        try {
            const signal = withTimeLimit(given, countPatience);
            if ((await until(signal, reasonsAgainst(target, query, signal))).length > 0) {
                return undefined;
            }
            const [[rows] = []] = await until(
                signal,
                inReading(target, (session) => session.rows(query.statement, { signal })),
            );
            return Number(rows);
        } catch {
            return undefined;
        }
    }

    /** What else happens, for the user to know before they allow a change. */
    async function sideEffects(target: Target, changes: readonly ChangedTable[] = [], given: AbortSignal): Promise<string[]> {
        if (changes.length === 0) {
            return [];
        }
        const signal = withTimeLimit(given, countPatience);
        try {
            return await until(
                signal,
                inReading(target, (session) => runsAlong(session, target.connection.engine, changes, signal)),
            );
        } catch {
            return ["Pelquin could not find out whether triggers run along."];
        }
    }

    /** Several statements change everything or nothing, as far as the server can take them back. */
    async function change(
        target: Target,
        statements: readonly string[],
        limits: QueryLimits,
        isQuery: boolean,
        signal: AbortSignal,
    ): Promise<AssistantRows> {
        const { engine } = target.connection;
        const { begin, commit, rollback } = explorerProviders[engine];
        const session = await openBackendSession(processes, target, signal).catch((error: unknown) => {
            throw inTime(error, limits);
        });
        /** How many statements the server has committed, and how many have succeeded. */
        let kept = 0;
        let done = 0;
        try {
            if (engine === "pgsql") {
                // As the user has read the quotes.
                await session.query("set standard_conforming_strings = on", { signal });
            }
            let last: AssistantRows = { columns: [], rows: [], isCutOff: false, changed: 0 };
            let changed = 0;
            for (const text of statements) {
                // Some statements end a transaction.
                if (statements.length > 1 && begin && session.transaction() === "none") {
                    await session.query(begin);
                }
                // With parameters, even none, PostgreSQL takes a single statement only.
                const statement = engine === "pgsql" ? { text, parameters: [] } : text;
                last = await readSome(session, statement, limits.rows, signal, isQuery);
                changed += last.changed;
                done++;
                if (session.transaction() === "none" && !/^\s*rollback\b/i.test(text)) {
                    kept = done;
                }
            }
            if (session.transaction() !== "none") {
                await session.query(commit);
            }
            return { ...last, changed };
        } catch (error) {
            if (session.transaction() !== "none") {
                await session.query(rollback).catch(() => {});
            } else if ((engine === "mysql" || engine === "oracle") && commitsFirst.test(statements[done] ?? "")) {
                kept = done;
            }
            throw withKept(inTime(error, limits), kept, statements.length);
        } finally {
            await session.close();
        }
    }

    return {
        async run(at, text, limits, call) {
            const saved = await targetOf(at.connection);
            const target = placedIn(saved, at.database);
            const place = { ...placeOf(target), target: leadsTo(saved.connection) };
            const { name, engine, database } = target.connection;
            const signal = withTimeLimit(call.signal, limits.seconds * 1000);
            if (!place.assistant) {
                return gate.read(place, call, { text, database }, () => Promise.reject(new Error("It isn't open.")));
            }
            const { statements, problem, query, count: countQuery, destroys, changes } = await intents.intentOf(text, engine);
            const recorded = { text: statements.join(";\n") || text, database };
            if (problem !== undefined) {
                return gate.read(place, call, recorded, () => Promise.reject(new Error(problem)));
            }
            let reasons: string[] = [];
            if (query) {
                try {
                    reasons = await until(signal, reasonsAgainst(target, query, signal));
                } catch (error) {
                    return gate.read(place, call, recorded, () => Promise.reject(inTime(error, limits)));
                }
            }
            if (query && reasons.length === 0) {
                return gate.read(place, call, recorded, async () => {
                    try {
                        const read = await until(
                            signal,
                            inReading(target, (session) => readSome(session, query.statement, limits.rows, signal, true)),
                        );
                        const answer = query.isShow ? withoutPasswords(read, engine) : read;
                        return { answer, rows: answer.rows.length };
                    } catch (error) {
                        throw inTime(error, limits);
                    }
                });
            }
            const mayAsk = place.assistant === "ask" && !place.readOnly;
            const [rows, along] = mayAsk
                ? await Promise.all([count(target, countQuery, call.signal), sideEffects(target, changes, call.signal)])
                : [undefined, []];
            const what = query
                ? { title: `Let the assistant run this on ${name}?`, button: "Run it" }
                : rows === undefined
                  ? { title: `Let the assistant change ${name}?`, button: "Run it" }
                  : { title: `Let the assistant change ${counted(rows)} of ${name}?`, button: `Change ${counted(rows)}` };
            const asked = {
                ...recorded,
                ...what,
                where: [...reasons, ...along].join(" "),
                shown: statements,
                isQuery: query !== undefined,
                destroys,
            };
            return gate.change(place, call, asked, async () => {
                // The time that the user took isn't the statement's.
                const limit = withTimeLimit(call.signal, limits.seconds * 1000);
                try {
                    // Where functions may change something, they all have to run.
                    const isMereQuery = query !== undefined && !refusesChanges[engine];
                    const answer = await change(target, statements, limits, isMereQuery, limit);
                    return { answer, rows: query ? answer.rows.length : answer.changed };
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
            await Promise.race([Promise.all(kept.keys().map((key) => kept.close(key))), wait(1000)]);
        },
    };
}
