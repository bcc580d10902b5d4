/*
 * Connects the requests of the data import to the code that answers them. Long work on files goes
 * to jobs that can be aborted by the request's signal and send partial results, short work is done
 * right here, and requests about running imports go to the handlers of `runs`.
 */
import type { Ipc } from "../../desktop/ipc.ts";
import { engineTypes } from "../cross-engine/engineTypes.ts";
import { wholePath } from "../files/folders.ts";
import { doJob } from "../processes/job.ts";
import type { Processes } from "../processes/processes.ts";
import type { DroppedFiles } from "./droppedFiles.ts";
import type { ImportRuns } from "./importRuns.ts";
import { offeredTypes } from "./newColumnTypes.ts";
import { DATA_IMPORT_CHANNELS, type DataImportRequests } from "./requests.ts";

export function registerDataImportIpcHandlers(ipc: Ipc, processes: Processes, runs: ImportRuns, dropped: DroppedFiles): void {
    ipc.handle<DataImportRequests>(DATA_IMPORT_CHANNELS, {
        keepDropped: dropped.keep,
        look: {
            lasting: ({ signal, send }, file, known) =>
                doJob(processes, "importLook", { file: wholePath(file), known }, signal, (part) => void send(part)),
        },
        // The module is loaded at the first request and reused afterwards, so it costs nothing
        // until someone needs it. `preview` does the same.
        glance: async (start, size, known) => (await import("./lookThrough.ts")).glance(start, size, known),
        preview: async (columns, decimalComma, rows) => (await import("./preview.ts")).previewOf(columns, decimalComma, rows),
        check: {
            lasting: ({ signal, send }, plan) => doJob(processes, "importCheck", plan, signal, (checked) => void send(checked)),
        },
        offeredTypes: (engine, guesses) => offeredTypes(engine, guesses),
        ...runs.handlers,
        tableTypes: (engine, types) => types.map((type) => engineTypes[engine].toCanonical(type)),
    });
}
