import type { Sink, Statement } from "../sessions/engineSession.ts";
import { runMssqlBatches, type MssqlBatchSession } from "./mssqlBatchExecution.ts";

/** Runs a batch; behind what each of its statements gives comes the plan that the server followed. */
export async function executeMssqlWithActualPlan(session: MssqlBatchSession, batch: Statement, sink: Sink): Promise<boolean> {
    if (!(await runMssqlBatches(session, [{ text: "SET STATISTICS XML ON" }], sink))) {
        return false;
    }
    const worked = await runMssqlBatches(session, [batch], sink);
    return (await runMssqlBatches(session, [{ text: "SET STATISTICS XML OFF" }], sink)) && worked;
}
