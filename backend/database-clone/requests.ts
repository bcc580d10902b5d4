import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { ChosenTable, CloneStep, TableName } from "./cloneTypes.ts";

/** A database that is there. */
export interface ClonePlace {
    connection: string;
    /** Nothing for the one that the connection begins in. */
    database?: string;
}

/** A blueprint: the path of its archive, or of the manifest in its folder. */
export interface BlueprintPlace {
    blueprint: string;
}

/** One that will be. */
export interface CopyPlace {
    /** Nothing for SQLite, where the name is a file's path. */
    connection?: string;
    name: string;
}

/** A table as somebody who chooses wants to know it. Both numbers are the catalog's estimates. */
export interface SeenTable extends TableName {
    rows?: number;
    bytes?: number;
    /** Tables whose rows its own point to. */
    refersTo: TableName[];
}

export interface SeenDatabase {
    tables: SeenTable[];
    /** What can't be copied, each with its reason as a sentence. */
    missing: string[];
    /** Paths of files that lie beside a database of SQLite and are called like copies of it. */
    copies?: string[];
    /** When it was read, in milliseconds since 1970. */
    at: number;
}

export interface CloneTable extends ChosenTable {
    rows?: number;
    bytes?: number;
    state: "waiting" | "copying" | "copied" | "checked";
    /** Rows that are in the copy. */
    copied: number;
    /** How the copy differs from the original. */
    difference?: string;
}

export interface CloneRun {
    source: ClonePlace | BlueprintPlace;
    copy: CopyPlace;
    /** A cancelled or failed one is removed again, unless the user has kept what was there. */
    status: "running" | "cancelling" | "succeeded" | "failed" | "cancelled";
    step: CloneStep;
    /** When that began, in milliseconds from the clone's own beginning. */
    stepBegan: number;
    /** Whether something of the copy is there. "perhaps" while it isn't known whether the server has made the empty database. */
    isMade: boolean | "perhaps";
    /** In milliseconds since 1970. */
    started: number;
    ms: number;
    /** Why it failed. */
    why?: string;
    /** What the copy lacks, each as a sentence. */
    notes: string[];
}

/** `tables` has those that have changed, by their places in the list; all of them at first. */
export interface CloneChange {
    id: string;
    run: CloneRun;
    tables: [place: number, table: CloneTable][];
}

/** What is in a database now. */
export interface FoundTables {
    names: string[];
    /** When the last one was created, in milliseconds since 1970. */
    latest?: number;
}

export interface DatabaseCloneRequests {
    /** What there is to copy. */
    look: (place: ClonePlace) => Lasting<never, SeenDatabase>;
    /** Begins a clone. It belongs to the back end and goes on without the tab whose id it has. */
    start: (
        id: string,
        source: ClonePlace | BlueprintPlace,
        copy: CopyPlace,
        tables: (ChosenTable & Pick<SeenTable, "rows" | "bytes">)[],
        withRights: boolean,
    ) => void;
    /** Tells of every clone, first as it is, then as it changes, until the window ends. */
    watch: () => Lasting<CloneChange>;
    /** Ends a clone. What is there is removed unless `keeps` says otherwise. */
    cancel: (id: string, keeps: boolean) => void;
    /** What `remove` would drop, where nothing can tell whether it is still the database that the clone made. */
    lookInside: (id: string) => Lasting<never, FoundTables | undefined>;
    /** Removes what an ended clone has left half made. */
    remove: (id: string) => Lasting<never, void>;
    /** Nobody looks at an ended clone any more. */
    forget: (id: string) => void;
}

export const DATABASE_CLONE_CHANNELS = {
    look: "database-clone:look",
    start: "database-clone:start",
    watch: "database-clone:watch",
    cancel: "database-clone:cancel",
    lookInside: "database-clone:lookInside",
    remove: "database-clone:remove",
    forget: "database-clone:forget",
} as const satisfies Channels<DatabaseCloneRequests>;
