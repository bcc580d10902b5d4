import type { SchemaObject, Table, UserType } from "../metaInfo/schemaModel.ts";
import type { Sameness } from "./sameness.ts";

export interface ObjectChange {
    statements: string[];
    /** Those that must be committed before anything can use what they make. */
    ahead?: string[];
    /** Whether columns of this type are written anew, so that what uses them is in the way. */
    movesColumns?: boolean;
    /** What is gone for good afterwards, or why the server may refuse it, as sentences. */
    loses?: string;
    costs?: string;
    /** Why the server will refuse it, as far as that can be known. */
    fails?: string;
}

export interface Surroundings {
    sameness: Sameness;
    /** "MariaDB" among them. */
    version: string;
    /** Those of the database that is changed. */
    tables: readonly Table[];
    types: readonly UserType[];
}

/** How an engine changes everything but its tables. */
export interface ObjectWords {
    /** Whether the server refuses to change what such an object needs while the object is there. */
    isInTheWay(object: SchemaObject): boolean;
    drop(object: SchemaObject): string;
    /** Makes an object like another one where it stands, but for comments. Nothing where it must be dropped and made anew. */
    change(from: SchemaObject, to: SchemaObject, surroundings: Surroundings): ObjectChange | undefined;
    comments(from: SchemaObject, to: SchemaObject): string[];
}
