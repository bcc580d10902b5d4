/*
 * Runs the query for a whole table and passes its result to a callback, while a notice lets the
 * user cancel the reading. One execution id and one abort signal are shared by the statements, and
 * the id is released at the end, even after a failure.
 */
import { Cancelled } from "../../desktop/cancelled.ts";
import { createExplorerExecutionId, endExecution, executeQueryV2 } from "../sessions/executeQueryV2.ts";
import { tellWork } from "../pieces/toasts.tsx";
import type { ResultEntry } from "../results/resultModels.ts";
import type { TableModel } from "./tableModel.ts";
import { tableRequests } from "./tableRequests.ts";

/** Passes all matching rows to `write`, including those that aren't loaded. */
export async function withAllRows(tab: string, model: TableModel, write: (entry: ResultEntry) => Promise<void>): Promise<void> {
    const { place } = model;
    const id = createExplorerExecutionId();
    const stopped = new AbortController();
    const shown = tellWork(`Reading all rows of ${place.name}`, () => stopped.abort(new Cancelled()));
    try {
        let result: ResultEntry | undefined;
        for (const statement of await tableRequests.wholeQuery(tab, place, model.queryOf())) {
            const { entries } = await executeQueryV2(statement, { ...place, id, signal: stopped.signal });
            // Each statement overwrites this, so what counts is the result of the last one.
            result = entries.find((entry) => entry.kind === "result");
        }
        // Ends the notice before writing starts. The call in `finally` covers failed and cancelled
        // reads.
        shown.end();
        if (result) {
            await write(result);
        }
    } finally {
        shown.end();
        await endExecution(id);
    }
}
