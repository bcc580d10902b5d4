import type { Channels } from "../../desktop/requests.ts";

/** A work tab as it outlives the window. The back end keeps it and knows no kind of tab. */
export interface SavedTab {
    id: string;
    kind: string;
    /** What the tab is called as long as neither its content nor the user says more: "Script 3". */
    title: string;
    /** What its content says it is: a file's name, the first table of a script. */
    subject?: string;
    /** What the user calls it. */
    name?: string;
    state: unknown;
}

export interface ClosedTab extends SavedTab {
    /** Where it stood among the tabs, counted from 0. */
    place?: number;
}

export interface SavedWorkspace {
    tabs: SavedTab[];
    /** The latest last. */
    closed: ClosedTab[];
    activeId: string | null;
}

/** In UTF-16 units; what stands at `to` stays. */
export interface TextChange {
    from: number;
    to: number;
    text: string;
}

export interface WorkspaceRequests {
    /** `unlisted` are the ids of texts that no tab of the workspace names: a crash came between the two. */
    load: () => { workspace: SavedWorkspace; unlisted: string[] };
    save: (workspace: SavedWorkspace) => void;
    /** "" when there is none. */
    readText: (tabId: string) => string;
    writeText: (tabId: string, text: string) => void;
    /**
     * For large texts, of which only a few letters change at a time. Each change is made in what the one before it has left, and
     * `length` is that of the whole text before them all: one of another length is refused.
     */
    changeText: (tabId: string, changes: TextChange[], length: number) => void;
    /** Removes the text and its history. */
    removeText: (tabId: string) => void;
    /** What undo needs of the tab's past, in a form of the editor's own; no bytes when there is none. */
    readHistory: (tabId: string) => Uint8Array;
    /**
     * Puts the bytes at `from` and cuts off what was there and behind: the length until now appends, 0 (or nothing)
     * writes all anew. After a crash the end of what was appended last may be missing. A history that would be longer than
     * `LONGEST_HISTORY` is refused with the kind "too_large" and stays as it is.
     */
    writeHistory: (tabId: string, bytes: Uint8Array, from?: number) => void;
}

/** In bytes. */
export const LONGEST_HISTORY = 32 << 20;

export const WORKSPACE_CHANNELS = {
    load: "workspace:load",
    save: "workspace:save",
    readText: "workspace:read-text",
    writeText: "workspace:write-text",
    changeText: "workspace:change-text",
    removeText: "workspace:remove-text",
    readHistory: "workspace:read-history",
    writeHistory: "workspace:write-history",
} as const satisfies Channels<WorkspaceRequests>;
