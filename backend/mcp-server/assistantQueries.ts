import { createHash } from "node:crypto";
import { setTimeout as wait } from "node:timers/promises";
import { withTimeLimit } from "../../desktop/timeLimit.ts";
import { createTurns } from "../../desktop/turns.ts";
import { engines, type EngineId } from "../../language/engines.ts";
import type { ChangedTable, QueryCode } from "../../language/statementIntent.ts";
import { startDatabase, startSetting, tunnelServers, type SavedConnection, type Target } from "../connections/savedConnection.ts";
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
    /** Whether there were more rows than the limit. */
    isCutOff: boolean;
    /** The number of rows that a change has affected. */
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
    /** Runs a statement immediately if it is certain to be a plain query. For everything else, asks the user first. */
    run(place: QueryPlace, text: string, limits: QueryLimits, call: ToolCall): Promise<AssistantRows>;
    /** For Pelquin's own catalog queries, in sessions that can't change anything. */
    within<Answer>(
        place: QueryPlace,
        call: ToolCall,
        work: (session: BackendSession, engine: EngineId) => Promise<Answer>,
    ): Promise<Answer>;
    end(): Promise<void>;
}

/** How long an idle session is kept, and how long to count the rows of a change before the user is asked, both in milliseconds. */
const idleTime = 60_000;
const countPatience = 3000;
/**
 * Agents send several requests at once. Up to this many sessions are open for one connection, so that quick queries don't wait for slow
 * ones.
 */
const mostAtOnce = 4;
/** The longest value and the longest answer, in characters. A model has no use for more. */
const longestValue = 2000;
const longestAnswer = 400_000;

/** Whether the server itself refuses every change in a read-only session. In the other engines, only the login's rights can do that. */
const refusesChanges = { pgsql: true, mysql: true, sqlite: true, mssql: false, oracle: false } satisfies Record<EngineId, boolean>;

/** Properties that don't affect which database a change reaches, or with which login. */
const besides = new Set<string>([
    "name",
    "production",
    "readOnly",
    "assistant",
    "assistantUser",
    "hasAssistantPassword",
    "hasPassword",
] satisfies (keyof SavedConnection)[]);

/** Returns all other properties of a connection as one text. */
export const leadsTo = (connection: SavedConnection): string =>
    JSON.stringify(
        Object.entries(connection)
            .filter(([field, value]) => !besides.has(field) && value !== undefined)
            .toSorted(),
    );

function factsOf({ engine, host, port, user, file, database, schema, tunnel }: SavedConnection): string[] {
    if (engine === "sqlite") {
        return [file ?? ""];
    }
    const through = tunnelServers(tunnel).map((server) => `through ${server.host}`);
    const own = [`${host ?? "localhost"}${port === undefined ? "" : `:${port}`}`, ...through];
    const places = Object.entries({ database, schema }).flatMap(([what, name]) => (name ? `${what} ${asName(name)}` : []));
    return [...own, ...places, ...(user ? [`as ${user}`] : [])];
}

/** `database` is the one that a tool works on, if it isn't the connection's own. */
export function placeOf({ connection }: Pick<Target, "connection">, database?: string): AssistantPlace {
    const { id, name, assistant, engine, readOnly, production } = connection;
    const facts = factsOf({ ...connection, ...(database && { [startSetting(engine)]: database }) });
    return { id, name, assistant, engine, readOnly, isProduction: production, facts, target: leadsTo(connection) };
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
    // Copied, because a slice would keep the complete text in memory. A character may consist of two units.
    const start = value.slice(0, /[\uD800-\uDBFF]/.test(value.charAt(longest - 1)) ? longest - 1 : longest);
    return `${Buffer.from(start, "utf16le").toString("utf16le")}… (${value.length} characters)`;
};

/** A SQLite file has only one database, whatever name a model uses. */
const placedIn = (target: Target, database: string | undefined): Target =>
    target.connection.engine === "sqlite" ? target : inDatabase(target, database);

/** If a time limit has passed, returns an error that tells the model what to do about it. */
const inTime = (error: unknown, { seconds }: QueryLimits): Error =>
    (error as Error).name === "TimeoutError"
        ? Object.assign(new Error(`This took longer than ${seconds} s and was stopped. Ask for less, or allow more seconds.`), {
              name: "TimeoutError",
          })
        : (error as Error);

/** Stops waiting when the signal aborts, even if a session is still connecting to a server that doesn't answer. */
function until<Answer>(signal: AbortSignal, work: Promise<Answer>): Promise<Answer> {
    return new Promise((resolve, reject) => {
        const leave = (): void => reject(signal.reason as Error);
        signal.addEventListener("abort", leave, { once: true });
        work.then(resolve, reject).finally(() => signal.removeEventListener("abort", leave));
    });
}

