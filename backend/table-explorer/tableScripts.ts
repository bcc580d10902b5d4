/*
 * Writes a script for a table in one of five kinds. `tableScript` builds SELECT and INSERT from
 * the columns of the shape, and passes the columns with their roles to templates for UPDATE and
 * DELETE. For the fifth kind, `createScript` reads the statements that SQLite has kept, or
 * generates them from the known objects, including those that `belongsTo` assigns to the table.
 */
import { nameInSql, pathInSql } from "../../language/sqlNames.ts";
import { schemaDdl } from "../ddl/schemaDdl.ts";
import { beforeMore, consoleScript } from "../ddl/scriptText.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";
import type { OpenedTable } from "./openedTable.ts";
import type { ScriptKind } from "./requests.ts";
import { deleteScriptTemplate, updateScriptTemplate } from "./scriptTemplates.ts";

const list = (lines: readonly string[]): string => lines.map((line) => `    ${line}`).join(",\n");

/** SQLite keeps the statements that created a table and everything that belongs to it. */
const sqliteStatements = "SELECT sql FROM sqlite_schema WHERE tbl_name = ? AND sql IS NOT NULL ORDER BY type = 'table' DESC, name";

/** Whether an object is created and dropped together with the table, although the catalog lists it separately. */
function belongsTo(table: SchemaObject, { kind, schema, signature, options }: SchemaObject): boolean {
    // The owner is a path such as "public"."orders"."id". Without its quotes it is compared with
    // `public.orders.`, whose final dot keeps `orders` from claiming the sequences of
    // `orders_old`.
    const ownedBy = options["owned by"]?.replaceAll('"', "") ?? "";
    return (
        (["trigger", "rule", "policy"].includes(kind) && schema === table.schema && signature === table.name)
        || (kind === "sequence" && ownedBy.startsWith(`${table.schema}.${table.name}.`))
    );
}

async function createScript(
    { session, engine, place }: OpenedTable,
    object: SchemaObject | undefined,
    objects: readonly SchemaObject[],
): Promise<string> {
    // Views in SQLite don't take this way, but get generated statements like the objects of other
    // engines.
    if (engine === "sqlite" && object?.kind === "table") {
        // The table's own statement comes first, because its indexes and triggers can't be created
        // before it.
        const rows = await session.rows({ text: sqliteStatements, parameters: [place.name] });
        // A final semicolon is removed and added again after `beforeMore`, so that no statement
        // ends with two.
        return rows.map(([sql]) => `${beforeMore(String(sql).trim().replace(/;$/, ""))};`).join("\n\n");
    }
    if (!object) {
        throw new Error(`The structure of ${place.name} isn't known. Refresh the database.`);
    }
    const { statements, missing } = schemaDdl(engine, [object, ...objects.filter((other) => belongsTo(object, other))]);
    // If nothing could be written, the reasons become the error. If only some parts are missing,
    // the reasons become comments above the script.
    if (statements.length === 0) {
        throw new Error(missing.join(" "));
    }
    return [...missing.map((sentence) => `-- ${sentence}`), consoleScript(engine, statements)].join("\n");
}

/** Returns a script template for the table, to be completed and executed by the user. */
export async function tableScript(kind: ScriptKind, table: OpenedTable, objects: readonly SchemaObject[]): Promise<string> {
    const { engine, place, shape } = table;
    const { schema, name } = place;
    const { columns, key } = shape;
    const object = objects.find((other) => other.schema === schema && other.name === name && "columns" in other);
    // Stays empty if the table isn't among the known objects. The script is still written then,
    // but no column counts as an identity.
    const known = new Map((object && "columns" in object ? object.columns : []).map((column) => [column.name, column]));
    const path = pathInSql(engine, schema, name);
    const metadata = {
        columns: columns.map((column, at) => ({
            name: column.name,
            isPrimaryKey: key.includes(at),
            isIdentity: known.get(column.name)?.value.from === "identity",
        })),
    };
    switch (kind) {
        case "select":
            return `SELECT\n${list(columns.map((column) => nameInSql(engine, column.name)))}\nFROM ${path};`;
        case "insert": {
            // Columns that the server can fill are left out. If none remain, those with defaults
            // are used after all: with a fixed `id` and a `created` that has a default, `given` is
            // empty and `wanted` is `created`.
            const given = columns.filter(({ fixed, hasDefault }) => !fixed && !hasDefault);
            const wanted = given.length > 0 ? given : columns.filter(({ fixed }) => !fixed);
            return `INSERT INTO ${path} (\n${list(wanted.map((column) => nameInSql(engine, column.name)))}\n) VALUES (\n${list(wanted.map(({ type }) => `<${type}>`))}\n);`;
        }
        case "update":
            return updateScriptTemplate({ engine, schema, tableName: name, metadata });
        case "delete":
            return deleteScriptTemplate({ engine, schema, tableName: name, metadata });
        case "create":
            return createScript(table, object, objects);
    }
}
