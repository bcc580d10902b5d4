import { pathInSql, quotedName } from "../../../language/sqlNames.ts";
import { continueNumbers, sequenceOf } from "../../ddl/continueNumbers.ts";
import { schemaDdl } from "../../ddl/schemaDdl.ts";
import type { SchemaObject, Table } from "../../metaInfo/schemaModel.ts";
import { qualifiedBlueprintName } from "../dataUpsert.ts";
import type { SchemaFetcher } from "../../database-clone/schemaFetcher.ts";
import type { BlueprintEmitter } from "./blueprintEmitter.ts";

/** These settings are made once for all files when a database is built. */
const setting = /^set /i;

const nameOf = ({ schema, name }: Table): string => qualifiedBlueprintName(schema, name);

/**
 * Most objects are written separately. A table whose defaults call a function that reads the table is first created without them, and the
 * statements for that only appear if all objects are written together.
 */
function statements(objects: SchemaFetcher["schema"]["objects"]): string[][] {
    const alone = objects.map((object) => schemaDdl("pgsql", [object]).statements.filter((text) => !setting.test(text)));
    const known = new Set(alone.flat());
    const together = schemaDdl("pgsql", objects).statements.filter((text) => !setting.test(text));
    const others = together.filter((text) => !known.has(text));
    if (others.length === 0) {
        return alone;
    }
    const all = new Set(together);
    return objects.map((object, at) => {
        const path = pathInSql("pgsql", object.schema, object.name);
        const own = others.filter(
            (text) => object.kind === "table" && /^(?:create(?: unlogged)?|alter) table (.*)/is.exec(text)?.[1]!.startsWith(`${path} `),
        );
        return own.length === 0 ? alone[at]! : [...own, ...alone[at]!.filter((text) => all.has(text))];
    });
}

export const pgsqlBlueprintEmitter: BlueprintEmitter = {
    statements: (objects: readonly SchemaObject[]) => statements([...objects]),
    upsert(table, columns, key) {
        const isAlways = (name: string): boolean =>
            table.columns.some((column) => column.name === name && column.value.from === "identity" && column.value.always);
        const changed = columns.filter((name) => !key.includes(name) && !isAlways(name)).map((name) => quotedName("pgsql", name));
        // Partitions have the identity of their parent, but only show it since version 17.
        const overriding = "partition of" in table.options || columns.some(isAlways) ? " OVERRIDING SYSTEM VALUE" : "";
        const change =
            changed.length > 0 ? `DO UPDATE SET ${changed.map((name) => `${name} = excluded.${name}`).join(", ")}` : "DO NOTHING";
        return {
            before: `INSERT INTO ${nameOf(table)} (${columns.map((name) => quotedName("pgsql", name)).join(", ")})${overriding} VALUES`,
            after: key.length > 0 ? `ON CONFLICT (${key.map((name) => quotedName("pgsql", name)).join(", ")}) ${change}` : "",
        };
    },
    countOn: (table, whole) =>
        table.columns.flatMap((column) => {
            // All partitions share one identity.
            const shared = whole.columns.find(({ name, value }) => name === column.name && value.from === "identity");
            const sequence = sequenceOf("pgsql", nameOf(whole), shared ?? column);
            return sequence === undefined ? [] : continueNumbers("pgsql", sequence, nameOf(table), quotedName("pgsql", column.name));
        }),
    source: (table) => `ONLY ${nameOf(table)}`,
    empty: (table) => `DELETE FROM ONLY ${nameOf(table)}`,
};
