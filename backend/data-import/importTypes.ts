// An import has two halves: one reads the file and makes its texts values, the other writes rows into a table.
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
