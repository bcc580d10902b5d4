/** A condition on one column, by name. NULL is neither equal to, less than nor greater than a value. */
export interface ColumnFilter {
    column: string;
    is: "null" | "equal" | "contained" | "less" | "more";
    /** Negates the condition. Rows with NULL then match only if the condition was "equal" or "contained". */
    not?: boolean;
    value?: string;
}

/** The filters and order of a table's rows. */
export interface TableQuery {
    filters: ColumnFilter[];
    /** A condition written by the user in SQL. */
    where?: string;
    order: { column: string; descending?: boolean }[];
}
