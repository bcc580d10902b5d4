import type { Target } from "../connections/savedConnection.ts";
import type { ObjectName } from "../metaInfo/schemaModel.ts";

export type TableName = Pick<ObjectName, "schema" | "name">;

/** The part of a table that is copied. */
export type Taken = "rows" | "structure" | "nothing";

export interface ChosenTable extends TableName {
    take: Taken;
}

export interface CloneOrder {
    /** The connection, with the database to copy. */
    source: Target;
    copy: NewDatabase;
    /** In the order in which they are copied. Tables that aren't listed are copied with their rows, too. */
    tables: ChosenTable[];
    /** Whether the rights on the original are also granted on the copy. */
    withRights: boolean;
}

export interface NewDatabase {
    /** The connection to the server of the copy. For SQLite, only its engine matters. */
    server: Target;
    /** The database's name, or the full path of its file. */
    name: string;
}

/** How a table of the copy compares with the original at the time when the clone began. */
export interface TableCheck {
    /** The number of rows in the copy. */
    rows: number;
    /** Undefined if both are equal. */
    difference?: string;
}

export type CloneStep = "reading" | "structure" | "rows" | "keys" | "checking";

export type ClonePart =
    /** The server has been asked to create the database. Its answer may be lost. */
    | { is: "making" }
    /** The server has refused to create the database. */
    | { is: "refused" }
    /** The database has been created. From now on it must be removed if the clone can't finish. */
    | { is: "made" }
    /** Distinguishes the copy from a later database with the same name. */
    | { is: "identified"; identity: string | undefined }
    | { is: "step"; step: CloneStep }
    /** The number of a table's rows in the copy. The table waits if it couldn't be copied. */
    | { is: "copying"; table: TableName; rows: number; state: "waiting" | "copying" | "copied" }
    | { is: "checked"; table: TableName; check: TableCheck };

export interface CloneOutcome {
    /** What is missing in the copy, as sentences. */
    notes: string[];
}
