import type { Statement } from "../../backend/sessions/engineSession.ts";
import {
    connectSession,
    forgetSession,
    ownWork,
    runEnded,
    runStatements,
    sessionOf,
    sessionRequests,
    type Session,
} from "./sessionStore.ts";

/** Names one execution for a part of the window that is no script. Whoever has it can cancel the execution and read its results. */
export const createExplorerExecutionId = (): string => ownWork + crypto.randomUUID();

interface Execution {
    connection: string;
    database?: string;
    /** From `createExplorerExecutionId`. One that is used again keeps its session. */
    id: string;
    /** Whether the statement may change nothing. */
    onlyReads?: boolean;
    signal?: AbortSignal;
}

/**
 * Runs one statement for another part of the window and settles when it is over: with its session, whose entries name the
 * results. They can be read until `endExecution`. Rejects with the server's words when it failed.
 */
export async function executeQueryV2(
    statement: string | Statement,
    { connection, database, id, onlyReads, signal }: Execution,
): Promise<Session> {
    signal?.throwIfAborted();
    const cancel = (): void => void cancelExecution(id);
    signal?.addEventListener("abort", cancel, { once: true });
    try {
        const isOpen = sessionOf(id).state.phase === "idle" || (await connectSession(id, connection, database, onlyReads));
        signal?.throwIfAborted();
        if (!isOpen) {
            throw new Error(sessionOf(id).state.why ?? "The connection could not be opened.");
        }
        await runStatements(id, [typeof statement === "string" ? { text: statement } : statement]);
        const session = await runEnded(id);
        signal?.throwIfAborted();
        const error = session.entries.find((entry) => entry.kind === "message" && entry.severity === "error");
        if (session.state.run?.failed) {
            throw new Error(error?.kind === "message" ? error.text : (session.state.why ?? "The query failed."));
        }
        return session;
    } finally {
        signal?.removeEventListener("abort", cancel);
    }
}

/** The back end frees the execution's session even where the server doesn't answer. */
export async function cancelExecution(id: string): Promise<void> {
    if (!(await sessionRequests.cancel(id))) {
        await sessionRequests.end(id, false);
    }
}

export const endExecution = forgetSession;
