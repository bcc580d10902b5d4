import { setTimeout as wait } from "node:timers/promises";
import type { BackendSession } from "../sessions/backendSession.ts";

/** How long (ms) the clean-up may take before the session is ended without it. */
const farewellPatience = 3000;

/** An Oracle session that is reserved for one task. */
export interface OracleLease {
    session: BackendSession;
    /**
     * Disconnects the session from a debugger, rolls back uncommitted changes and ends it. Must be called whatever happens; further calls
     * do nothing.
     */
    giveBack(): Promise<void>;
}

export function buildLease(session: BackendSession): OracleLease {
    let givenBack: Promise<void> | undefined;
    async function leave(signal: AbortSignal): Promise<void> {
        // Fails if no debugger is connected.
        await session.query("begin dbms_debug_jdwp.disconnect; end;", { signal }).catch(() => {});
        await session.query("rollback", { signal });
    }
    async function end(): Promise<void> {
        const leaving = new AbortController();
        // If the session ends without this, the server cleans up by itself.
        await Promise.race([leave(leaving.signal).catch(() => {}), wait(farewellPatience)]);
        leaving.abort();
        await session.close();
    }
    return { session, giveBack: () => (givenBack ??= end()) };
}
