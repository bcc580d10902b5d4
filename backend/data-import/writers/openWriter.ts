import type { AskRows } from "../../catalogQuery.ts";
import type { Target } from "../../connections/savedConnection.ts";
import { askSession } from "../../metaInfo/askSession.ts";
import type { EngineSession } from "../../sessions/engineSession.ts";
import type { ImportTarget } from "../importTypes.ts";
import type { RowWriter } from "./rowWriter.ts";
import { TableTransaction, type Remains } from "./tableTransaction.ts";

/** What a writer is built from. */
export interface WriterSession<Session extends EngineSession> {
    session: Session;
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
    const session = await open(target.target, () => {});
    const cancel = (): void => session.cancel();
    signal.addEventListener("abort", cancel);
    let changed = 0;
    const ask = askSession(session, (rows) => {
        changed += rows;
    });
    const transaction = new TableTransaction(target, ask);
    /** A commit or a rollback isn't cancelled halfway. */
    const heedNoCancel = (): void => signal.removeEventListener("abort", cancel);
    async function undo(): Promise<Remains> {
        heedNoCancel();
        try {
            return await transaction.undo();
        } catch {
            try {
                const other = await open(target.target, () => {});
                return await transaction.undo(askSession(other)).finally(() => other.close());
            } catch (error) {
                return transaction.remains(error as Error);
            }
        }
    }
    async function close(): Promise<void> {
        heedNoCancel();
        await session.close();
    }
    try {
        signal.throwIfAborted();
        const { finish, ...parts } = await make({ session, ask, transaction, changedRows: () => changed });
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
