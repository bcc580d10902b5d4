import type { SchemaObject, Table, UserType } from "../metaInfo/schemaModel.ts";
import type { Sameness } from "./sameness.ts";

export interface ObjectChange {
    statements: string[];
    /** Statements that must be committed before others can use what they create. */
    ahead?: string[];
    /**
     * Whether objects that use this one may be in the way: those that use a column whose type is rewritten, or that SQL Server has bound to
     * what they use.
     */
    disturbsUsers?: boolean;
    /** Sentences about data that is permanently lost, and about what the change costs or why it may be refused. */
    loses?: string;
    costs?: string;
    /** Why the server will refuse the change, as far as that can be known. */
    fails?: string;
}

export interface Surroundings {
    sameness: Sameness;
    /** Contains "MariaDB" where that applies. */
    version: string;
    /** The tables of the database that is changed. */
    tables: readonly Table[];
    types: readonly UserType[];
    /** The triggers of a view that stay. */
    triggersOf(view: SchemaObject): SchemaObject[];
}

/** How an engine changes all kinds of objects except tables. */
export interface ObjectWords {
    /** Whether the server refuses to change the things that such an object needs while the object exists. */
    isInTheWay(object: SchemaObject): boolean;
    drop(object: SchemaObject): string;
    /** Changes an object in place, except for its comments. Returns undefined if it must be dropped and recreated. */
    change(from: SchemaObject, to: SchemaObject, surroundings: Surroundings): ObjectChange | undefined;
    comments(from: SchemaObject, to: SchemaObject): string[];
}
