import { setTimeout as wait } from "node:timers/promises";
import type { BackendSession } from "../sessions/backendSession.ts";

/** For all that is to be left in order (ms); then the session ends without it. */
const farewellPatience = 3000;

/** A session of Oracle's that somebody has for one work. */
export interface OracleLease {
    session: BackendSession;
    /**
     * Frees the session from a debugger, takes back what wasn't committed and ends it. Whoever has the lease does so whatever
     * happens; a second time does nothing.
     */
    giveBack(): Promise<void>;
}

export function buildLease(session: BackendSession): OracleLease {
    let givenBack: Promise<void> | undefined;
    async function leave(signal: AbortSignal): Promise<void> {
        // It fails where no debugger is connected.
        await session.query("begin dbms_debug_jdwp.disconnect; end;", { signal }).catch(() => {});
        await session.query("rollback", { signal });
    }
    async function end(): Promise<void> {
        const leaving = new AbortController();
        // What a session leaves that just ends, the server takes back itself.
        await Promise.race([leave(leaving.signal).catch(() => {}), wait(farewellPatience)]);
        leaving.abort();
        await session.close();
    }
    return { session, giveBack: () => (givenBack ??= end()) };
}
