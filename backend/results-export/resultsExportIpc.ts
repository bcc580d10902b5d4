/*
 * Answers a write request by handing a stored result to an "export" job, which gets the path of
 * the rows instead of the rows themselves. The store keeps the result while the job runs; progress
 * goes out through `send`, and a cancel comes in through `signal`. The answer joins the job's
 * notes with one about a query that was stopped.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import type { Handlers } from "../../desktop/requests.ts";
import { wholePath } from "../files/folders.ts";
import { doJob } from "../processes/job.ts";
import type { Processes } from "../processes/processes.ts";
import type { ResultStore } from "../result-cache/resultStore.ts";
import { RESULTS_EXPORT_CHANNELS, type ResultsExportRequests } from "./requests.ts";

/** How long a cancelled export may take to remove its unfinished file (ms). It first waits until the disk has written it. */
const patience = 60_000;

export function createResultsExport(processes: Processes, results: ResultStore): Handlers<ResultsExportRequests> {
    return {
        write: {
            async lasting({ signal, send }, id, typed, as, replace, wanted) {
                const { columns, engine, rows, state } = results.get(id);
                // The row count read above serves as the total for the progress and as the count
                // in the answer, so it must no longer be growing.
                if (state === "arriving") {
                    throw new Error(`Rows are still arriving, ${rows} so far. Export them once all have arrived.`);
                }
                const file = wholePath(typed);
                // Positions in the result's columns: [2, 0] describes the third column and then
                // the first to the job. Only a missing list selects all columns, an empty one
                // stays empty.
                const chosen = wanted ?? columns.map((_, column) => column);
                // The next run may remove the result long before its last row has been written.
                const notes = await results.whileKept(id, ({ path, arrangement }) =>
                    doJob(
                        processes,
                        "export",
                        {
                            result: path,
                            arrangement: arrangement?.path,
                            chosen,
                            columns: chosen.map((column) => columns[column]!),
                            engine,
                            rows,
                            file,
                            as,
                            replace,
                        },
                        signal,
                        (written) => void send({ rows: written, of: rows }),
                        patience,
                    ),
                );
                // A stopped query is exported rather than refused, so the user has to be told that
                // the file is incomplete.
                const missing = state === "cut off" ? ["The query was stopped, so the file only contains the rows that had arrived."] : [];
                return { file, rows, notes: [...missing, ...notes] };
            },
        },
    };
}

export function registerResultsExportIpcHandlers(ipc: Ipc, processes: Processes, results: ResultStore): void {
    ipc.handle<ResultsExportRequests>(RESULTS_EXPORT_CHANNELS, createResultsExport(processes, results));
}
