import type { AskRows } from "../../catalogQuery.ts";
import type { EngineId } from "../../../language/engines.ts";
import type { Target } from "../../connections/savedConnection.ts";
import { askSession } from "../../metaInfo/askSession.ts";
import type { EngineSession } from "../../sessions/engineSession.ts";
import type { ImportTarget } from "../importTypes.ts";
import { createHearing, inTime, type Hear } from "./answers.ts";
import type { RowWriter } from "./rowWriter.ts";
import { TableTransaction, type Remains } from "./tableTransaction.ts";

/** What a writer is built from. */
export interface WriterSession<Session extends EngineSession> {
    session: Session;
    /** For calls of the session's own functions that wait for the server. */
    hear: Hear;
    ask: AskRows;
    transaction: TableTransaction;
    /** The number of rows that the server reports as written so far. */
    changedRows: () => number;
}

/** The parts of a writer that differ by engine. */
export interface WriterParts extends Pick<RowWriter, "add" | "take" | "refersToItself" | "passedOver"> {
    /** Called before the commit. Returns sentences for the user about the table. */
    finish?: () => Promise<string[]>;
}

/** Thrown when an import couldn't begin. */
export class NotBegun extends Error {
    readonly remains: Remains | undefined;
    constructor(cause: Error, remains?: Remains) {
        super(cause.message, { cause });
        this.remains = remains;
    }
}

/** How long opening another session may take after a cancel (ms). */
const longestOpening = 5000;
/** How long another session may take to undo an import after a cancel (ms). It may have to wait for a lock. */
const longestElsewhere = 15_000;
/** How long closing a session may take (ms). */
const longestClose = 1000;

/** Queries that return a row if the server is working for the session with this number, and not waiting for its next message. */
const isAtWork: Partial<Record<EngineId, (session: string) => string>> = {
    pgsql: (session) =>
        `select 1 from pg_stat_activity where pid = ${session} and state = 'active' and wait_event is distinct from 'ClientRead'`,
    mysql: (session) => `select 1 from information_schema.processlist where id = ${session} and info is not null`,
};

/**
 * Opens a session for a writer. If the writer can't be created, everything done so far is undone. When `signal` aborts, the server is asked
 * to stop what it is doing, even while it waits for a lock.
 */
export async function openWriter<Session extends EngineSession>(
    target: ImportTarget,
    signal: AbortSignal,
    open: (target: Target, onLost: () => void) => Promise<Session>,
    make: (parts: WriterSession<Session>) => Promise<WriterParts>,
): Promise<RowWriter> {
    const opening = open(target.target, () => {});
    const session = await inTime(signal, opening, 0).catch((error: unknown) => {
        opening.then(
            (late) => late.close(),
            () => {},
        );
        throw error;
    });
    const cancel = (): void => session.cancel();
    signal.addEventListener("abort", cancel);
    let unreachable: Error | undefined;
    /** Runs a task in another session. Rejects if the server can't be reached. */
    async function elsewhere<Result>(task: (ask: AskRows) => Promise<Result>): Promise<Result> {
        if (unreachable) {
            throw unreachable;
        }
        const other = await inTime(
            signal,
            open(target.target, () => {}),
            longestOpening,
        ).catch((error: Error) => {
            unreachable = error;
            throw error;
        });
        try {
            return await inTime(signal, task(askSession(other)), longestElsewhere);
        } finally {
            void other.close().catch(() => {});
        }
    }
    const hear = createHearing(signal, () => {
        const asked = isAtWork[target.target.connection.engine]?.(session.number);
        return elsewhere(async (ask) => asked === undefined || (await ask({ text: asked })).length > 0).catch(() => false);
    });
    let changed = 0;
    const askServer = askSession(session, (rows) => {
        changed += rows;
    });
    const ask: AskRows = (statement) => hear(() => askServer(statement));
    const transaction = new TableTransaction(target, ask);
    /** A commit or a rollback isn't cancelled halfway. */
    const heedNoCancel = (): void => signal.removeEventListener("abort", cancel);
    async function undo(): Promise<Remains> {
        heedNoCancel();
        try {
            return await transaction.undo();
        } catch {
            return elsewhere((ask) => transaction.undoFrom(ask)).catch((error: Error) => transaction.remains(error));
        }
    }
    async function close(): Promise<void> {
        heedNoCancel();
        // Everything has been committed or undone by now, so nobody needs to wait for a silent server.
        await inTime(AbortSignal.abort(), session.close(), longestClose);
    }
    try {
        signal.throwIfAborted();
        const { finish, ...parts } = await make({ session, hear, ask, transaction, changedRows: () => changed });
        return {
            ...parts,
            isLasting: transaction.lastingRows !== undefined,
            async commit() {
                const notes = (await finish?.()) ?? [];
                heedNoCancel();
                signal.throwIfAborted();
                await transaction.commit();
                return notes;
            },
            undo,
            close,
        };
    } catch (error) {
        const remains = await undo();
        await close().catch(() => {});
        throw new NotBegun(error as Error, remains);
    }
}
