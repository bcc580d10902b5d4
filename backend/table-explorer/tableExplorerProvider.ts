import type { Cell, ResultColumn } from "../sessions/engineSession.ts";

/** Gathers the values of a statement while its text is written. */
export interface StatementValues {
    parameters: string[];
}

/** A column and how a value lies in it, which SQLite decides for each value. */
export type ValueColumn = Pick<ResultColumn, "type" | "kind"> & { storage?: string };

/** The parts of a query, without their keywords. */
export interface QueryParts {
    select: string;
    from: string;
    where?: string;
    order?: string;
}

/** An expression in a column's place, and the kind of its values. */
export interface StandIn {
    name: string;
    column: ValueColumn;
}

/** How rows are put in the order of a column by `name`, and found behind a value. */
export interface Placing extends StandIn {
    /** Gives the value that says where a row comes in that order. */
    value: string;
    /** What is compared with such a value, if it isn't `name`. */
    compared?: string;
    /** Holds for all rows from such a value on, and for few others; for an index that doesn't serve `compared`. */
    near?: (value: string, descending: boolean) => string | undefined;
    /** Whether rows with different values may come at the same place. */
    isPart?: boolean;
}

/** What the table explorer must know of an engine's SQL. */
export interface TableExplorerProvider {
    /** Where NULLs stand in an ascending order; in a descending one they stand at the other end. */
    nullsFirst: boolean;
    /** Whether a page of NULLs alone is quick only when it isn't ordered by them. */
    dropsNullOrder: boolean;
    /** A value for a comparison or an assignment. No text can end it: it goes as a parameter, or as digits. */
    value(column: ValueColumn, value: NonNullable<Cell>, values: StatementValues): string;
    /** Ends behind so many rows. */
    first(query: QueryParts, rows: number): string;
    /** For columns that the server orders differently than it compares them with the value that they show. */
    placing?(name: string, column: ResultColumn): Placing | undefined;
    /** Has a query order its rows by all of their keys, where the server would else stop after their beginnings. */
    byWholeKeys?(query: string, key: readonly ResultColumn[]): string;
    /** For columns that don't equal the very value that they show. */
    asShown?(name: string, column: ResultColumn): StandIn | undefined;
    /** So many letters of a column's long texts, and shorter ones whole; nothing for columns that have no long texts. */
    beginning?(name: string, column: ResultColumn, letters: number): string | undefined;
    /** The column's values as texts, so that a part can be sought. */
    textOf(name: string, column: ResultColumn): string;
    /** Whether LIKE knows the capitals of English letters only. */
    foldsOnlyAscii?: boolean;
    /** Whether times are kept as texts. */
    hasTimesAsTexts?: boolean;
    /** Whether there are years behind 9999. */
    hasLaterYears?: boolean;
    /** Whether a bracket in a pattern of LIKE begins a choice of letters. */
    hasLetterChoices?: boolean;
    /** Looks for a pattern of LIKE, whose own signs have a `!` in front, without regard to case. */
    like(text: string, pattern: string): string;
    /** Run before anything is changed, where the server would else cut values that don't fit, or make others of them. */
    strictly?: string;
    /** Where the session says whether foreign keys hold. `tried` is refused where those of a table can't work at all. */
    foreignKeys?: { on: string; off: string; tried: (path: string) => string };
    begin?: string;
    /**
     * Names the session, and ends the one of that name as long as it is there. A session that has lost its client may still commit. It
     * has to be ended where `locked` doesn't wait for rows that it has added.
     */
    lostSession?: { name: string; end: (name: string) => string };
    commit: string;
    rollback: string;
    /** Keeps others from changing the rows that a query of the transaction has read. */
    locked(query: Required<Pick<QueryParts, "select" | "from" | "where">>): string;
}
