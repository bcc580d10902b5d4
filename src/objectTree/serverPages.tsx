import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { hasJobs, openJobs } from "../job-scheduler/jobsTab.tsx";
import { Icon, type IconName } from "../pieces/Icon.tsx";
import type { DatabaseNode } from "./databaseNodes.tsx";
import { nodeIdOf } from "./nodeIds.ts";

/** Pages about the state of a server. */
const pages: {
    label: string;
    icon: IconName;
    fits: (connection: SavedConnection) => boolean;
    open: (connection: SavedConnection) => void;
}[] = [{ label: "Jobs", icon: "job", fits: hasJobs, open: openJobs }];

export const serverPageNodes = (connection: SavedConnection, id: string): DatabaseNode[] =>
    pages
        .filter(({ fits }) => fits(connection))
        .map(({ label, icon, open }) => ({
            id: nodeIdOf(id, "page", label),
            label,
            sign: <Icon name={icon} />,
            meant: { is: "page", open: () => open(connection) },
        }));
