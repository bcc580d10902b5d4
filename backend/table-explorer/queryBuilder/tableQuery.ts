/** A condition on one column, by its name. NULL is neither equal, nor less, nor more than a value. */
export interface ColumnFilter {
    column: string;
    is: "null" | "equal" | "contained" | "less" | "more";
    /** Turns it round. Rows with NULL then fit only where the value was to be equal or contained. */
    not?: boolean;
    value?: string;
}

/** Which rows of a table are wanted, and in what order. */
export interface TableQuery {
    filters: ColumnFilter[];
    /** A condition in the user's own SQL. */
    where?: string;
    order: { column: string; descending?: boolean }[];
}
