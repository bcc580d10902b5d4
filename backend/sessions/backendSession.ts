import { setTimeout as wait } from "node:timers/promises";
import { createTurns } from "../../desktop/turns.ts";
import type { Target } from "../connections/savedConnection.ts";
import type { Processes } from "../processes/processes.ts";
import type { Cell, Message, QueryResult, ResultColumn, Statement, TransactionState } from "./engineSession.ts";
import type { SessionReport } from "./protocol.ts";
import { openSessionProcess } from "./sessionProcess.ts";

/** How long a cancelled statement may take to stop (ms) before the session is ended. */
const cancelPatience = 5000;

/** How long `close` may take (ms). A distant server may take longer to stop a statement; that continues in the background. */
const closePatience = 1000;

/** How many rows `query` holds in memory by default. */
const usualRows = 100_000;
/** The most content that `query` holds in memory, in UTF-16 units and bytes. */
const mostContent = 200_000_000;

/** The server's error for a statement that failed. */
export class StatementError extends Error {
    override readonly name = "StatementError";
    readonly code: string | undefined;
    readonly detail: string | undefined;
    readonly place: Message["place"];
    constructor({ text, code, detail, place }: Message) {
        super(text);
        this.code = code;
        this.detail = detail;
        this.place = place;
    }
}

/** The session ended before the server got the statement, so it can be sent in a new one. */
export class UnsentError extends Error {
    override readonly name = "UnsentError";
}

export interface QueryAnswer {
    results: QueryResult[];
    /** Rows that the statement changed. */
    changed: number;
    messages: Message[];
}

interface QueryOptions {
    /** Stops the statement. The session stays usable if the engine stops the statement within 5 s. */
    signal?: AbortSignal;
    /** If there are more rows, the query fails; it never returns only some of them. */
    mostRows?: number;
    /** Receives the server's messages, also those of a statement that fails or is stopped. */
    onMessage?: (message: Message) => void;
}

/** Receives the rows of a statement block by block. The next block waits until the returned promise has settled. */
export type TakeRows = (rows: Cell[][], columns: ResultColumn[]) => void | Promise<void>;

/**
 * A session for a part of the back end, separate from those of the tabs. Statements run one after the other. One that fails rejects with a
 * `StatementError`, and one that is cancelled while it waits is never sent.
 */
export interface BackendSession {
    server: string;
    /** The state after the last statement. */
    transaction: () => TransactionState;
    /** Whether the session has ended, so that every statement would fail. */
    isLost: () => boolean;
    /** Returns everything that one statement produces, in memory. */
    query(statement: string | Statement, options?: QueryOptions): Promise<QueryAnswer>;
    /** Returns the rows of the first result. */
    rows(statement: string | Statement, options?: QueryOptions): Promise<Cell[][]>;
    /** Passes on any number of rows, block by block, without holding them all in memory. */
    stream(
        statement: string | Statement,
        take: TakeRows,
        signal?: AbortSignal,
        onMessage?: QueryOptions["onMessage"],
    ): Promise<Omit<QueryAnswer, "results">>;
    close(): Promise<void>;
}

interface Running {
    take: (report: SessionReport) => void;
    reject: (error: Error) => void;
}

/**
 * `signal` only cancels the opening. To cancel a statement, pass a signal with the statement: then the server stops it and the session
 * stays usable.
 */
