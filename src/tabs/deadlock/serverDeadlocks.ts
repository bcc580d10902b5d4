/*
 * Reads the deadlocks that a SQL Server connection has recorded and shows them in a deadlock
 * analyzer tab. The menu entries built at the end pair a connection with a period, and running one
 * leads to `openServerDeadlocks`. That function sends the request to the backend, shows it as work
 * that can be cancelled, and passes the report on as a file, so the analyzer receives it through
 * `openReport`. Without deadlocks, or after a failure, only a message appears and no tab is
 * opened.
 */
import type { SavedConnection } from "../../../backend/connections/savedConnection.ts";
import { DEADLOCK_COLLECTOR_CHANNELS, type DeadlockCollectorRequests } from "../../../backend/deadlock-collector/requests.ts";
import { backend } from "../../backend/index.ts";
import { useConnectionStore } from "../../connections/connectionStore.ts";
import type { MenuEntries } from "../../pieces/menus.tsx";
import { tell, tellWork } from "../../pieces/toasts.tsx";
import { openTab, useWorkspaceStore } from "../../stores/workspaceStore.ts";
import { opensLater } from "../../workspace/openLater.ts";
import { openReport } from "./deadlockAnalyzerStore.ts";
import { DEADLOCK_ANALYZER_TAB_KIND, DEADLOCK_ANALYZER_TAB_TITLE } from "./deadlockTab.tsx";

const requests = backend.client<DeadlockCollectorRequests>(DEADLOCK_COLLECTOR_CHANNELS);

export const notesDeadlocks = ({ engine }: SavedConnection): boolean => engine === "mssql";

/**
 * The entry without `hours` passes undefined on to the request, which means no limit. The others
 * are plain hours, so 7 days are sent as 168.
 */
const times: { label: string; hours?: number }[] = [
    { label: "Deadlocks of the last hour", hours: 1 },
    { label: "Deadlocks of the last 24 hours", hours: 24 },
    { label: "Deadlocks of the last 7 days", hours: 7 * 24 },
    { label: "All deadlocks that the server has recorded" },
];

/**
 * Shows the deadlocks that a server has recorded, in the given tab or in a new one. Without `hours`, it shows all that the server still
 * has.
 */
export async function openServerDeadlocks({ id, name }: SavedConnection, hours?: number, tab?: string): Promise<void> {
    // Called before the wait for the answer. The function it returns does the opening afterwards.
    const openNow = opensLater();
    const asked = requests.collect(id, hours);
    let isCancelled = false;
    const work = tellWork(`Reading the deadlocks of ${name}`, () => {
        // Set before the request is cancelled, so the catch block can tell a cancelled reading
        // from a failed one and stays silent.
        isCancelled = true;
        asked.cancel();
    });
    try {
        const { count, isCut, report, since } = await asked;
        if (count === 0) {
            const back = since === undefined ? "" : ` Its records go back to ${new Date(since).toLocaleString("en-GB")}, your time.`;
            tell(`${name} has recorded no deadlocks${hours === undefined ? "" : " in that time"}.${back}`);
            return;
        }
        const file = new File([report], `Deadlocks of ${name}`);
        const empty = { source: "", incident: 0 };
        // The given tab may have been closed in the meantime.
        const open = tab !== undefined && useWorkspaceStore.getState().getTab(tab) ? tab : undefined;
        // A new tab is opened only inside this callback, and only if the given one is missing or
        // closed.
        openNow(() => openReport(open ?? openTab(DEADLOCK_ANALYZER_TAB_KIND, DEADLOCK_ANALYZER_TAB_TITLE, empty), file));
        if (isCut) {
            tell(`These are the newest ${count} deadlocks. ${name} has recorded more.`);
        }
    } catch (error) {
        if (!isCancelled) {
            tell(`The deadlocks of ${name} could not be read: ${(error as Error).message}`, { failed: true });
        }
    } finally {
        // Also runs after the early return for zero deadlocks, so the work never stays on display.
        work.end();
    }
}

export const deadlockTimes = (connection: SavedConnection, tab?: string): MenuEntries =>
    times.map(({ label, hours }) => ({
        label,
        icon: "deadlock",
        run: () => void openServerDeadlocks(connection, hours, tab),
    }));

/** Menu entries for the servers that record deadlocks, each with a choice of periods. */
export const deadlockServers = (tab: string): MenuEntries =>
    useConnectionStore
        .getState()
        .connections.filter(notesDeadlocks)
        .map((connection) => ({ label: connection.name, icon: "server", items: deadlockTimes(connection, tab) }));
