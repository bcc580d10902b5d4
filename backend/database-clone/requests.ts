import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { ChosenTable, CloneStep, TableName } from "./cloneTypes.ts";

/** An existing database. */
export interface ClonePlace {
    connection: string;
    /** Undefined for the connection's default database. */
    database?: string;
}

/** The path of a blueprint's archive, or of the manifest in its folder. */
export interface BlueprintPlace {
    blueprint: string;
}

/** The database to create. */
export interface CopyPlace {
    /** Undefined for SQLite, where the name is a file's path. */
    connection?: string;
    name: string;
}

/** A table with the details that help the user choose. Both numbers are the catalog's estimates. */
export interface SeenTable extends TableName {
    rows?: number;
    bytes?: number;
    /** Tables that its foreign keys refer to. */
    refersTo: TableName[];
}

export interface SeenDatabase {
    tables: SeenTable[];
    /** Objects that can't be copied, each with its reason, as sentences. */
    missing: string[];
    /** Objects that behave differently in a clone, or would use the original, as sentences. */
    warnings: string[];
    /** For SQLite: files in the same folder that are named like copies of the database. */
    copies?: string[];
    /** When it was read, in milliseconds since 1970. */
    at: number;
}

export interface CloneTable extends ChosenTable {
    rows?: number;
    bytes?: number;
    state: "waiting" | "copying" | "copied" | "checked";
    /** The number of rows in the copy. */
    copied: number;
    /** How the copy differs from the original. */
    difference?: string;
}

export interface CloneRun {
    source: ClonePlace | BlueprintPlace;
    copy: CopyPlace;
    /** A cancelled or failed clone is removed, unless the user has chosen to keep it. */
    status: "running" | "cancelling" | "succeeded" | "failed" | "cancelled";
    step: CloneStep;
    /** When the current step began, in milliseconds since the start of the clone. */
    stepBegan: number;
    /** Whether the copy exists, at least in part. "perhaps" until it is known whether the server has created the empty database. */
    isMade: boolean | "perhaps";
    /** In milliseconds since 1970. */
    started: number;
    ms: number;
    /** Why it failed. */
    why?: string;
    /** What is missing in the copy, as sentences. */
    notes: string[];
}

/** `tables` contains the changed tables, by their positions in the list. The first message contains all of them. */
export interface CloneChange {
    id: string;
    run: CloneRun;
    tables: [place: number, table: CloneTable][];
}

/** The current contents of a database. */
export interface FoundTables {
    names: string[];
    /** When the newest table was created, in milliseconds since 1970. */
    latest?: number;
}

export interface DatabaseCloneRequests {
    /** Lists everything that can be copied. */
    look: (place: ClonePlace) => Lasting<never, SeenDatabase>;
    /** Starts a clone. It belongs to the back end, and continues if the tab with its id is closed. */
    start: (
        id: string,
        source: ClonePlace | BlueprintPlace,
        copy: CopyPlace,
        tables: (ChosenTable & Pick<SeenTable, "rows" | "bytes">)[],
        withRights: boolean,
    ) => void;
    /** Reports the state of every clone, immediately and after each change, until the window closes. */
    watch: () => Lasting<CloneChange>;
    /** Cancels a clone. Removes the incomplete copy, unless `keeps` is set. */
    cancel: (id: string, keeps: boolean) => void;
    /** The contents that `remove` would drop, if the engine can't tell whether this is still the clone's database. Otherwise undefined. */
    lookInside: (id: string) => Lasting<never, FoundTables | undefined>;
    /** Removes the incomplete copy of a clone that has ended. */
    remove: (id: string) => Lasting<never, void>;
    /** To be called when no tab shows an ended clone any more. */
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