export async function openBackendSession(processes: Processes, target: Target, signal?: AbortSignal): Promise<BackendSession> {
    let running: Running | undefined;
    let lost: Error | undefined;
    /** Whether the caller has closed the session. Its statements are no longer needed then. */
    let isClosed = false;
    let transaction: TransactionState = "none";
    const lose = (why: string, wasIdle = false): void => {
        lost ??= new Error(why);
        running?.reject(wasIdle && !isClosed ? new UnsentError(why) : lost);
    };
    const own = await openSessionProcess(processes, target, { report: (report) => running?.take(report), lost: lose }, signal);
    const turns = createTurns();

    async function run(
        statement: string | Statement,
        take: TakeRows,
        signal?: AbortSignal,
        onMessage?: QueryOptions["onMessage"],
    ): Promise<Omit<QueryAnswer, "results">> {
        signal?.throwIfAborted();
        if (lost) {
            throw isClosed ? lost : new UnsentError(lost.message);
        }
        const messages: Message[] = [];
        let changed = 0;
        let columns: ResultColumn[] = [];
        let taken = Promise.resolve();
        let takeFailure: unknown;
        const cancel = async (): Promise<void> => {
            own.order({ do: "cancel" });
            const hasStopped = await Promise.race([
                answered.then(
                    () => true,
                    () => true,
                ),
                wait(cancelPatience, false),
            ]);
            if (!hasStopped && running === asked) {
                lose("The session had to be ended: its statement could not be stopped.");
                own.kill();
            }
        };
        const takeNext = async (before: Promise<void>, rows: Cell[][], columns: ResultColumn[]): Promise<void> => {
            await before;
            if (takeFailure === undefined) {
                try {
                    await take(rows, columns);
                } catch (error) {
                    takeFailure = error ?? new Error("The rows could not be taken.");
                    void cancel();
                }
            }
            own.order({ do: "more" });
        };
        let asked: Running | undefined;
        const answered = new Promise<boolean>((resolve, reject) => {
            asked = {
                reject,
                take(report) {
                    switch (report.is) {
                        case "columns":
                            ({ columns } = report);
                            taken = takeNext(taken, [], columns);
                            break;
                        case "block":
                            taken = takeNext(taken, report.rows, columns);
                            break;
                        case "told":
                            messages.push(report.message);
                            onMessage?.(report.message);
                            break;
                        case "changed":
                            changed += report.rows;
                            break;
                        case "answered":
                            ({ transaction } = report.standing);
                            resolve(report.succeeded);
                            break;
                        default:
                    }
                },
            };
        });
        running = asked;
        signal?.addEventListener("abort", cancel);
        own.order({ do: "query", statement: typeof statement === "string" ? { text: statement } : statement });
        try {
            const succeeded = await answered;
            await taken;
            // If the server finished the statement in spite of the cancel, it has succeeded, and its changes stay.
            if (takeFailure !== undefined || !succeeded) {
                const error = messages.find(({ severity }) => severity === "error");
                throw new StatementError(error ?? { severity: "error", text: "The statement failed without a reason." });
            }
            return { changed, messages };
        } catch (error) {
            // The reason for stopping is more useful than the error that followed.
            throw takeFailure ?? (signal?.aborted ? signal.reason : error);
        } finally {
            running = undefined;
            signal?.removeEventListener("abort", cancel);
        }
    }

    /** Runs statements one after the other. A statement that is cancelled while it waits rejects immediately. */
    function inTurn<Answer>(signal: AbortSignal | undefined, statement: () => Promise<Answer>): Promise<Answer> {
        return new Promise((resolve, reject) => {
            const leave = (): void => reject(signal!.reason as Error);
            signal?.addEventListener("abort", leave);
            const begin = (): Promise<Answer> => {
                signal?.removeEventListener("abort", leave);
                return statement();
            };
            turns.take("", begin).then(resolve, reject);
        });
    }

    const session: BackendSession = {
        server: own.opened.server,
        transaction: () => transaction,
        isLost: () => lost !== undefined,
        stream: (statement, take, signal, onMessage) => inTurn(signal, () => run(statement, take, signal, onMessage)),
        async query(statement, { signal, mostRows = usualRows, onMessage } = {}) {
            const results: QueryResult[] = [];
            let count = 0;
            let content = 0;
            const answer = await session.stream(
                statement,
                (rows, columns) => {
                    if (results.at(-1)?.columns !== columns) {
                        results.push({ columns, rows: [] });
                    }
                    count += rows.length;
                    for (const row of rows) {
                        content += row.reduce((sum, value) => sum + (value?.length ?? 0), 0);
                        results.at(-1)!.rows.push(row);
                    }
                    if (count > mostRows || content > mostContent) {
                        const limit = count > mostRows ? `${mostRows} rows` : `${mostContent / 1e6} million characters`;
                        throw new Error(`The result has more than ${limit}. Ask for fewer.`);
                    }
                },
                signal,
                onMessage,
            );
            return { ...answer, results };
        },
        rows: async (statement, options) => (await session.query(statement, options)).results[0]?.rows ?? [],
        async close() {
            isClosed ||= lost === undefined;
            lose("The session was closed.");
            await Promise.race([own.end(), wait(closePatience, undefined, { ref: false })]);
        },
    };
    return session;
}
