import type { Channels, Lasting } from "../../desktop/requests.ts";

// Every path that the user chooses (scripts, databases, keys, exports) comes from here: a browser's own picker tells none.

export interface FolderEntry {
    name: string;
    /** What a link leads to counts; "other" is a device, a socket, or a link that leads nowhere. */
    kind: "folder" | "file" | "other";
    isHidden: boolean;
    /** In bytes. Missing where the folder answers too slowly to ask about every file. */
    size?: number;
    /** In milliseconds since 1970. */
    modified?: number;
}

export interface Folder {
    path: string;
    /** Null at the top. */
    parent: string | null;
    /** An entry's path is the folder's, this and its name. */
    separator: string;
    /** Folders first, each group by name. */
    entries: FolderEntry[];
}

/** Where a dialog can start. */
export interface Place {
    kind: "home" | "recent" | "drive";
    path: string;
}

/** How a text lies in its file. */
export interface TextFormat {
    encoding: "utf-8" | "utf-16le" | "utf-16be" | "windows-1252";
    /** Whether a byte order mark stands in front. */
    hasMark: boolean;
    /** What ends most lines. */
    lineEnd: "\n" | "\r\n" | "\r";
}

export interface FileState {
    kind: FolderEntry["kind"];
    size: number;
    modified: number;
    isReadOnly: boolean;
    /** Equal for the same content and for no other. "" where there is none to compare: a folder, or a file too large for a text. */
    stamp: string;
}

export interface TextFile {
    /** The whole path. */
    path: string;
    /** Its lines end with "\n", whatever the file has. */
    text: string;
    format: TextFormat;
    state: FileState;
}

/** With `found` nothing was written: the file isn't the one that was known, and the user has to choose. Null says that it is gone. */
export type SaveOutcome = { state: FileState } | { found: FileState | null };

/**
 * A path may start with "~". Every request ends after some seconds, also when a network disk is silent, and every failure
 * is a sentence for the user; its `code` is the system's ("ENOENT").
 */
export interface FileRequests {
    /** Home, the latest folders that `remember` was told, then drives and what is mounted. */
    places: () => Place[];
    /** The user has chosen this path in a dialog: its folder is a recent place from now on. */
    remember: (path: string) => void;
    /** Of a file's path it lists the folder. */
    list: (path: string) => Folder;
    makeFolder: (path: string) => void;
    /** Null when nothing is there. */
    look: (path: string) => FileState | null;
    /** The path itself while nothing is there, else one with a number: "Orders (2).sql". */
    freePath: (path: string) => string;
    /** Fails with the kind "encoding" for what is no text in UTF-8 or UTF-16. An old script may be one in windows-1252, which only the user can know. */
    readText: (path: string, encoding?: "windows-1252") => TextFile;
    /**
     * `known` is the stamp of the file that the user has last seen there, or null for none. Any other is never overwritten;
     * when the user wants that, ask again with the stamp that was found. Lines that haven't changed keep their line ends.
     * Of several saves of one file the next waits for the answer: that has the stamp that it needs.
     */
    writeText: (path: string, text: string, format: TextFormat, known: string | null) => SaveOutcome;
    /** Tells how each of these files is, then within seconds when one has another content or is gone (null), until it is cancelled. What `writeText` writes is told, too: compare the stamps. */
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
