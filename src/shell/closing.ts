import { backend } from "../backend/index.ts";
import { areClonesUnderWay } from "../database-clone/cloneRuns.ts";
import { areImportsUnderWay } from "../data-import/importRuns.ts";
import { isWorkShown } from "../pieces/toasts.tsx";
import { isRunning, useSessionStore } from "../sessions/sessionStore.ts";
import { activateTab, useWorkspaceStore } from "../stores/workspaceStore.ts";

let mayClose = false;

/** Once the user has been asked about everything that ends with the program. */
export function letWindowClose(may = true): void {
    mayClose = may;
}

/**
 * The program ends with its window, and tabs come back. What doesn't has the browser ask first: open transactions, queries that
 * run, imports, clones and files that are written. Who stays sees the tab that it is about.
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
            // Comes only after the answer.
            setTimeout(() => tab && activateTab(tab.id));
        }
    });
}
