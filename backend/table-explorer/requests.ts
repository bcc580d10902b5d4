import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { Relation } from "../schema-overview/schemaAnnotationTypes.ts";
import type { ResultColumn, Statement } from "../sessions/engineSession.ts";
import type { RowWindow } from "../sessions/requests.ts";
import type { TableQuery } from "./queryBuilder/tableQuery.ts";

export interface TablePlace {
    connection: string;
    /** Undefined for the connection's default database. */
    database?: string;
    schema: string;
    name: string;
    /** Where the connection led when the table was opened. Requests fail if it has changed since. */
    from?: string;
}

/** Why the user can't set a column's values, as part of a sentence. */
export const fixedColumns = {
    computed: "the database computes it",
    numbered: "the database generates its numbers",
} as const;

export interface ExplorerColumn extends ResultColumn {
    /** As far as the catalog shows. */
    nullable: boolean;
    /** The type with its list of values, which results leave out. */
    wholeType?: string;
    /** In SQL Server, the collation of a column's texts if it isn't that of the database. */
    collation?: string;
    /** Whether the database supplies a value if none is given. */
    hasDefault: boolean;
    /** Whether an index starts with this column, so that the server can sort by it without reading all rows. */
    isIndexed: boolean;
    /** Why a saved row's value can't be changed. In a new row it can be set, unless the column is computed. */
    fixed?: keyof typeof fixedColumns;
}

/** A foreign key, seen from one of its two tables. */
export interface ExplorerRelation extends Relation {
    isLoose: boolean;
    /** The column of the target table that serves as a label for its rows. */
    telling?: string;
}

export interface TableShape {
    columns: ExplorerColumn[];
    /** The indexes of the columns that identify a row. */
    key: number[];
    /** Why there is no key, so that rows can't be changed. */
    whyNoKey?: string;
    /** Whether SQL Server keeps the table in memory. */
    isInMemory?: true;
    /** Whether SQL Server leaves out new rows with a duplicate key, without an error. */
    ignoresDuplicates?: true;
    /** Foreign keys from this table to others. */
    references: ExplorerRelation[];
    /** Foreign keys from other tables to this one. */
    referencedBy: ExplorerRelation[];
}

export interface OpenedShape extends TableShape {
    /** Where the connection led. Later requests for the table include it. */
    from: string;
}

/** The end of a page, to be passed to the next request. */
export interface PageEnd {
    values: (string | null)[];
    /** Only for SQLite: the storage class of each value. */
    storage?: string[];
}

export interface TablePage extends RowWindow {
    /** Undefined after the last row. */
    end?: PageEnd;
}

/** Followed by a path, it means all bytes of that file as a binary column's value. It can't be mistaken for hexadecimal digits. */
export const FILE_VALUE = "file:";

/**
 * The first bytes and the length of a long binary value. They are enough for a later comparison, so the other bytes needn't go through the
 * window.
 */
export const begunValue = (digits: string, length: number): string => `${digits}…${length}`;

/** Returns values by column name in an object without inherited properties. Otherwise a column called "constructor" would cause errors. */
export const byName = <Value>(values: Record<string, Value>): Record<string, Value> =>
    Object.assign(Object.create(null) as Record<string, Value>, values);

/** A change to one row. Columns are identified by name. */
export interface RowEdit {
    /** The window's name for the row. */
    name: string;
    does: "insert" | "update" | "delete";
    /** The key's values as they were read. Empty for a new row. */
    key: (string | null)[];
    /** For a new row, columns with a value from the database are missing. */
    values: Record<string, string | null>;
    /** The previous values of the same columns. Long binary values are in the form of `begunValue`. */
    before: Record<string, string | null>;
    /** The displayed values of a row to delete, if they are still known. */
    seen?: (string | null)[];
}

/** The SQL for one row, or the reason why there is none. */
export type WrittenEdit = { sql: string } | { problem: string };

/** A change that others have made to a row in the meantime. */
export interface Conflict {
    name: string;
    /** The row's current values by column. Undefined if the row no longer exists. */
    now?: Record<string, string | null>;
    /** For truncated values in `now`: their lengths, and the form that later comparisons need. */
    cut?: Record<string, { length: number; whole: string }>;
}

export interface Saved {
    /** If there are any, nothing was changed. */
    conflicts: Conflict[];
    /**
     * The row whose statement the database rejected, and the reason. Nothing was changed, except for the rows in `stays`: they were saved
     * earlier, and the table's storage engine can't roll them back. In such a table the rejected row itself may also be partly saved, since
     * a long file takes several statements, and the response to one may be lost.
     */
    refused?: { name: string; why: string; stays?: string[]; isPartlySaved?: boolean };
    /** The current values of new and changed rows, if they could be read back. */
    rows: { name: string; values: (string | null)[]; cut: [column: number, length: number][] }[];
}