/** Thrown to stop a query once enough rows have been read. */
class Enough extends Error {}

/** Reads the first rows. A query is then stopped, but a change must run to its end. */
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
                // A statement may return several results. The last one counts.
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
    /** Called after the assistant has made a change. */
    restructured: (connection: string, database: string | undefined) => void;
}

/** Removes passwords from the server's own descriptions, such as those of users' rights. */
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

/**
 * Returns a key for everything that determines a session, so that another login, for example, gets another session. Hashed, because it
 * includes passwords.
 */
const keyOf = (target: Target): string => createHash("sha256").update(JSON.stringify(target)).digest("hex");

/** MySQL and Oracle commit earlier changes before such a statement, even if the statement itself fails. */
const commitsFirst = /^\s*(?:create|alter|drop|truncate|rename|grant|revoke|comment|analyze)\b/i;

/** Adds what has been committed. Otherwise the model would repeat all statements after a failure. */
const withKept = (error: Error, kept: number, all: number): Error =>
    kept === 0
        ? error
        : Object.assign(
              new Error(
                  `${error.message}\n${kept === 1 ? "Statement 1" : `Statements 1 to ${kept}`} of ${all} had already run and can't be undone. Don't run ${kept === 1 ? "it" : "them"} again.`,
              ),
              { name: error.name, code: (error as NodeJS.ErrnoException).code },
          );

export function createAssistantQueries({ processes, targetOf, gate, intents, restructured }: Surroundings): AssistantQueries {
    const kept = createKeptSessions(idleTime);
    const turns = createTurns();
    /** The number of requests that each session is handling. */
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
            return await kept.read(slot, () => openBackendSession(processes, own), work);
        } finally {
            users.set(slot, usersOf(slot) - 1);
        }
    }

    /**
     * PostgreSQL checks a query by creating a view from it, which is rolled back immediately. Only the judge gets a session that allows
     * this.
     */
    async function inJudging<Answer>(target: Target, work: (session: BackendSession) => Promise<Answer>): Promise<Answer> {
        if (target.connection.engine !== "pgsql") {
            return inReading(target, work);
        }
        const reading = readingTarget(target);
        const own: Target = { ...reading, onlyQueries: false, connection: { ...reading.connection, readOnly: false } };
        const key = keyOf(own);
        // The first session for reading opens at the same time, so that a query doesn't have to wait for the two in turn.
        kept.within(
            `0 ${keyOf(reading)}`,
            () => openBackendSession(processes, reading),
            async () => {},
        ).catch(() => {});
        return turns.take(key, () => kept.read(key, () => openBackendSession(processes, own), work));
    }

    /** Returns the reasons why the user must be asked about a query; none if it may run without asking. */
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

    /** Returns the side effects that the user should know about before allowing a change. */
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
            return ["Pelquin couldn't find out whether this starts any triggers."];
        }
    }

    /** Runs several statements all or none, as far as the server can roll them back. */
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
        /** How many statements have been committed, and how many have succeeded. */
        let kept = 0;
        let done = 0;
        try {
            if (engine === "pgsql") {
                // The server must read quotes and backslashes as the user did.
                await session.query("set standard_conforming_strings = on", { signal });
            }
            let last: AssistantRows = { columns: [], rows: [], isCutOff: false, changed: 0 };
            let changed = 0;
            for (const text of statements) {
                // An earlier statement may have ended the transaction.
                if (statements.length > 1 && begin && session.transaction() === "none") {
                    await session.query(begin);
                }
                // With a list of parameters, even an empty one, PostgreSQL accepts only a single statement.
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
            const place = placeOf(saved, at.database);
            const { name, engine } = target.connection;
            const database = startDatabase(target.connection);
            const signal = withTimeLimit(call.signal, limits.seconds * 1000);
            if (!place.assistant) {
                return gate.read(place, call, { text, database }, () => Promise.reject(new Error("It isn't open.")));
            }
            const { statements, problem, query, doubt, count: countQuery, destroys, changes } = await intents.intentOf(text, engine);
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
            const what =
                query || (doubt !== undefined && !destroys)
                    ? { title: `Let the assistant run this on ${name}?`, button: "Run it" }
                    : rows === undefined
                      ? { title: `Let the assistant change ${name}?`, button: "Run it" }
                      : { title: `Let the assistant change ${counted(rows)} of ${name}?`, button: `Change ${counted(rows)}` };
            const asked = {
                ...recorded,
                ...what,
                why: doubt ?? reasons.join(" "),
                where: along.join(" "),
                shown: statements,
                isQuery: query !== undefined,
                destroys,
            };
            return gate.change(place, call, asked, async () => {
                // The time that the user took to decide doesn't count.
                const limit = withTimeLimit(call.signal, limits.seconds * 1000);
                try {
                    // If functions may change something, the query must run to its end.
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
