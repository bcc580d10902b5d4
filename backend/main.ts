// The back-end process: opens the window and handles its requests until it is closed.
import { basename, dirname, join } from "node:path";
import { markBuildInUse } from "../desktop/buildInUse.ts";
import { endWhenTold } from "../desktop/ending.ts";
import { createIpc } from "../desktop/ipc.ts";
import { becomeOnlyStart } from "../desktop/onlyStart.ts";
import { startShell } from "../desktop/shell.ts";
import { StartProblem, userDataFolder } from "../desktop/userData.ts";
import { createLoader } from "../language/loadTSqlParser.ts";
import { createAiWorkspace } from "./ai-workspace/aiWorkspace.ts";
import { registerAiWorkspaceIpcHandlers, setMainWindow, untilWindowGone } from "./ai-workspace/ipcHandlers.ts";
import { registerAiChatIpcHandlers } from "./ai-chat/ipcHandlers.ts";
import { registerAzureEnvironmentIpcHandlers } from "./azure-environments/environmentIpc.ts";
import { createAzureSettingsStore } from "./azure-environments/settingsStore.ts";
import { createStorageAccountStore } from "./azure-storage/accounts/accountStore.ts";
import { registerStorageAccountIpcHandlers } from "./azure-storage/accounts/ipcHandlers.ts";
import { passToStorageProcess } from "./azure-storage/storageProcess.ts";
import { registerConnectionDiagnosticsIpcHandlers } from "./connection-diagnostics/ipcHandlers.ts";
import { registerConnectionImportIpcHandlers } from "./connection-import/ipcHandlers.ts";
import { registerConnectionTransferIpcHandlers } from "./connection-transfer/ipcHandlers.ts";
import { COMPARE_PIN_CHANNELS, type ComparePin, type ComparePinRequests } from "./compare-pins/requests.ts";
import { createConnectionStore } from "./connections/connectionStore.ts";
import { registerConnectionsIpcHandlers } from "./connections/ipcHandlers.ts";
import type { Target } from "./connections/savedConnection.ts";
import { createSecretStore } from "./connections/secretStore.ts";
import { createDroppedFiles } from "./data-import/droppedFiles.ts";
import { createImportRuns } from "./data-import/importRuns.ts";
import { setDataCompareMainWindow } from "./data-compare/ipcHandlers.ts";
import { registerDataImportIpcHandlers } from "./data-import/ipcHandlers.ts";
import { registerDatabaseBlueprintIpcHandlers } from "./database-blueprint/ipcHandlers.ts";
import { createCloneRuns } from "./database-clone/cloneRuns.ts";
import { registerDatabaseCloneIpcHandlers } from "./database-clone/ipcHandlers.ts";
import { registerExecutionPlanIpcHandlers } from "./execution-plan/executionPlanIpc.ts";
import { createDashboardRepository } from "./dashboards/dashboardRepository.ts";
import { DASHBOARD_CHANNELS, type DashboardRequests } from "./dashboards/requests.ts";
import { registerDependencyIpcHandlers } from "./dependencies/ipcHandlers.ts";
import { createFileProcess } from "./files/fileProcess.ts";
import { registerFileIpcHandlers } from "./files/ipcHandlers.ts";
import { registerMetaInfoIpcHandlers } from "./metaInfo/metaInfoIpc.ts";
import { resultPages } from "./mcp-apps/resultPages.ts";
import { createAuditFileStore } from "./mcp-audit/auditFileStore.ts";
import { createApprovals } from "./mcp-server/approvals.ts";
import { createAssistantGate } from "./mcp-server/assistantGate.ts";
import { createAssistantQueries } from "./mcp-server/assistantQueries.ts";
import { savedPlaces } from "./mcp-server/savedPlaces.ts";
import { createStatementIntents } from "./mcp-server/statementIntents.ts";
import type { ToolTable } from "./mcp-server/toolTable.ts";
import { registerMcpServerIpcHandlers } from "./mcpServerIpc.ts";
import { registerLaterAreas } from "./laterAreas.ts";
import { createMetaInfoStore } from "./metaInfo/metaInfoStore.ts";
import { registerNetworkIpcHandlers } from "./network/ipcHandlers.ts";
import { createNetworkSettingsStore } from "./network/networkSettingsStore.ts";
import { doJob } from "./processes/job.ts";
import { createProcesses } from "./processes/processes.ts";
import { resultsHome } from "./result-cache/resultsFolder.ts";
import { registerResultsExportIpcHandlers } from "./results-export/resultsExportIpc.ts";
import { registerSampleShopIpcHandlers } from "./sample-shop/ipcHandlers.ts";
import { registerSessionIpcHandlers } from "./sessions/ipcHandlers.ts";
import { createSavedItems } from "./savedItems.ts";
import { createSessions } from "./sessions/sessions.ts";
import { clearUpdateReadyDockBadge, setUpdateReadyDockBadge } from "./updateDockBadge.ts";
import type { DockAdapter, UpdaterAdapter } from "./updaterAdapter.ts";
import { registerTerminalIpcHandlers } from "./terminal/ipcHandlers.ts";
import { registerWorkspaceIpcHandlers } from "./workspace/ipcHandlers.ts";

