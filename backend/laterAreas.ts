/*
 * Sets up request areas that stay unloaded until something asks for them, each under its own
 * channel prefix. A loader imports the area's modules, builds the area from services that the
 * caller already runs, and registers its handlers on the same `ipc`. The areas thus share one set
 * of sessions, processes and connection targets with the rest of the back end. Only the schema
 * comparisons are remembered here, since the returned function has to end them.
 */
import { join } from "node:path";
import type { Ipc } from "../desktop/ipc.ts";
import type { Target } from "./connections/savedConnection.ts";
import type { FileProcess } from "./files/fileProcess.ts";
import type { MetaInfoStore } from "./metaInfo/metaInfoStore.ts";
import type { Processes } from "./processes/processes.ts";
import { resultsHome } from "./result-cache/resultsFolder.ts";
import type { SchemaComparisons } from "./schema-compare/schemaComparisons.ts";
import type { Sessions } from "./sessions/sessions.ts";

/**
 * What the caller creates and continues to own. The function that ends the areas ends none of
 * these.
 */
interface Surroundings {
    userData: string;
    processes: Processes;
    files: FileProcess;
    sessions: Sessions;
    targetOf: (connection: string) => Promise<Target>;
    metaInfo: MetaInfoStore;
}

/**
 * Registers areas whose code is only loaded with their first request, so that it doesn't slow down the start. Returns a function that ends
 * the loaded ones.
 */
export function registerLaterAreas(
    ipc: Ipc,
    { userData, processes, files, sessions: { open, results }, targetOf, metaInfo }: Surroundings,
): () => Promise<void> {
    // Stays undefined until the schema comparison has been loaded, which tells the returned
    // function whether there is anything to end.
    let structures: SchemaComparisons | undefined;
    ipc.later("table-explorer:", async () => {
        // The modules load in parallel. If one of the imports fails, the loader rejects before it
        // has created or registered anything.
        const [{ registerTableExplorerIpcHandlers }, { createTableExplorer }, { SaveNotes }, { createSchemaAnnotationStore }] =
            await Promise.all([
                import("./table-explorer/ipcHandlers.ts"),
                import("./table-explorer/tableExplorer.ts"),
                import("./table-explorer/saveNotes.ts"),
                import("./schema-overview/schemaAnnotations.ts"),
            ]);
        const annotations = createSchemaAnnotationStore(userData);
        const saves = new SaveNotes(userData);
        // Not awaited, so the first request doesn't wait for the cleanup. If it fails, the message
        // is logged and the area is registered all the same.
        saves.removeUnneeded().catch((error: Error) => console.error(error.message));
        registerTableExplorerIpcHandlers(ipc, createTableExplorer({ saves, processes, files, open, targetOf, metaInfo, annotations }));
    });
    ipc.later("table-designer:", async () => {
        const [{ registerTableDesignerIpcHandlers }, { createTableDesigner }] = await Promise.all([
            import("./table-designer/ipcHandlers.ts"),
            import("./table-designer/tableDesigner.ts"),
        ]);
        registerTableDesignerIpcHandlers(ipc, createTableDesigner({ open, targetOf, metaInfo }));
    });
    ipc.later("performance:", async () => {
        const { registerPerformanceDashboardIpcHandlers } = await import("./performance-dashboard/ipcHandlers.ts");
        registerPerformanceDashboardIpcHandlers(ipc, { userData, open, targetOf });
    });
    // Serves all four channel tables of job-scheduler/requests.ts, as their names share this
    // prefix: "jobScheduler:list" as well as "jobScheduler:proxies".
    ipc.later("jobScheduler:", async () => {
        const { registerJobSchedulerIpcHandlers } = await import("./job-scheduler/ipcHandlers.ts");
        registerJobSchedulerIpcHandlers(ipc, { open, targetOf });
    });
    ipc.later("deadlocks:", async () => {
        const { registerDeadlockCollectorIpcHandlers } = await import("./deadlock-collector/ipcHandlers.ts");
        registerDeadlockCollectorIpcHandlers(ipc, open);
    });
    ipc.later("sessionBrowser:", async () => {
        const { registerSessionBrowserIpcHandlers } = await import("./session-browser/ipcHandlers.ts");
        registerSessionBrowserIpcHandlers(ipc, { open, targetOf });
    });
    ipc.later("oracleDebugger:", async () => {
        const { registerOracleDebuggerIpcHandlers } = await import("./oracle-debugger/ipcHandlers.ts");
        registerOracleDebuggerIpcHandlers(ipc, { open, targetOf });
    });
    ipc.later("data-compare:", async () => {
        const [{ registerDataCompareIpcHandlers }, { createComparisons }] = await Promise.all([
            import("./data-compare/ipcHandlers.ts"),
            import("./data-compare/comparisons.ts"),
        ]);
        registerDataCompareIpcHandlers(ipc, createComparisons({ processes, results, open, targetOf, metaInfo }));
    });
    ipc.later("schema-compare:", async () => {
        const [{ registerSchemaCompareIpcHandlers }, { createSchemaComparisons }] = await Promise.all([
            import("./schema-compare/ipcHandlers.ts"),
            import("./schema-compare/schemaComparisons.ts"),
        ]);
        // Assigned before the handlers are registered, so that whatever a handler starts can
        // already be ended.
        structures = createSchemaComparisons({ processes, open, targetOf, metaInfo, userData, home: join(resultsHome(), "structures") });
        registerSchemaCompareIpcHandlers(ipc, structures.handlers);
    });
    // Reads the variable when called, not when the areas are registered. If no schema comparison
    // was ever loaded, it resolves without doing anything.
    return async () => structures?.end();
}
