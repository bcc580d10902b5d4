import type { Statement } from "../../backend/sessions/engineSession.ts";
import { explainedFailure } from "../../backend/connections/refusals.ts";
import type { Failure } from "../../desktop/requests.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import {
    forgetSession,
    ownWork,
    runEnded,
    runStatements,
    sessionOf,
    sessionRequests,
    useSessionStore,
    type Session,
} from "./sessionStore.ts";

/**
 * Returns an id for an execution by a part of the window other than a script. It can be used to cancel the execution and to read its
 * results.
 */
export const createExplorerExecutionId = (): string => ownWork + crypto.randomUUID();

interface Execution {
    connection: string;
    database?: string;
    /** From `createExplorerExecutionId`. An id that is used again keeps its session. */
    id: string;
    /** Whether the session must be read-only. */
    onlyReads?: boolean;
    /** The query is stopped once a result has this many rows. */
    enoughRows?: number;
    signal?: AbortSignal;
}

/**
 * Runs one statement for a part of the window and settles when it has ended, with its session. The session's entries contain the ids of the
 * results, which can be read until `endExecution`. Rejects with the server's message if the statement failed, and with a failure that
 * `outageAfter` can judge if no session could be opened.
 */
export async function executeQueryV2(
    statement: string | Statement,
    { connection, database, id, onlyReads, enoughRows = Infinity, signal }: Execution,
): Promise<Session> {
    signal?.throwIfAborted();
    const cancel = (): void => void cancelExecution(id);
    signal?.addEventListener("abort", cancel, { once: true });
    const isEnough = ({ entries }: Session): boolean => entries.some((entry) => entry.kind === "result" && entry.rows >= enoughRows);
    const stopWatching = useSessionStore.subscribe(() => {
        const session = sessionOf(id);
        if (session.state.phase === "running" && isEnough(session)) {
            stopWatching();
            cancel();
        }
    });
    try {
        if (sessionOf(id).state.phase !== "idle") {
            await sessionRequests.connect(id, connection, database, onlyReads).catch((error: Error & Failure) => {
                signal?.throwIfAborted();
                const engine = connectionOf(connection)?.engine;
                throw engine ? explainedFailure(engine, error) : error;
            });
        }
        signal?.throwIfAborted();
        await runStatements(id, [typeof statement === "string" ? { text: statement } : statement]);
        const session = await runEnded(id);
        signal?.throwIfAborted();
        const error = session.entries.find((entry) => entry.kind === "message" && entry.severity === "error");
        if (session.state.run?.failed && !isEnough(session)) {
            throw error?.kind === "message"
                ? Object.assign(new Error(error.text), { code: error.code })
                : new Error(session.state.why ?? "The query failed.");
        }
        return session;
    } finally {
        stopWatching();
        signal?.removeEventListener("abort", cancel);
    }
}

/** Cancels an execution. If the server doesn't stop it in time, the session is ended. */
export async function cancelExecution(id: string): Promise<void> {
    if (!(await sessionRequests.cancel(id))) {
        await sessionRequests.end(id, false);
    }
}

export const endExecution = forgetSession;
