import type { Channels } from "../../desktop/requests.ts";

/** A work tab as it outlives the window. The back end keeps it and knows no kind of tab. */
export interface SavedTab {
    id: string;
    kind: string;
    title: string;
    state: unknown;
}

export interface SavedWorkspace {
    tabs: SavedTab[];
    /** The latest last. */
    closed: SavedTab[];
    activeId: string | null;
}

export interface WorkspaceRequests {
    /** `unlisted` are the ids of texts that no tab of the workspace names: a crash came between the two. */
    load: () => { workspace: SavedWorkspace; unlisted: string[] };
    save: (workspace: SavedWorkspace) => void;
    /** "" when there is none. */
    readText: (tabId: string) => string;
    writeText: (tabId: string, text: string) => void;
    removeText: (tabId: string) => void;
}

export const WORKSPACE_CHANNELS = {
    load: "workspace:load",
    save: "workspace:save",
    readText: "workspace:read-text",
    writeText: "workspace:write-text",
    removeText: "workspace:remove-text",
} as const satisfies Channels<WorkspaceRequests>;
