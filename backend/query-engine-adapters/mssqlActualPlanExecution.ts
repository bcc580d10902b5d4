import type { Sink, Statement } from "../sessions/engineSession.ts";
import { runMssqlBatches, type MssqlBatchSession } from "./mssqlBatchExecution.ts";

export interface MssqlPlanSession extends MssqlBatchSession {
    /** Whether the server returns actual plans now; undefined if the last change of that setting is unconfirmed. */
    givesPlans: boolean | undefined;
    isCancelled: boolean;
}

/**
 * Runs a batch. With its plan, each statement's results are followed by the plan that the server used. The setting only changes when the
 * next batch needs the other value: a SET between two batches would make @@ROWCOUNT 0 in the second.
 */
export async function executeMssqlWithActualPlan(session: MssqlPlanSession, batch: Statement, sink: Sink): Promise<boolean> {
    const { withPlan = false, text } = batch;
    session.isCancelled = false;
    if (session.givesPlans !== withPlan) {
        session.givesPlans = undefined;
        const isSet = await runMssqlBatches(session, [{ text: `SET STATISTICS XML ${withPlan ? "ON" : "OFF"}` }], sink);
        if (session.isCancelled || (withPlan && !isSet)) {
            return false;
        }
        // A late cancel may have stopped the SET, so it is sent again before the next batch.
        session.givesPlans = isSet ? withPlan : undefined;
    }
    const succeeded = await runMssqlBatches(session, [batch], sink);
    if (withPlan && /\bstatistics\s+xml\b/i.test(text)) {
        // The script may have changed the setting. It stays as the script left it.
        session.givesPlans = false;
    }
    return succeeded;
}
