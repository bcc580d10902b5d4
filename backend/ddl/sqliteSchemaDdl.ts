import type { SchemaObject, Table } from "../metaInfo/schemaModel.ts";
import { sqliteTableDdl } from "./sqliteTableDdl.ts";

/**
 * Returns the statements that create the objects in an empty database. SQLite resolves names only when they are used, so any order works.
 */
export function sqliteSchemaDdl(objects: readonly SchemaObject[]): string[] {
    const tables = objects.filter((object): object is Table => object.kind === "table");
    return [
        ...tables.map(sqliteTableDdl.createTable),
        ...tables.flatMap(sqliteTableDdl.indexes),
        ...objects.flatMap((object) => (object.kind === "view" || object.kind === "trigger" ? [object.definition] : [])),
    ];
}
