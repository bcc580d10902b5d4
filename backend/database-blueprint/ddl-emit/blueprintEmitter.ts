import type { SchemaObject, Table } from "../../metaInfo/schemaModel.ts";
import type { UpsertFrame } from "../dataUpsert.ts";

/** What differs by engine in the files of a blueprint. */
export interface BlueprintEmitter {
    /** The statements of each object, in the order of the objects. */
    statements: (objects: readonly SchemaObject[]) => string[][];
    /** Puts rows into a table, or makes those with the same key what they were. Without a key there must be no others. */
    upsert: (table: Table, columns: readonly string[], key: readonly string[]) => UpsertFrame;
    /** Before and after a table's rows. */
    settings?: readonly string[];
    countOn?: (table: Table) => string[];
    /** How a value is asked for, so that none of its digits is lost. */
    exactColumn?: (name: string, type: string) => string;
    /** Whether `exactColumn` gives values as they stand in a statement. */
    givesLiterals?: boolean;
    /** A column that tells the rows apart in every table, though no definition has it. */
    rowNumber?: (table: Table) => string | undefined;
    /** What rows are asked from, if not the table: others would come along. */
    source?: (table: Table) => string;
    /** Empties a table whose rows nothing tells apart. */
    empty: (table: Table) => string;
}
