// An import has two halves: one reads the file and makes its texts values, the other writes rows into a table.
import type { Target } from "../connections/savedConnection.ts";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";

/** One column of the table that gets the rows. */
export interface ImportColumn {
    name: string;
    type: CanonicalType;
}

/**
 * Rows ready to write: each value in the one spelling that all writers take ("2026-04-03 07:58:00", "12.50", "true", bytes as
 * pairs of hexadecimal digits). `lines` tells where in the file each began, from 1.
 */
export interface ImportRows {
    lines: number[];
    rows: (string | null)[][];
}

/** A row that isn't in the table, and why. */
export interface LeftOutRow {
    line: number;
    column?: string;
    value?: string;
    why: string;
}

/** What the file gives, block by block, in its order. The rows whose texts don't fit their columns come apart. */
export type RowSource = AsyncIterable<ImportRows & { leftOut: LeftOutRow[] }>;

/** How the rows lie in a file. */
export type FileForm =
    | { kind: "delimited"; encoding: string; delimiter: string; hasNames: boolean; /** How many values a line has. */ width: number }
    /** `names` are those of all its objects, in the order in which they first come; `within` is the member that lists them. */
    | { kind: "json"; encoding: string; names: string[]; within?: string }
    /** Anything above the row `from` isn't part of the table: a title, a date. */
    | { kind: "xlsx"; sheet: string; hasNames: boolean; from: number };

/** A column of the table and where its values come from. */
export interface FileColumn extends ImportColumn {
    /** The number of the file's column, from 0. */
    from: number;
    /**
     * What an empty value is. "as written" tells them apart as the file does: nothing is NULL, two quotes are an empty text. Where
     * the type has no empty text, it is always NULL.
     */
    empty: "null" | "text" | "as written";
    /** A word that stands for NULL: "\N". */
    nullWord?: string;
    /** The table takes no NULL there. */
    isRequired?: boolean;
    /** How "03/04/2026" is meant; missing where no value leaves it open. */
    dayFirst?: boolean;
}

/** What is read of a file, and how. It is a plain value, so that it can go to another process. */
export interface FilePlan {
    file: string;
    /** The size (bytes) and the last change (ms since 1970) of the file that the plan was made for. Another one would be read wrongly. */
    size?: number;
    modified?: number;
    form: FileForm;
    /** Whether numbers are written as "12,50". */
    decimalComma: boolean;
    columns: FileColumn[];
}

/** Where the rows go. */
export interface ImportTarget {
    /** The connection, in the database that has the table. */
    target: Target;
    /** Empty where the engine has none. */
    schema: string;
    table: string;
    /** The import makes the table, and takes it away again when it doesn't come to its end. */
    isNew: boolean;
}

export interface ImportOptions {
    /** The first row that doesn't fit, or that the server refuses, ends the import. Otherwise such rows are left out. */
    stopsAtBadRow: boolean;
}

/** How far it is, and what was left out since the last time. */
export interface ImportProgress {
    /** Rows that the server has taken. */
    written: number;
    leftOut: LeftOutRow[];
    /** Whether the table can't take rows back. */
    isLasting: boolean;
    /** What is in the table when the import hasn't finished, as a sentence. */
    remains?: string;
}

export interface ImportOutcome {
    written: number;
    leftOut: number;
    /** What else there is to know of the table, as sentences. */
    notes: string[];
}
