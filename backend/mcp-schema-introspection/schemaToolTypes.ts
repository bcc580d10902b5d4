/** A table or view as it appears in a list. */
export interface ListedTable {
    /** Empty if the engine has no schemas. */
    schema: string;
    name: string;
    kind: "table" | "view" | "materialized view";
    comment: string;
    columns: number;
}

export interface DescribedColumn {
    name: string;
    type: string;
    nullable: boolean;
    isPrimaryKey: boolean;
    comment: string;
}

/** The content of the page for a table's schema. */
export interface DescribedTable extends Pick<ListedTable, "schema" | "name" | "kind" | "comment"> {
    /** The path as it is written in SQL. */
    path: string;
    columns: DescribedColumn[];
}
