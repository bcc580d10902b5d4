/*
 * Turns a fixed table of pages about a server into nodes of the tree. Each page decides by the
 * connection whether it fits, and the nodes keep the table's order. Opening a node or asking for
 * its further menu entries passes on the connection that the nodes were made for.
 */
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { hasPerformance } from "../../backend/performance-dashboard/figures.ts";
import { hasJobs, openJobs } from "../job-scheduler/jobsTab.tsx";
import { openPerformance } from "../performance-dashboard/performanceTab.tsx";
import { Icon, type IconName } from "../pieces/Icon.tsx";
import { hasSessions, openSessions } from "../session-browser/sessionsTab.tsx";
import type { MenuEntries } from "../pieces/menus.tsx";
import { deadlockTimes, notesDeadlocks, openServerDeadlocks } from "../tabs/deadlock/serverDeadlocks.ts";
import type { DatabaseNode } from "./databaseNodes.tsx";
import { nodeIdOf } from "./nodeIds.ts";

/** Pages about the state of a server. */
const pages: {
    /**
     * Also goes into the node's ID, so no two pages may have the same label.
     */
    label: string;
    icon: IconName;
    fits: (connection: SavedConnection) => boolean;
    open: (connection: SavedConnection) => void;
    /** Further entries for the node's menu. */
    more?: (connection: SavedConnection) => MenuEntries;
}[] = [
    { label: "Sessions", icon: "sessions", fits: hasSessions, open: openSessions },
    { label: "Performance", icon: "performance", fits: ({ engine }) => hasPerformance(engine), open: openPerformance },
    { label: "Jobs", icon: "job", fits: hasJobs, open: openJobs },
    {
        label: "Deadlocks",
        icon: "deadlock",
        fits: notesDeadlocks,
        open: (connection) => void openServerDeadlocks(connection),
        more: deadlockTimes,
    },
];

/**
 * `more` is left out entirely for a page without further entries. Where it exists, it is called
 * only when the entries are asked for, not while the nodes are built.
 */
export const serverPageNodes = (connection: SavedConnection, id: string): DatabaseNode[] =>
    pages
        .filter(({ fits }) => fits(connection))
        .map(({ label, icon, open, more }) => ({
            id: nodeIdOf(id, "page", label),
            label,
            sign: <Icon name={icon} />,
            meant: { is: "page", open: () => open(connection), ...(more && { more: () => more(connection) }) },
        }));
