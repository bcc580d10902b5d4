import type { Channels } from "../../desktop/requests.ts";

/** A saved work tab. The back end only stores it and doesn't know the kinds of tabs. */
export interface SavedTab {
    id: string;
    kind: string;
    /** The title if neither the content nor the user provides another one: "Script 3". */
    title: string;
    /** A title derived from the content: a file's name, or the first table of a script. */
    subject?: string;
    /** The name given by the user. */
    name?: string;
    state: unknown;
}

export interface ClosedTab extends SavedTab {
    /** The tab's previous position, counted from 0. */
    place?: number;
}

export interface SavedWorkspace {
    tabs: SavedTab[];
    /** The most recently closed tab is last. */
    closed: ClosedTab[];
    activeId: string | null;
}

/** In UTF-16 units; `to` is exclusive. */
export interface TextChange {
    from: number;
    to: number;
    text: string;
}

export interface WorkspaceRequests {
    /**
     * `unlisted` contains the ids of texts that don't belong to any tab of the workspace, because Pelquin crashed between the two writes.
     */
    load: () => { workspace: SavedWorkspace; unlisted: string[] };
    save: (workspace: SavedWorkspace) => void;
    /** Returns "" if there is no text. */
    readText: (tabId: string) => string;
    writeText: (tabId: string, text: string) => void;
    /**
     * For small changes to large texts. Each change applies to the result of the previous one. `length` is the length of the complete text
     * before all changes: if it is wrong, they are refused.
     */
    changeText: (tabId: string, changes: TextChange[], length: number) => void;
    /** Removes the text and its history. */
    removeText: (tabId: string) => void;
    /** Returns the tab's undo history in the editor's own format, or no bytes if there is none. */
    readHistory: (tabId: string) => Uint8Array;
    /**
     * Writes the bytes at `from` and removes everything after them: the current length appends, and 0 (the default) replaces everything.
     * After a crash, the end of the last write may be missing. A history longer than `LONGEST_HISTORY` is refused with the kind
     * "too_large", and the old one stays.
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
