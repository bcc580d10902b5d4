import { nameInSql, quotedName } from "../../language/sqlNames.ts";
import { withStatesOf } from "../database-clone/pausedEvents.ts";
import type { DatabaseSchema, SchemaObject } from "../metaInfo/schemaModel.ts";
import { withStorageOf } from "./mssqlStorage.ts";

const ownSchema = ({ options, objects }: DatabaseSchema): string | undefined => options.schema ?? objects[0]?.schema;

/**
 * Returns the source as if its objects were in the target's schema. In Oracle, each login has its own schema, and those of two logins on one
 * server always have different names. In MySQL, events are as active as the target's, and in SQL Server, tables and indexes are stored in the
 * same way.
 */
export function inSchemaOf(target: DatabaseSchema, source: DatabaseSchema): DatabaseSchema {
    if (source.engine === "mysql") {
        return { ...source, objects: withStatesOf(target.objects, source.objects) };
    }
    if (source.engine === "mssql") {
        return { ...source, objects: withStorageOf(target, source) };
    }
    const [to, from] = [ownSchema(target), ownSchema(source)];
    if (source.engine !== "oracle" || to === undefined || from === undefined || to === from) {
        return source;
    }
    const moved = (schema: string): string => (schema === from ? to : schema);
    const names = new Set(source.objects.map(({ name }) => name.toUpperCase()));
    const reference = new RegExp(String.raw`(?<![\w$#".])("?)${from.replaceAll(/\W/g, String.raw`\$&`)}\1(?=\s*\.\s*"?([\w$#]+))`, "gi");
    /** An alias may have the same name as the schema, but isn't followed by the name of an object. */
    const inText = (text: string): string =>
        text.replace(reference, (found, quote: string, name: string) =>
            names.has(name.toUpperCase()) ? (quote ? quotedName : nameInSql)("oracle", to) : found,
        );
    const objects = JSON.parse(JSON.stringify(source.objects), (field, value: unknown) => {
        if (field === "needs") {
            return (value as string[]).map((need) => {
                const [kind, schema = "", ...rest] = JSON.parse(need) as string[];
                return JSON.stringify([kind, moved(schema), ...rest]);
            });
        }
        if (typeof value !== "string") {
            return value;
        }
        return field === "schema" || field === "targetSchema" ? moved(value) : inText(value);
    }) as SchemaObject[];
    return { ...source, objects };
}