/** The outcome of a save whose response was lost, by row name. All other rows weren't saved. */
export interface SaveOutcome {
    saved: string[];
    /**
     * New rows that may or may not have been saved: the connection was lost during the commit, and the table doesn't show the outcome
     * either.
     */
    unclear: string[];
    /** Whether the same is true of changed and deleted rows. They can be saved again, since they are compared first. */
    isUnknown?: boolean;
}

/** How many rows refer to a row. Undefined if counting took too long. */
export interface RelatedCount {
    relation: number;
    rows?: number;
}

/** The scripts that the program can write for a table. */
export type ScriptKind = "select" | "insert" | "update" | "delete" | "create";

/** Each tab has its own session, which is opened on the first request and closed after a few minutes without requests. */
export interface TableExplorerRequests {
    shape: (tab: string, place: TablePlace, isNew: boolean) => Lasting<never, OpenedShape>;
    /**
     * Returns the rows after `after`, or the first ones. Without a key there is no `after`, and the first `count` rows are returned with
     * complete values.
     */
    page: (tab: string, place: TablePlace, query: TableQuery, after: PageEnd | undefined, count: number) => Lasting<never, TablePage>;
    count: (tab: string, place: TablePlace, query: TableQuery) => Lasting<never, number>;
    /** Returns the complete value that a page has truncated. Binary values are returned as bytes. */
    value: (tab: string, place: TablePlace, key: (string | null)[], column: number) => Lasting<never, string | Uint8Array | null>;
    /** Writes a binary value to a new file. Reports the bytes written so far and returns their total. */
    valueToFile: (tab: string, place: TablePlace, key: (string | null)[], column: number, file: string) => Lasting<number, number>;
    /** Returns the complete values of several rows, in the order of their keys. Null if a row no longer exists. */
    values: (tab: string, place: TablePlace, keys: (string | null)[][], column: number) => Lasting<never, (string | Uint8Array | null)[]>;
    /** Returns the SRIDs that the database declares for spatial columns. */
    srids: (tab: string, place: TablePlace) => Lasting<never, [column: string, srid: number][]>;
    /** Returns the statements that read all rows in a session of their own. */
    wholeQuery: (tab: string, place: TablePlace, query: TableQuery) => Lasting<never, Statement[]>;
    /** Returns the labels of the rows that a foreign key's values refer to. */
    labels: (tab: string, place: TablePlace, reference: number, values: string[]) => Lasting<never, [value: string, label: string][]>;
    /** Searches for rows that a foreign key could refer to, by a part of their label or key. */
    choices: (tab: string, place: TablePlace, reference: number, typed: string) => Lasting<never, [value: string, label: string][]>;
    /**
     * Counts the rows of other tables that refer to this row, up to `MOST_COUNTED` per table. `row` contains the row's values in column
     * order.
     */
    related: (tab: string, place: TablePlace, row: (string | null)[]) => Lasting<RelatedCount>;
    /** Returns the SQL that `save` would execute. */
    written: (tab: string, place: TablePlace, edits: RowEdit[]) => Lasting<never, WrittenEdit[]>;
    /**
     * Saves all edits in one transaction, or none. Reports how many rows are done. `id` is a new UUID that identifies the save in
     * `outcome`.
     */
    save: (tab: string, place: TablePlace, edits: RowEdit[], id: string) => Lasting<number, Saved>;
    /** Returns the outcome of a save for a window that got no response. If the save is still running, waits for it to end. */
    outcome: (tab: string, place: TablePlace, id: string) => Lasting<never, SaveOutcome>;
    /** Deletes the record of a save once the window has stored its outcome. */
    forgetSave: (id: string) => void;
    script: (tab: string, place: TablePlace, kind: ScriptKind) => Lasting<never, string>;
    addRelation: (connection: string, database: string | undefined, relation: Relation) => void;
    removeRelation: (connection: string, database: string | undefined, relation: Relation) => void;
    /** Closes the tab's sessions. */
    end: (tab: string) => void;
}

/** Beyond this, the exact number doesn't matter. */
export const MOST_COUNTED = 1000;

export const TABLE_EXPLORER_CHANNELS = {
    shape: "table-explorer:shape",
    page: "table-explorer:page",
    count: "table-explorer:count",
    value: "table-explorer:value",
    valueToFile: "table-explorer:valueToFile",
    values: "table-explorer:values",
    srids: "table-explorer:srids",
    wholeQuery: "table-explorer:wholeQuery",
    labels: "table-explorer:labels",
    choices: "table-explorer:choices",
    related: "table-explorer:related",
    written: "table-explorer:written",
    save: "table-explorer:save",
    outcome: "table-explorer:outcome",
    forgetSave: "table-explorer:forgetSave",
    script: "table-explorer:script",
    addRelation: "table-explorer:addRelation",
    removeRelation: "table-explorer:removeRelation",
    end: "table-explorer:end",
} as const satisfies Channels<TableExplorerRequests>;
