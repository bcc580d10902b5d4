// The back-end process: opens the window and answers what it asks until it is closed.
import { join } from "node:path";
import { createIpc } from "../desktop/ipc.ts";
import { startShell } from "../desktop/shell.ts";
import { userDataFolder } from "../desktop/userData.ts";
import { createProcesses } from "./processes/processes.ts";
import { resultsHome } from "./result-cache/resultsFolder.ts";
import { readTarget } from "./savedConnections.ts";
import { registerSessionIpcHandlers } from "./sessions/ipcHandlers.ts";
import { createSessions } from "./sessions/sessions.ts";
import { registerWorkspaceIpcHandlers } from "./workspace/ipcHandlers.ts";

const ipc = createIpc();
const userData = userDataFolder();
registerWorkspaceIpcHandlers(ipc, userData);
const processes = createProcesses(join(import.meta.dirname, "process.js"));
const sessions = createSessions({ processes, home: resultsHome(), targetOf: readTarget });
registerSessionIpcHandlers(ipc, sessions);

const started = await startShell({
    ipc,
    userData,
    page: join(import.meta.dirname, "../window"),
    openWindow: !process.argv.includes("--no-window"),
});
if (started.runsAlready) {
    console.log(`Pelquin is running already${started.shown ? "; its window is in front now." : ` at ${started.address}`}`);
} else {
    const { window, whyNoWindow, address, end } = started;
    if (window) {
        console.log("Pelquin is open. Close its window or press Ctrl+C to end it.");
    } else {
        console.log(`${whyNoWindow ? `No window could be opened: ${whyNoWindow}\n` : ""}Pelquin is at ${address}\nPress Ctrl+C to end it.`);
    }
    await new Promise<void>((resolve) => {
        void window?.closed.then(resolve);
        for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
            process.on(signal, () => resolve());
        }
    });
    await end();
    await sessions.end();
    await processes.end();
}
