import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { Relation } from "../schema-overview/schemaAnnotationTypes.ts";
import type { ResultColumn, Statement } from "../sessions/engineSession.ts";
import type { RowWindow } from "../sessions/requests.ts";
import type { TableQuery } from "./queryBuilder/tableQuery.ts";

export interface TablePlace {
    connection: string;
    /** Nothing for the one that the connection begins in. */
    database?: string;
    schema: string;
    name: string;
    /** Where the connection led when the table was opened. Requests are refused once it leads elsewhere. */
    from?: string;
}

/** Who gives a column its values when nobody else can, as part of a sentence. */
export const fixedColumns = {
    computed: "the database computes it",
    numbered: "the database gives its numbers",
} as const;

export interface ExplorerColumn extends ResultColumn {
    /** As far as the catalog tells. */
    nullable: boolean;
    /** Whether the database gives a value where nobody does. */
    hasDefault: boolean;
    /** Whether an index begins with it: then the server finds its order without reading all rows. */
    isIndexed: boolean;
    /** Why a saved row's value can't be changed. A new row can have one unless the column is computed. */
    fixed?: keyof typeof fixedColumns;
}

/** A relation as one of its two tables sees it. */
export interface ExplorerRelation extends Relation {
    isLoose: boolean;
    /** The column of the target that tells people which row it is. */
    telling?: string;
}

export interface TableShape {
    columns: ExplorerColumn[];
    /** The numbers of the columns that tell each row from all others. */
    key: number[];
    /** Why there is none, and so no row can be changed. */
    whyNoKey?: string;
    /** From this table to others. */
    references: ExplorerRelation[];
    /** From other tables to this one. */
    referencedBy: ExplorerRelation[];
}

export interface OpenedShape extends TableShape {
    /** Where the connection led, for the table's later requests. */
    from: string;
}

/** Where a page ended. Only the next question understands it. */
export interface PageEnd {
    values: (string | null)[];
    /** SQLite's: how each value is stored. */
    storage?: string[];
}

export interface TablePage extends RowWindow {
    /** Missing behind the last row. */
    end?: PageEnd;
}

/** In front of a path this is a binary column's value: all bytes of that file. Digits never begin so. */
export const FILE_VALUE = "file:";

/** A long binary value as it is compared later: its first bytes and its length. The others needn't pass the window for that. */
export const begunValue = (digits: string, length: number): string => `${digits}…${length}`;

/** Values by their columns' names and nothing else: other objects have a "constructor", too, and so may a table. */
export const byName = <Value>(values: Record<string, Value>): Record<string, Value> =>
    Object.assign(Object.create(null) as Record<string, Value>, values);

/** What becomes of one row. Columns go by their names. */
export interface RowEdit {
    /** The window's name for the row. */
    name: string;
    does: "insert" | "update" | "delete";
    /** The values of the key as they were read; none for a new row. */
    key: (string | null)[];
    /** A new row lacks those that are left to the database. */
    values: Record<string, string | null>;
    /** What stood there, by the same columns; `begunValue` of long binary values. */
    before: Record<string, string | null>;
    /** A row to be deleted as it was shown, where that is still known. */
    seen?: (string | null)[];
}

/** The SQL for one row, or why there can't be any. */
export type WrittenEdit = { sql: string } | { problem: string };

/** What somebody else has done to a row meanwhile. */
export interface Conflict {
    name: string;
    /** The row's values as they are now, by their columns; nothing when the row is gone. */
    now?: Record<string, string | null>;
    /** Of those that `now` has only the beginnings of: their lengths, and as much as a changed row is compared with. */
    cut?: Record<string, { length: number; whole: string }>;
}

