import { backend } from "../backend/index.ts";
import { areClonesUnderWay } from "../database-clone/cloneRuns.ts";
import { areImportsUnderWay } from "../data-import/importRuns.ts";
import { isWorkShown } from "../pieces/toasts.tsx";
import { isRunning, useSessionStore } from "../sessions/sessionStore.ts";
import { activateTab, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { watchUser } from "../workspace/openLater.ts";

/** In milliseconds. */
const timeToClose = 500;

let mayClose = false;

/** Shows the tab, unless the user goes on in another one first. If the window closes, that one is restored. */
function showIfOpen(id: string): void {
    const hasGoneOn = watchUser();
    setTimeout(() => hasGoneOn() || activateTab(id), timeToClose);
}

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
            // Runs only after the user has answered.
            setTimeout(() => tab && showIfOpen(tab.id));
        }
    });
}
