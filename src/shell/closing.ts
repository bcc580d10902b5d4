import { backend } from "../backend/index.ts";
import { areClonesUnderWay } from "../database-clone/cloneRuns.ts";
import { areImportsUnderWay } from "../data-import/importRuns.ts";
import { isWorkShown } from "../pieces/toasts.tsx";
import { isRunning, useSessionStore } from "../sessions/sessionStore.ts";
import { activateTab, useWorkspaceStore } from "../stores/workspaceStore.ts";

/** In milliseconds. */
const timeToClose = 500;

let mayClose = false;

/** Called once the user has answered the question about what ends with the program. */
export function letWindowClose(may = true): void {
    mayClose = may;
}

/**
 * The program ends with its window, but tabs are restored. For anything that isn't, the browser asks first: open transactions, running
 * queries, imports, clones and files that are being written. If the user stays, the tab in question is shown.
 */
export function askBeforeClosing(): void {
    void backend.lost.then(() => letWindowClose());
    addEventListener("beforeunload", (event) => {
        const tab = useWorkspaceStore.getState().tabs.find(({ id }) => {
            const state = useSessionStore.getState().sessions.get(id)?.state;
            return state && (state.transaction === "open" || isRunning(state));
        });
        if (!mayClose && (tab || areImportsUnderWay() || areClonesUnderWay() || isWorkShown())) {
            event.preventDefault();
            // The outer one runs only after the user has answered. If the window closes, the inner one never does, and the next start shows the
            // same tab as before.
            setTimeout(() => setTimeout(() => tab && activateTab(tab.id), timeToClose));
        }
    });
}
