import type { Cell, ResultColumn } from "../sessions/engineSession.ts";

/** Collects a statement's values while its text is written. */
export interface StatementValues {
    parameters: string[];
}

export interface ValueColumn extends Pick<ResultColumn, "type" | "kind" | "codePage"> {
    /** The storage class of the value, which can differ for each value in SQLite. */
    storage?: string;
    /** See `ExplorerColumn`. */
    collation?: string;
    /** Whether the column gets the value, and isn't only compared with it. */
    isAssigned?: boolean;
}

/** The clauses of a query without their keywords. */
export interface QueryParts {
    select: string;
    from: string;
    where?: string;
    order?: string;
}

/** An expression that replaces a column, and the type of its values. */
export interface StandIn {
    name: string;
    column: ValueColumn;
}

/** How rows are sorted by a column, and how the rows after a value are found. */
export interface Placing extends StandIn {
    /** The expression for the value that marks a row's position. */
    value: string;
    /** The expression that is compared with such a value, if it isn't `name`. */
    compared?: string;
    /** A condition that is true for all rows from this value on, and for few others. Used when `compared` can't use an index. */
    near?: (value: string, descending: boolean) => string | undefined;
    /** Whether rows with different values may have the same position. */
    isPart?: boolean;
}

/** What the table explorer needs to know about an engine's SQL. */
export interface TableExplorerProvider {
    /** Whether NULLs come first in ascending order. In descending order they are at the other end. */
    nullsFirst: boolean;
    /** Whether a page with only NULLs is slow if it is also sorted by them. */
    dropsNullOrder: boolean;
    /** Writes a value for a comparison or an assignment. It is passed as a parameter or as digits, so no text can break out of it. */
    value(column: ValueColumn, value: NonNullable<Cell>, values: StatementValues): string;
    /** Returns a query for the first `rows` rows. */
    first(query: QueryParts, rows: number): string;
    /** For columns whose order in the server differs from the comparison with their displayed values. */
    placing?(name: string, column: ResultColumn): Placing | undefined;
    /** Makes a query sort by complete keys, if the server would otherwise only use their beginnings. */
    byWholeKeys?(query: string, key: readonly ResultColumn[]): string;
    /** For columns that don't compare as equal to their displayed values. */
    asShown?(name: string, column: ResultColumn): StandIn | undefined;
    /** The time as it is shown, for columns whose values have their own time zones. */
    ownClock?(name: string, column: ResultColumn): string | undefined;
    /** Reads a column in full, if the driver would cut some values. */
    uncut?(name: string): string;
    /** The first `letters` characters of a long text. Undefined for columns without long texts. */
    beginning?(name: string, column: ResultColumn, letters: number): string | undefined;
    /** The column's values as text, to search for a part of them. */
    textOf(name: string, column: ResultColumn): string;
    /** Whether LIKE ignores case only for ASCII letters. */
    foldsOnlyAscii?: boolean;
    /** Whether every column may contain any text. Times are always texts there. */
    holdsAnyText?: boolean;
    /** Whether an empty text is NULL, which no comparison finds. */
    emptyIsNull?: boolean;
    /** Whether years after 9999 are supported. */
    hasLaterYears?: boolean;
    /** Whether a bracket in a LIKE pattern starts a set of characters. */
    hasLetterChoices?: boolean;
    /** Compares with a LIKE pattern, ignoring case. The pattern's special characters are escaped with `!`. */
    like(text: string, pattern: string): string;
    /** Executed in each new session that reads rows for a tab. */
    reads?: string;
    /** Executed before any changes. Without it, the server would truncate or convert values that don't fit. */
    strictly?: string;
    /**
     * For engines in which the session decides whether foreign keys are enforced. `tried` fails if the table's foreign keys can't work at
     * all.
     */
    foreignKeys?: { on: string; off: string; tried: (path: string) => string };
    begin?: string;
    /**
     * The query for the identifier of an open transaction, and the statement that terminates its session while it is still open. A session
     * that has lost its client may still commit. Only needed if `locked` doesn't wait for rows that the session has added.
     */
    lostSession?: { name: string; end: (name: string) => string };
    commit: string;
    rollback: string;
    /** Locks the rows that a query reads until the transaction ends. */
    locked(query: Required<Pick<QueryParts, "select" | "from" | "where">>): string;
}
