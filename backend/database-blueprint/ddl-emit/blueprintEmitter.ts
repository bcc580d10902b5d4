import type { SchemaObject, Table } from "../../metaInfo/schemaModel.ts";
import type { UpsertFrame } from "../dataUpsert.ts";

/** The differences between engines in the files of a blueprint. */
export interface BlueprintEmitter {
    /** The statements of each object, in the order of the objects. */
    statements: (objects: readonly SchemaObject[]) => string[][];
    /** Inserts rows into a table, or updates rows with the same key. Without a key, the table must be empty. */
    upsert: (table: Table, columns: readonly string[], key: readonly string[]) => UpsertFrame;
    /** Statements before a table's rows, and statements after them. */
    settings?: readonly string[];
    /** `whole` is the table that a partition belongs to, or else the table itself. */
    countOn?: (table: Table, whole: Table) => string[];
    /** The expression that reads a value with all its digits. */
    exactColumn?: (name: string, type: string) => string;
    /** Whether `exactColumn` returns SQL literals. */
    givesLiterals?: boolean;
    /** A hidden column that identifies the rows of any table. */
    rowNumber?: (table: Table) => string | undefined;
    /** The source of the rows, if selecting from the table itself would include rows of other tables. */
    source?: (table: Table) => string;
    /** Deletes all rows of a table that has no key. */
    empty: (table: Table) => string;
}
