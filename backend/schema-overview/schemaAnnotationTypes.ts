/** A relation from rows of one table to rows of another, by the values of some columns. */
export interface Relation {
    schema: string;
    table: string;
    columns: string[];
    targetSchema: string;
    targetTable: string;
    /** The same number of columns as in `columns`, in the same order. */
    targetColumns: string[];
}

/** The user's additions to a database's structure. */
export interface SchemaAnnotations {
    /** Relations that the database doesn't declare. */
    looseRelations: Relation[];
}
