import type { Sink, Statement } from "../sessions/engineSession.ts";
import { runMssqlBatches, type MssqlBatchSession } from "./mssqlBatchExecution.ts";

/** Runs a batch; behind what each of its statements gives comes the plan that the server followed. */
export async function executeMssqlWithActualPlan(session: MssqlBatchSession, batch: Statement, sink: Sink): Promise<boolean> {
    try {
        return await runMssqlBatches(session, [{ text: "SET STATISTICS XML ON" }, batch], sink);
    } finally {
        // A cancel that comes late hits this one, so it may have to go again.
        const off = { text: "SET STATISTICS XML OFF" };
        for (let tries = 0; tries < 3 && !(await runMssqlBatches(session, [off], sink)); tries++);
    }
}
