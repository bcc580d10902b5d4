import type { ResultColumn } from "../sessions/engineSession.ts";

/** The connection and database of one side. */
export interface ComparePlace {
    connection: string;
    /** Undefined for the connection's default database. */
    database?: string;
}

/** A table, a view, or the result of a query. */
export type RowSet = { schema: string; name: string } | { query: string };

/** Two columns with the same meaning. */
export interface MatchedColumn {
    target: string;
    source: string;
    /** Rows with the same values in all key columns are the same row. */
    isKey: boolean;
}

/** The target is changed until it is like the source. */
export interface ComparedPair {
    target: RowSet;
    source: RowSet;
    columns: MatchedColumn[];
}

/** What counts as equal. Keys are always compared by value, and with exact letters. */
export interface CompareOptions {
    /** Whether 1.0 equals 1, and .50 equals 0.5. */
    numbersByValue: boolean;
    /** Whether times are compared to the precision that both columns have. */
    timesToCommonDigits: boolean;
    ignoresCase: boolean;
    /** Whether spaces at the end of a text are ignored. */
    ignoresBlanks: boolean;
    /** Whether an empty text equals NULL. Some engines don't have empty texts. */
    emptyIsNull: boolean;
}

export interface CompareCounts {
    equal: number;
    changed: number;
    /** Rows that only the source has. */
    missing: number;
    /** Rows that only the target has. */
    extra: number;
    /** Rows of either side that share their key with another row of the same side. */
    repeated: number;
    /** The target's share of these. A statement that finds one of them by its key also finds the others. */
    repeatedInTarget: number;
}

/** The progress of one pair. */
export interface CompareProgress {
    pair: number;
    /** The number of rows that have been read. */
    target: number;
    source: number;
}

/** The two columns of a match, as each side describes them. */
export interface ComparedColumn {
    target: ResultColumn;
    source: ResultColumn;
    isKey: boolean;
}

export interface ComparedRows extends CompareCounts {
    columns: ComparedColumn[];
    /** For each column, the number of values from the source that the target can't store unchanged. */
    losses: number[];
    /** Contains the rows that differ. */
    file: string;
    ms: number;
}

/** The result of comparing one pair. */
export type PairOutcome = ComparedRows | { failure: string };

/** What is wrong with a row of the target. */
export type DifferenceKind = "changed" | "missing" | "extra";

/**
 * The number of columns before the first value in the file of a result. Each row contains its kind, its number (from 1), the numbers of the
 * columns that differ, all wanted values, and then the target's values if they are written differently. An extra row contains its own
 * values.
 */
export const FIRST_VALUE = 3;

/** The rows of one kind to change: all or none, except for individual rows, by their numbers. */
export interface TakenKind {
    all: boolean;
    except: number[];
}
export type TakenRows = Record<DifferenceKind, TakenKind>;

/** The number of rows that are ticked. */
export const takenCount = ({ all, except }: TakenKind, count: number): number => (all ? count - except.length : except.length);

export interface WrittenChange {
    kind: DifferenceKind;
    /** Changes exactly one row. */
    sql: string;
    /** Statements that must run before and after it. */
    around?: [before: string, after: string];
    /**
     * The position in `sql` where the values of a new row begin. Inserts with the same text up to there can be combined into one statement.
     */
    values?: number;
}

/** The beginning of a script, and notes about the script as a whole. */
export interface ShownScript {
    changes: WrittenChange[];
    notes: string[];
}
