import type { AskRows } from "../../catalogQuery.ts";
import type { Target } from "../../connections/savedConnection.ts";
import { askSession } from "../../metaInfo/askSession.ts";
import type { EngineSession } from "../../sessions/engineSession.ts";
import type { ImportTarget } from "../importTypes.ts";
import type { RowWriter } from "./rowWriter.ts";
import { TableTransaction } from "./tableTransaction.ts";

/** What a writer is built from. */
export interface WriterSession<Session extends EngineSession> {
    session: Session;
    ask: AskRows;
    transaction: TableTransaction;
}

/**
 * Opens a session for a writer. What has been begun when the writer can't be made is undone. When `signal` aborts, the server is
 * asked to stop what it is doing, be it a wait for somebody else's lock.
 */
export async function openWriter<Session extends EngineSession>(
    target: ImportTarget,
    signal: AbortSignal,
    open: (target: Target, onLost: () => void) => Promise<Session>,
    make: (parts: WriterSession<Session>) => Promise<Pick<RowWriter, "add" | "take"> & Partial<Pick<RowWriter, "commit">>>,
): Promise<RowWriter> {
    const session = await open(target.target, () => {});
    const cancel = (): void => session.cancel();
    signal.addEventListener("abort", cancel);
    const ask = askSession(session);
    const transaction = new TableTransaction(target, ask);
    const close = async (): Promise<void> => {
        signal.removeEventListener("abort", cancel);
        await session.close();
    };
    const undo = async (): Promise<void> => {
        try {
            await transaction.undo();
        } catch {
            const other = await open(target.target, () => {});
            await transaction.undo(askSession(other)).finally(() => other.close());
        }
    };
    try {
        signal.throwIfAborted();
        return {
            async commit(isLast) {
                await transaction.commit(isLast);
                return [];
            },
            undo,
            close,
            ...(await make({ session, ask, transaction })),
        };
    } catch (error) {
        await undo().catch(() => {});
        await close().catch(() => {});
        signal.throwIfAborted();
        throw error;
    }
}