export interface Saved {
    /** When there are any, nothing was changed. */
    conflicts: Conflict[];
    /**
     * The row whose statement the database refused, and its reason. Then nothing was changed either, but for the rows that
     * `stays` names: they were saved before, and the table's engine takes nothing back. There the refused row itself may be
     * partly saved, too: a long file is written by several statements, and the answer to one may be lost.
     */
    refused?: { name: string; why: string; stays?: string[]; isPartlySaved?: boolean };
    /** New and changed rows as the database has them now, as far as they could be read back. */
    rows: { name: string; values: (string | null)[]; cut: [column: number, length: number][] }[];
}

/** What became of a save whose answer was lost, by the names of the rows. All others weren't saved. */
export interface SaveOutcome {
    saved: string[];
    /** The connection was lost during the commit, and the table doesn't tell either. */
    unclear: string[];
}

/** How many rows name a row; nothing when counting took too long. */
export interface RelatedCount {
    relation: number;
    rows?: number;
}

/** What the program can write for a table. */
export type ScriptKind = "select" | "insert" | "update" | "delete" | "create";

/** Each tab has a session of its own, which is opened when something is asked and closed when nothing was for some minutes. */
export interface TableExplorerRequests {
    shape: (tab: string, place: TablePlace, isNew: boolean) => Lasting<never, OpenedShape>;
    /** The rows behind `after`, or the first ones. Without a key there is no `after`: then the first `count` are read whole. */
    page: (tab: string, place: TablePlace, query: TableQuery, after: PageEnd | undefined, count: number) => Lasting<never, TablePage>;
    count: (tab: string, place: TablePlace, query: TableQuery) => Lasting<never, number>;
    /** The whole of a value that a page has cut; bytes for a binary one. */
    value: (tab: string, place: TablePlace, key: (string | null)[], column: number) => Lasting<never, string | Uint8Array | null>;
    /** Writes a binary value into a new file. Tells and answers how many bytes it has. */
    valueToFile: (tab: string, place: TablePlace, key: (string | null)[], column: number, file: string) => Lasting<number, number>;
    /** Those of several rows at once, in the order of their keys; null for a row that is gone. */
    values: (tab: string, place: TablePlace, keys: (string | null)[][], column: number) => Lasting<never, (string | Uint8Array | null)[]>;
    /** The reference systems that the database declares for columns of shapes. */
    srids: (tab: string, place: TablePlace) => Lasting<never, [column: string, srid: number][]>;
    /** All rows, for a session that writes them into a file. */
    wholeQuery: (tab: string, place: TablePlace, query: TableQuery) => Lasting<never, Statement>;
    /** The telling values of the rows that the values of a reference name. */
    labels: (tab: string, place: TablePlace, reference: number, values: string[]) => Lasting<never, [value: string, label: string][]>;
    /** Rows that a reference could name, by a part of their telling value or of their key. */
    choices: (tab: string, place: TablePlace, reference: number, typed: string) => Lasting<never, [value: string, label: string][]>;
    /** Counts up to `MOST_COUNTED` rows of each table that names this row, given by its values in the table's columns. */
    related: (tab: string, place: TablePlace, row: (string | null)[]) => Lasting<RelatedCount>;
    /** The SQL that `save` would run. */
    written: (tab: string, place: TablePlace, edits: RowEdit[]) => Lasting<never, WrittenEdit[]>;
    /** All or nothing, in one transaction; the parts tell how many rows are done. `id` is a new UUID, by which `outcome` knows the save. */
    save: (tab: string, place: TablePlace, edits: RowEdit[], id: string) => Lasting<number, Saved>;
    /** For a window that got no answer from `save`. Waits for the end of one that still runs. */
    outcome: (tab: string, place: TablePlace, id: string) => Lasting<never, SaveOutcome>;
    /** The window has noted what became of the save. */
    forgetSave: (id: string) => void;
    script: (tab: string, place: TablePlace, kind: ScriptKind) => Lasting<never, string>;
    addRelation: (connection: string, database: string | undefined, relation: Relation) => void;
    removeRelation: (connection: string, database: string | undefined, relation: Relation) => void;
    /** Ends the tab's sessions. */
    end: (tab: string) => void;
}

/** Nobody needs to know by how many more they are. */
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
