import { UnsentError, type BackendSession } from "./backendSession.ts";

interface Kept {
    session: Promise<BackendSession>;
    opened?: BackendSession;
    users: number;
    idle?: NodeJS.Timeout;
}

/** Sessions that stay open between queries, by any key. */
export interface KeptSessions {
    /** Runs a task in the session of this key, and calls `open` first if there is none. */
    within<Result>(key: string, open: () => Promise<BackendSession>, task: (session: BackendSession) => Promise<Result>): Promise<Result>;
    /** The same for a task that only reads: if the session turns out to be dead, the task runs in a new one. */
    read: KeptSessions["within"];
    /** Settles when the session of this key has answered, and fails if it was lost. Never opens a session. */
    ping(key: string): Promise<void>;
    close(key: string): Promise<void>;
    keys(): string[];
}

/** A session that doesn't answer a ping for this long (ms) is lost. */
const pingPatience = 30_000;

/** Closes each session after `idleTime` (ms) without a query. */
export function createKeptSessions(idleTime: number): KeptSessions {
    const sessions = new Map<string, Kept>();

    async function close(key: string): Promise<void> {
        const kept = sessions.get(key);
        sessions.delete(key);
        clearTimeout(kept?.idle);
        await kept?.session.then(
            (session) => session.close(),
            () => {},
        );
    }

    async function within<Result>(
        key: string,
        open: () => Promise<BackendSession>,
        task: (session: BackendSession) => Promise<Result>,
    ): Promise<Result> {
        if (sessions.get(key)?.opened?.isLost()) {
            // The session ended while it was idle.
            void close(key);
        }
        const kept: Kept = sessions.get(key) ?? { session: open(), users: 0 };
        sessions.set(key, kept);
        clearTimeout(kept.idle);
        kept.users++;
        try {
            kept.opened = await kept.session;
            return await task(kept.opened);
        } finally {
            kept.users--;
            const isLost = kept.opened?.isLost() ?? true;
            if (isLost && sessions.get(key) === kept) {
                void close(key);
            } else if (kept.users === 0 && sessions.get(key) === kept) {
                kept.idle = setTimeout(() => void close(key), idleTime).unref();
            }
        }
    }

    return {
        close,
        keys: () => [...sessions.keys()],
        async ping(key) {
            // A failure to open the session is reported to the task that needs it.
            const session = await sessions.get(key)?.session.catch(() => undefined);
            if (session) {
                // Without a limit, a dead connection would block all later queries, and the session would never be replaced.
                await session.rows("select 1", { signal: AbortSignal.timeout(pingPatience) });
            }
        },
        within,
        read: (key, open, task) =>
            within(key, open, task).catch((error: unknown) => {
                if (error instanceof UnsentError) {
                    return within(key, open, task);
                }
                throw error;
            }),
    };
}
