import type { BackendSession } from "./backendSession.ts";
import type { Sessions } from "./sessions.ts";

/**
 * A session whose opening alone is broken off when `signal` aborts. At work it must end in good order, else a server may go on with
 * the last statement: pass the signal with each.
 */
export async function openForWork(
    open: Sessions["open"],
    connection: string,
    database: string | undefined,
    signal: AbortSignal,
): Promise<BackendSession> {
    const opening = new AbortController();
    const giveUp = (): void => opening.abort(signal.reason);
    signal.addEventListener("abort", giveUp);
    try {
        return await open(connection, database, opening.signal);
    } finally {
        signal.removeEventListener("abort", giveUp);
    }
}
