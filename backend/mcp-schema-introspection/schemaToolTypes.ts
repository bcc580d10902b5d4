/** One of the objects with rows, as a list of them says it. */
export interface ListedTable {
    /** "" where the engine has none. */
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

/** What the page for a table's schema shows. */
export interface DescribedTable extends Pick<ListedTable, "schema" | "name" | "kind" | "comment"> {
    /** As it is written in SQL. */
    path: string;
    columns: DescribedColumn[];
}