/** Each build has its own folder, named after a hash of its sources. */
const folder = dirname(import.meta.dirname);
/**
 * If this module is in "/builds/ab12/backend", `folder` is "/builds/ab12" and the build is "ab12".
 */
const build = basename(folder);

/**
 * Handles both directions: the badge appears when an update becomes ready and disappears when it
 * no longer is.
 */
function followUpdates(updater: UpdaterAdapter, dock: DockAdapter): void {
    updater.onChange((isReady) => (isReady ? setUpdateReadyDockBadge(dock) : clearUpdateReadyDockBadge(dock)));
}

/** An area that fails to end cleanly must not prevent the others from doing so. */
async function endAll(ends: Promise<void>[]): Promise<void> {
    // Waits for all of them even if one fails. `Promise.all` would reject at the first failure,
    // and the next stage of the ending would begin while other areas are still busy. The errors
    // are only logged, so this function doesn't reject because of them.
    for (const end of await Promise.allSettled(ends)) {
        if (end.status === "rejected") {
            console.error(end.reason);
        }
    }
}

/**
 * Claims the user data, builds the stores and areas, opens the shell and then waits until the app
 * is told to end. The order of the steps follows their dependencies: secrets come before the
 * stores that keep passwords in them, connections before targets, and targets before everything
 * that connects to a server. The promise settles only after the ending, so errors from the whole
 * life of the app reach the `catch` at the bottom.
 */
