import type { Channels, Lasting } from "../../desktop/requests.ts";

// All paths that the user chooses (scripts, databases, keys, exports) come from here, since a browser's own file picker doesn't reveal
// them.

export interface FolderEntry {
    name: string;
    /** For a link, the kind of its target. "other" is a device, a socket or a broken link. */
    kind: "folder" | "file" | "other";
    isHidden: boolean;
    /** In bytes. Undefined if the folder is too slow to check every file. */
    size?: number;
    /** In milliseconds since 1970. */
    modified?: number;
}

export interface Folder {
    path: string;
    /** Null for a root folder. */
    parent: string | null;
    /** The path of an entry consists of the folder's path, this separator and the entry's name. */
    separator: string;
    /** Folders first, then files, both sorted by name. */
    entries: FolderEntry[];
}

/** A folder where a file dialog can start. */
export interface Place {
    kind: "home" | "recent" | "drive";
    path: string;
}

/** How a text is stored in its file. */
export interface TextFormat {
    encoding: "utf-8" | "utf-16le" | "utf-16be" | "windows-1252";
    /** Whether the file starts with a byte order mark. */
    hasMark: boolean;
    /** The most frequent line ending. */
    lineEnd: "\n" | "\r\n" | "\r";
}

export interface FileState {
    kind: FolderEntry["kind"];
    size: number;
    modified: number;
    isReadOnly: boolean;
    /** A hash of the content. "" if there is nothing to compare: for a folder, or a file that is too large for a text. */
    stamp: string;
}

export interface TextFile {
    /** The absolute path. */
    path: string;
    /** Lines end with "\n", whatever the file has. */
    text: string;
    format: TextFormat;
    state: FileState;
}

/**
 * With `found`, nothing was written: the file has changed since the user last saw it, and the user has to decide. Null means that the file
 * is gone.
 */
export type SaveOutcome = { state: FileState } | { found: FileState | null };

/**
 * A path may start with "~". Every request ends within seconds, even if a network disk doesn't answer. Every error is a sentence for the
 * user, and its `code` is the system's ("ENOENT").
 */
export interface FileRequests {
    /** Returns the home folder, the latest folders from `remember`, then drives and mounted disks. */
    places: () => Place[];
    /** Adds the folder of a path that the user has chosen to the recent places. */
    remember: (path: string) => void;
    /** Lists a folder, or the folder of a file. */
    list: (path: string) => Folder;
    makeFolder: (path: string) => void;
    /** Returns null if nothing exists there. */
    look: (path: string) => FileState | null;
    /** Returns the path itself if it is free, or else one with a number: "Orders (2).sql". Paths in `taken` aren't free either. */
    freePath: (path: string, taken?: readonly string[]) => string;
    /**
     * Fails with the kind "encoding" if the file isn't text in UTF-8 or UTF-16. An old script may be in windows-1252, but only the user can
     * know that.
     */
    readText: (path: string, encoding?: "windows-1252") => TextFile;
    /**
     * `known` is the stamp of the file that the user last saw there, or null if there was none. Any other file is never overwritten; if the
     * user agrees to that, call this again with the stamp that was found. Unchanged lines keep their line endings. When saving a file
     * several times, wait for each answer, since it contains the stamp for the next call.
     */
    writeText: (path: string, text: string, format: TextFormat, known: string | null) => SaveOutcome;
    /**
     * Reports the state of each file, then any change of its content within seconds, or null when it is gone. Ends when cancelled. Changes
     * by `writeText` are reported too: compare the stamps.
     */
    watch: (paths: string[]) => Lasting<{ path: string; state: FileState | null }>;
}

export const FILE_CHANNELS = {
    places: "files:places",
    remember: "files:remember",
    list: "files:list",
    makeFolder: "files:make-folder",
    look: "files:look",
    freePath: "files:free-path",
    readText: "files:read-text",
    writeText: "files:write-text",
    watch: "files:watch",
} as const satisfies Channels<FileRequests>;
