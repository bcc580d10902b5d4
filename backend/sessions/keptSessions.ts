import { StatementError, type BackendSession } from "./backendSession.ts";
import type { Sessions } from "./sessions.ts";

interface Kept {
    session: Promise<BackendSession>;
    opened?: BackendSession;
    users: number;
    idle?: NodeJS.Timeout;
}

/** Sessions that an area keeps between its questions, by keys of its own. */
export interface KeptSessions {
    /** Works with the key's session, which is opened if there is none. */
    within<Result>(
        key: string,
        connection: string,
        database: string | undefined,
        task: (session: BackendSession) => Promise<Result>,
    ): Promise<Result>;
    close(key: string): Promise<void>;
    keys(): string[];
}

/** What the server refuses it does in good order. After anything else the next question gets a new session. */
const isLost = (error: unknown): boolean =>
    !(error instanceof StatementError) && (error as Error).name !== "AbortError" && (error as Error).name !== "TimeoutError";

/** A session that nobody has asked anything for `idleTime` (ms) is closed. */
export function createKeptSessions(open: Sessions["open"], idleTime: number): KeptSessions {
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

    return {
        close,
        keys: () => [...sessions.keys()],
        async within(key, connection, database, task) {
            if (sessions.get(key)?.opened?.isLost()) {
                // It ended while nobody asked it anything.
                void close(key);
            }
            const kept: Kept = sessions.get(key) ?? { session: open(connection, database), users: 0 };
            sessions.set(key, kept);
            clearTimeout(kept.idle);
            kept.users++;
            try {
                kept.opened = await kept.session;
                return await task(kept.opened);
            } catch (error) {
                if (isLost(error) && sessions.get(key) === kept) {
                    void close(key);
                }
                throw error;
            } finally {
                kept.users--;
                if (kept.users === 0 && sessions.get(key) === kept) {
                    kept.idle = setTimeout(() => void close(key), idleTime).unref();
                }
            }
        },
    };
}