async function main(): Promise<void> {
    const userData = userDataFolder();
    const ownership = await becomeOnlyStart(userData, build, console.log);
    // Without ownership this start stops quietly, before any store has touched the user data.
    if (!ownership) {
        return;
    }
    // Code is still loaded from this folder long after the start, by the `import()` calls here and
    // in laterAreas.ts, so it has to remain in place while the app runs.
    markBuildInUse(folder);
    // Areas must not access the user data before this point.
    const ipc = createIpc();
    registerWorkspaceIpcHandlers(ipc, userData);
    const processes = createProcesses(join(import.meta.dirname, "process.js"));
    // If the keyring is locked, the user has to type a password first, which takes a while.
    const secrets = createSecretStore(
        (question) => doJob(processes, "keyring", question, AbortSignal.timeout(120_000)),
        join(userData, "outdated-secrets.json"),
    );
    // Comes before the stores for connections and storage accounts, which both take its proxy.
    const networkSettings = createNetworkSettingsStore(userData, secrets);
    registerNetworkIpcHandlers(ipc, networkSettings);
    const connections = createConnectionStore(userData, secrets, networkSettings.proxy);
    registerConnectionsIpcHandlers(ipc, connections);
    const files = createFileProcess(processes);
    // The area gets two file processes. The first is shared with the import and transfer of
    // connections and with the later areas, while the second is passed to nothing else.
    registerFileIpcHandlers(ipc, userData, files, createFileProcess(processes));
    registerConnectionImportIpcHandlers(ipc, connections, files);
    registerConnectionTransferIpcHandlers(ipc, connections, files);
    registerConnectionDiagnosticsIpcHandlers(ipc, connections, processes);
    const storageAccounts = createStorageAccountStore(userData, secrets, networkSettings.proxy);
    registerStorageAccountIpcHandlers(ipc, storageAccounts);
    const azure = createAzureSettingsStore(userData, secrets);
    registerAzureEnvironmentIpcHandlers(ipc, azure);
    const storage = passToStorageProcess(ipc, processes, { accounts: storageAccounts, azure, proxy: networkSettings.proxy }, userData);
    const sampleIsThere = registerSampleShopIpcHandlers(ipc, connections, processes, userData);
    // The one way from a connection's id to its target, used by sessions, imports, clones and the
    // assistant alike. It first waits for the sample shop, so that a request made right after the
    // start doesn't look up a connection before the sample is set up. Once that is done, the wait
    // costs practically nothing.
    const targetOf = async (id: string): Promise<Target> => {
        await sampleIsThere;
        return connections.target(id);
    };
    const metaInfo = createMetaInfoStore(join(userData, "metaInfo"), processes, targetOf);
    // Takes functions from both `connections` and `metaInfo`, so these must exist by now. Imports
    // and the assistant's queries get the same `restructured`, which keeps a single store of meta
    // information informed, whoever changes a structure.
    const sessions = createSessions({
        processes,
        home: resultsHome(),
        targetOf,
        refused: connections.refused,
        restructured: metaInfo.restructured,
    });
    registerSessionIpcHandlers(ipc, sessions);
    registerMetaInfoIpcHandlers(ipc, metaInfo, connections, sessions);
    // The repository itself acts as the handlers: its methods answer the requests of the same
    // names.
    ipc.handle<DashboardRequests>(DASHBOARD_CHANNELS, createDashboardRepository(userData));
    ipc.handle<ComparePinRequests>(
        COMPARE_PIN_CHANNELS,
        createSavedItems<ComparePin>(join(userData, "comparePins.json"), "pinned comparisons"),
    );
    registerDependencyIpcHandlers(ipc, processes, metaInfo);
    registerExecutionPlanIpcHandlers(ipc, sessions);
    // Loads none of these areas yet. The returned function is kept for the ending.
    const endLaterAreas = registerLaterAreas(ipc, { userData, processes, files, sessions, targetOf, metaInfo });
    registerResultsExportIpcHandlers(ipc, processes, sessions.results);
    const imports = createImportRuns({ processes, targetOf, restructured: metaInfo.restructured });
    // Lies in the folder for results rather than in the user data, and is removed when the app
    // ends.
    const dropped = createDroppedFiles(join(resultsHome(), "dropped"));
    registerDataImportIpcHandlers(ipc, processes, imports, dropped);
    // The file is in the user data, which the next start uses again.
    const clones = createCloneRuns({ file: join(userData, "unfinishedClones.json"), processes, targetOf });
    registerDatabaseCloneIpcHandlers(ipc, clones);
    registerDatabaseBlueprintIpcHandlers(ipc, processes, targetOf);

    // The gate and the MCP server must share this instance and `record`. With one each, the gate
    // would wait for approvals that arrive elsewhere.
    const approvals = createApprovals();
    const assistantHome = join(userData, "assistant");
    const record = createAuditFileStore(assistantHome);
    // One gate for the queries and the tools, so both are subject to the same approvals and write
    // to the same record.
    const gate = createAssistantGate(approvals, record, savedPlaces(connections, storageAccounts));
    const assistantQueries = createAssistantQueries({
        processes,
        targetOf,
        gate,
        intents: createStatementIntents(processes),
        restructured: metaInfo.restructured,
    });
    // There is no window yet. The module of `untilWindowGone` receives it further down, through
    // `setMainWindow`.
    const workspace = createAiWorkspace({ userData, connections, metaInfo, open: sessions.open, gone: untilWindowGone });
    registerAiWorkspaceIpcHandlers(ipc, workspace);
    // Loaded on first use, since the schemas of the tools take a while to load, which would slow down a start without the assistant.
    const tools = createLoader(async (): Promise<ToolTable> => {
        const { createAssistantTools } = await import("./assistantTools.ts");
        // The tools work with the same sessions, connections and stores as the window, not with
        // copies of their own.
        return createAssistantTools({
            connections,
            sessions,
            storageAccounts,
            azure,
            gate,
            workspace,
            queries: assistantQueries,
            areas: ipc,
        });
    });
    // Must precede the terminal and the chat, which both take the server. `tools` is passed as a
    // loader, so registering the server doesn't load them.
    const mcpServer = registerMcpServerIpcHandlers(ipc, {
        userData,
        home: assistantHome,
        bridge: join(folder, "bridge/bridge.js"),
        secrets,
        tools,
        approvals,
        record,
    });
    registerTerminalIpcHandlers(ipc, { processes, mcpServer, connections });
    registerAiChatIpcHandlers(ipc, {
        userData,
        // The module is loaded when an agent is first requested. The runtime keeps it after that,
        // but each call creates a new adapter.
        agent: async () => (await import("./ai-chat/agent/claudeCodeAdapter.ts")).createClaudeCodeAdapter(),
        connections,
        mcpServer,
        tools,
    });

    const openWindow = !process.argv.includes("--no-window");
    const page = join(folder, "window");
    // Comes after all registrations, because requests can arrive as soon as the shell has an
    // address, and they need their handlers by then.
    const { window, whyNoWindow, address, dock, newerStarts, finished, end } = await startShell({
        build,
        ipc,
        userData,
        ownership,
        page,
        framed: resultPages(),
        openWindow,
        tellAddress: (next) => console.log(`Pelquin is at ${next}`),
    });
    // Also logs errors thrown in event handlers. Before this point, such an error ends the program, since an incomplete start is of no use.
    process.on("uncaughtException", (error) => console.error(error));
    followUpdates(newerStarts, dock);
    // Missing if the app was started with "--no-window" or if no window could be opened. In both
    // cases it continues to run and can be reached at its address.
    if (window) {
        // Two modules keep their own reference to the window, so both have to be told.
        setDataCompareMainWindow(window);
        setMainWindow(window);
        console.log("Pelquin is open. Close its window or press Ctrl+C to end it.");
    } else {
        // The address must follow "Pelquin is at " at the beginning of a line, since main.test.ts
        // searches for exactly that. This is why the reason for a missing window ends with a line
        // break.
        console.log(`${whyNoWindow ? `No window could be opened: ${whyNoWindow}\n` : ""}Pelquin is at ${address}\nPress Ctrl+C to end it.`);
    }
    // Waits here for as long as the app runs. The function passed to `end` ends the areas in
    // stages, and each stage relies on the previous one being over.
    await endWhenTold(finished, () =>
        end(async () => {
            storage.end();
            // These end in parallel, as none of them has to wait for another. They come before
            // `processes`, with which they were created.
            await endAll([imports.end(), clones.end(), sessions.end(), mcpServer.end(), assistantQueries.end()]);
            // Only now, because an import could still be reading a dropped file, and the later
            // areas were given the sessions that have just ended.
            await endAll([dropped.remove(), endLaterAreas()]);
            // Last, since the areas above may need their processes in order to end properly.
            await processes.end();
        }),
    );
}

// An error in the background work of one area must not end all sessions and their transactions.
process.on("unhandledRejection", (reason) => console.error(reason));
// Nor may an error that can't be written, because the terminal is gone: it would be the next error to write, without end.
for (const output of [process.stdout, process.stderr]) {
    // Node throws an "error" event that has no listener, so even an empty one makes a difference.
    // It is added before `main` runs and therefore also covers the messages of the start.
    output.on("error", () => {});
}

try {
    await main();
} catch (error) {
    const { syscall, message } = error as NodeJS.ErrnoException;
    // Two kinds of errors are explained without a stack trace: a `StartProblem`, whose message is
    // written for the user, and a system error, which Node marks with `syscall`. A failed "open",
    // for example, is printed after "could not start because of a system error". Anything else is
    // thrown on with its stack, as it points to a mistake in the program.
    if (!(error instanceof StartProblem) && syscall === undefined) {
        throw error;
    }
    console.error(syscall === undefined ? message : `Pelquin could not start because of a system error: ${message}`);
    // Unlike `process.exit`, this lets pending output be written before the process ends.
    process.exitCode = 1;
}
