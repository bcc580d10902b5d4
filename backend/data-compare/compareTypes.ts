import type { ResultColumn } from "../sessions/engineSession.ts";

/** Where the rows of one side are. */
export interface ComparePlace {
    connection: string;
    /** Nothing for the one that the connection begins in. */
    database?: string;
}

/** A table, a view, or what a query gives. */
export type RowSet = { schema: string; name: string } | { query: string };

/** Two columns that hold the same thing. */
export interface MatchedColumn {
    target: string;
    source: string;
    /** Rows that have the same values in all columns of the key are the same row. */
    isKey: boolean;
}

/** The target is what may be changed until it is like the source. */
export interface ComparedPair {
    target: RowSet;
    source: RowSet;
    columns: MatchedColumn[];
}

/** What counts as equal. Keys are always compared by what they mean, and letter by letter. */
export interface CompareOptions {
    /** 1.0 and 1, 0.5 and .50. */
    numbersByValue: boolean;
    /** Times are compared to the digits of a second that both columns have. */
    timesToCommonDigits: boolean;
    ignoresCase: boolean;
    /** At the end of a text. */
    ignoresBlanks: boolean;
    /** Some engines know no empty text. */
    emptyIsNull: boolean;
}

export interface CompareCounts {
    equal: number;
    changed: number;
    /** Only in the source: missing in the target. */
    missing: number;
    /** Only in the target. */
    extra: number;
    /** Rows of either side whose key another row of it has, too. */
    repeated: number;
    /** Those of the target among them: a statement that finds one of them by its key finds the others, too. */
    repeatedInTarget: number;
}

/** How far one of the pairs is. */
export interface CompareProgress {
    pair: number;
    /** Rows that have been read. */
    target: number;
    source: number;
}

/** A matched column as both sides have it. */
export interface ComparedColumn {
    target: ResultColumn;
    source: ResultColumn;
    isKey: boolean;
}

export interface ComparedRows extends CompareCounts {
    columns: ComparedColumn[];
    /** How many wanted values each column of the target would take otherwise than they are. */
    losses: number[];
    /** Has the rows that differ. */
    file: string;
    ms: number;
}

/** What became of one pair. */
export type PairOutcome = ComparedRows | { failure: string };

/** What a row that differs is. */
export type DifferenceKind = "changed" | "missing" | "extra";

/**
 * A row that differs lies in its result's file as: its kind, its number from 1, the numbers of the columns that differ, all values
 * as they are wanted, and behind them those of the target that are written otherwise. An extra row has its own values.
 */
export const FIRST_VALUE = 3;

/** Which rows of a kind shall change the target: all or none, but for single ones, by their numbers. */
export interface TakenKind {
    all: boolean;
    except: number[];
}
export type TakenRows = Record<DifferenceKind, TakenKind>;

/** How many rows that are. */
export const takenCount = ({ all, except }: TakenKind, count: number): number => (all ? count - except.length : except.length);

export interface WrittenChange {
    kind: DifferenceKind;
    /** Changes exactly one row. */
    sql: string;
    /** What must stand before and behind it. */
    around?: [before: string, after: string];
    /** Where the values of a new row begin in `sql`. New rows whose statements are the same up to there can come in one. */
    values?: number;
}

/** The beginning of a script, and what the user should know of the whole. */
export interface ShownScript {
    changes: WrittenChange[];
    notes: string[];
}
