import type { Target } from "../connections/savedConnection.ts";
import type { ObjectName } from "../metaInfo/schemaModel.ts";

export type TableName = Pick<ObjectName, "schema" | "name">;

/** What of a table comes into the copy. */
export type Taken = "rows" | "structure" | "nothing";

export interface ChosenTable extends TableName {
    take: Taken;
}

export interface CloneOrder {
    /** The connection, in the database that is copied. */
    source: Target;
    copy: NewDatabase;
    /** In the order in which they are copied. Tables that aren't named come with their rows, too. */
    tables: ChosenTable[];
    /** Whether those who may use the original may use the copy, too. */
    withRights: boolean;
}

export interface NewDatabase {
    /** The connection to the server that gets the copy; for SQLite only its engine counts. */
    server: Target;
    /** The database's name, or the whole path of its file. */
    name: string;
}

/** What a table of the copy is like beside the original as it was when the clone began. */
export interface TableCheck {
    /** Rows in the copy. */
    rows: number;
    /** Absent where nothing differs. */
    difference?: string;
}

export type CloneStep = "reading" | "structure" | "rows" | "keys" | "checking";

export type ClonePart =
    /** The server is asked to make the database. Its answer may be lost. */
    | { is: "making" }
    /** It has made none. */
    | { is: "refused" }
    /** From now on there is something that must be removed when the clone doesn't come to its end. */
    | { is: "made" }
    /** What tells it from a later database with the same name. */
    | { is: "identified"; identity: string | undefined }
    | { is: "step"; step: CloneStep }
    /** The table that is now copied, and how many of its rows are in the copy. */
    | { is: "copying"; table: TableName; rows: number; isDone: boolean }
    | { is: "checked"; table: TableName; check: TableCheck };

export interface CloneOutcome {
    /** What the copy lacks, each as a sentence. */
    notes: string[];
}
