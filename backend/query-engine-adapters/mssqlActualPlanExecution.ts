import type { Sink, Statement } from "../sessions/engineSession.ts";
import { runMssqlBatches, type MssqlBatchSession } from "./mssqlBatchExecution.ts";

export interface MssqlPlanSession extends MssqlBatchSession {
    /** Whether the server was told to give real plans; undefined if its answer is missing. */
    givesPlans: boolean | undefined;
    isCancelled: boolean;
}

/**
 * Runs a batch. With its plan, the plan that the server followed comes behind what each of its statements gives. The setting is only changed
 * when the next batch needs the other one: a SET between two batches would make @@ROWCOUNT 0 in the second.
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
        // A late cancel may have hit it, so it goes again before the next batch.
        session.givesPlans = isSet ? withPlan : undefined;
    }
    const succeeded = await runMssqlBatches(session, [batch], sink);
    if (withPlan && /\bstatistics\s+xml\b/i.test(text)) {
        // From here on it is as the script wants it.
        session.givesPlans = false;
    }
    return succeeded;
}
