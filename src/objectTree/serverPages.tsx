import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { hasPerformance } from "../../backend/performance-dashboard/figures.ts";
import { hasJobs, openJobs } from "../job-scheduler/jobsTab.tsx";
import { openPerformance } from "../performance-dashboard/performanceTab.tsx";
import { Icon, type IconName } from "../pieces/Icon.tsx";
import { hasSessions, openSessions } from "../session-browser/sessionsTab.tsx";
import type { DatabaseNode } from "./databaseNodes.tsx";
import { nodeIdOf } from "./nodeIds.ts";

/** Pages about the state of a server. */
const pages: {
    label: string;
    icon: IconName;
    fits: (connection: SavedConnection) => boolean;
    open: (connection: SavedConnection) => void;
}[] = [
    { label: "Sessions", icon: "sessions", fits: hasSessions, open: openSessions },
    { label: "Performance", icon: "performance", fits: ({ engine }) => hasPerformance(engine), open: openPerformance },
    { label: "Jobs", icon: "job", fits: hasJobs, open: openJobs },
];

export const serverPageNodes = (connection: SavedConnection, id: string): DatabaseNode[] =>
    pages
        .filter(({ fits }) => fits(connection))
        .map(({ label, icon, open }) => ({
            id: nodeIdOf(id, "page", label),
            label,
            sign: <Icon name={icon} />,
            meant: { is: "page", open: () => open(connection) },
        }));
