/*
 * Wraps an engine's session so that its owner can keep one object while the session behind it is
 * replaced. Ordinary statements and queries about the state pass through to the inner session. A
 * statement that names a database opens a second session there, and the first one is closed once
 * the second is ready. The opening function is shared between both steps, and it also decides
 * whose loss is reported.
 */
import type { Target } from "../connections/savedConnection.ts";
import type { EngineSession, OpenSession, Sink, Statement, TransactionState } from "./engineSession.ts";
import { openEngineSession } from "./openEngineSession.ts";

/**
 * A session that can switch to another database when a script asks for it. If the server can't do that, a new session replaces the old one.
 */
class MovableSession implements EngineSession {
    /**
     * Changes only after a successful move, so the next move starts from settings that worked.
     */
    #target: Target;
    #session: EngineSession;
    readonly #open: (target: Target) => Promise<EngineSession>;

    public constructor(target: Target, session: EngineSession, open: (target: Target) => Promise<EngineSession>) {
        this.#target = target;
        this.#session = session;
        this.#open = open;
    }

    public get server(): string {
        return this.#session.server;
    }

    public get number(): string {
        return this.#session.number;
    }

    public run(statement: Statement, sink: Sink): Promise<boolean> {
        return statement.database === undefined ? this.#session.run(statement, sink) : this.#move(statement.database, sink);
    }

    public ping(): Promise<void> {
        return this.#session.ping();
    }

    public cancel(): void {
        this.#session.cancel();
    }

    public transaction(): TransactionState {
        return this.#session.transaction();
    }

    public database(): string | undefined {
        return this.#session.database();
    }

    public close(): Promise<void> {
        return this.#session.close();
    }

    /**
     * Returns false, with the reason in the sink, if the session stays where it is.
     */
    async #move(database: string, sink: Sink): Promise<boolean> {
        // Closing the old session would roll back its open transaction.
        if (this.transaction() !== "none") {
            const text = `The session can't switch to ${database} while its transaction is open. Commit it or roll it back first.`;
            sink.message({ severity: "error", text });
            return false;
        }
        const target = { ...this.#target, connection: { ...this.#target.connection, database } };
        const before = this.#session;
        try {
            // The old session is still open here, so a failure leaves it usable and `database()`
            // below still names its database.
            this.#session = await this.#open(target);
        } catch (error) {
            const { message } = error as Error;
            sink.message({ severity: "error", text: message, detail: `The session is still in ${this.database()}.` });
            return false;
        }
        this.#target = target;
        // The new session is in use already, so trouble with closing the old one must not fail the
        // move.
        await before.close().catch(() => {});
        sink.message({ severity: "info", text: `Connected to ${database}. The following statements run there.` });
        return true;
    }
}

export const openMovableSession: OpenSession = async (target, onLost) => {
    /** The session in use. If another one ends, nobody is told. */
    let current: object | undefined;
    const open = async (place: Target): Promise<EngineSession> => {
        const own = {};
        // During the first opening there is no other session, so its loss is reported at once. In
        // later openings, the old session stays current until the new one is open.
        current ??= own;
        const session = await openEngineSession(place, (why) => current === own && onLost(why));
        // From here on, the end of the old session, which `#move` closes next, is not reported.
        current = own;
        return session;
    };
    return new MovableSession(target, await open(target), open);
};
