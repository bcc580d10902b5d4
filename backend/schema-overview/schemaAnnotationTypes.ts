/** Rows of one table that name rows of another by the values in some of their columns. */
export interface Relation {
    schema: string;
    table: string;
    columns: string[];
    targetSchema: string;
    targetTable: string;
    /** As many as `columns`, in their order. */
    targetColumns: string[];
}

/** What the user has added to what a database says of its structure. */
export interface SchemaAnnotations {
    /** Relations that the database doesn't declare. */
    looseRelations: Relation[];
}
