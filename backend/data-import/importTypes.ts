// An import has two halves: one reads the file and converts its texts into values, the other writes rows into a table.
import type { Target } from "../connections/savedConnection.ts";
import type { CanonicalType } from "../cross-engine/canonicalType.ts";

/** A column of the table that receives the rows. */
export interface ImportColumn {
    name: string;
    type: CanonicalType;
}

/**
 * Rows that are ready to write. Each value has the one spelling that all writers accept ("2026-04-03 07:58:00", "12.50", "true", bytes as
 * pairs of hexadecimal digits). `lines` has the line in the file where each row begins, from 1.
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

/** The rows of the file, block by block and in order. Rows whose texts don't fit their columns are listed separately. */
export type RowSource = AsyncIterable<ImportRows & { leftOut: LeftOutRow[] }>;

/** How the rows are laid out in a file. */
export type FileForm =
    | {
          kind: "delimited";
          encoding: string;
          delimiter: string;
          hasNames: boolean;
          /** The number of values per line. */
          width: number;
          /** The number of empty values after them, since some programs end each line with a delimiter. */
          more?: number;
          /** Whether a quote within a value is written as \", as some databases do, instead of being doubled. */
          hasSlashes?: boolean;
          /** Whether quotes belong to the text, as in `"Big" Joe`, instead of enclosing values. */
          areQuotesText?: boolean;
          /** The line with the names if there are titles or notes above it, which aren't part of the table. */
          from?: number;
          /** The number of lines above it that are left out. */
          notes?: number;
          /** Whether the last column has no name, so that the line with the names has one value fewer than the others. */
          isUnnamed?: boolean;
          /** Whether lines such as ";;;" are rows. */
          keepsEmpty?: boolean;
          /** Whether lines end with their last value, whatever the width, as some spreadsheets write them. */
          endsEarly?: boolean;
      }
    /**
     * `names` are the member names of all objects, in the order of their first appearance; `within` is the member that contains the list of
     * rows, after the objects around it.
     */
    | { kind: "json"; encoding: string; names: string[]; within?: string[] }
    /** Everything above row `from` isn't part of the table, such as a title or a date. */
    | { kind: "xlsx"; sheet: string; hasNames: boolean; from: number; notes?: number };

/** A column of the table and the source of its values. */
export interface FileColumn extends ImportColumn {
    /** The column's number in the file, from 0. */
    from: number;
    /**
     * What an empty value means. With "as written", no value at all is NULL and two quotes are an empty text, as in the file. If the type
     * has no empty text, an empty value is always NULL.
     */
    empty: "null" | "text" | "as written";
    /** A word that means NULL, such as "\N". */
    nullWord?: string;
    /** Whether the table refuses NULL in this column. */
    isRequired?: boolean;
    /** The order of day and month in dates such as "03/04/2026"; missing if no value is ambiguous. */
    dayFirst?: boolean;
    /** Whether dates such as "25.12.26" seem to begin with the year. Then they are left out. */
    isYearFirst?: boolean;
    /** The only currency that its amounts may have. */
    currency?: string;
    /** Whether its numbers have a decimal comma, if that differs from the rest of the file. */
    decimalComma?: boolean;
}

/** What to read from a file, and how. A plain value, so that it can be sent to another process. */
export interface FilePlan {
    file: string;
    /**
     * The size (in bytes) and the time of the last change (in milliseconds since 1970) of the file that the plan was made for. Any other
     * file would be misread.
     */
    size?: number;
    modified?: number;
    form: FileForm;
    /** Whether numbers have a decimal comma, as in "12,50". */
    decimalComma: boolean;
    columns: FileColumn[];
}

/** The table that receives the rows. */
export interface ImportTarget {
    /** The connection, in the table's database. */
    target: Target;
    /** Empty if the engine has no schemas. */
    schema: string;
    table: string;
    /** Whether the import creates the table. If the import doesn't finish, the table is dropped again. */
    isNew: boolean;
}

export interface ImportOptions {
    /** Whether the first row that doesn't fit, or that the server refuses, ends the import. Otherwise such rows are left out. */
    stopsAtBadRow: boolean;
}

/** The progress of an import, with the rows left out since the last report. */
export interface ImportProgress {
    /** Rows that the server has accepted. */
    written: number;
    leftOut: LeftOutRow[];
    /** Whether the table can't undo changes. */
    isLasting: boolean;
    /** A sentence that says what is in the table after an import that didn't finish. */
    remains?: string;
}

export interface ImportOutcome {
    written: number;
    leftOut: number;
    /** Further sentences for the user about the table. */
    notes: string[];
}
