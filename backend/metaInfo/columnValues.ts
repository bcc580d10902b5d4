import type { EngineId } from "../../language/engines.ts";
import type { EnumValueExtractor } from "./engines/enumValueExtractor.ts";
import { mssqlEnumExtractor } from "./engines/mssqlEnumValues.ts";
import { mysqlEnumExtractor } from "./engines/mysqlEnumValues.ts";
import { oracleEnumExtractor } from "./engines/oracleEnumValues.ts";
import { pgsqlEnumExtractor } from "./engines/pgsqlEnumValues.ts";
import { sqliteEnumExtractor } from "./engines/sqliteEnumValues.ts";
import type { SchemaObject, Table } from "./schemaModel.ts";

const extractors = {
    mssql: mssqlEnumExtractor,
    mysql: mysqlEnumExtractor,
    oracle: oracleEnumExtractor,
    pgsql: pgsqlEnumExtractor,
    sqlite: sqliteEnumExtractor,
} as const satisfies Record<EngineId, EnumValueExtractor>;

/** The allowed values of a table's column, if its definition lists them. `objects` are all objects of the database. */
export function columnValues(engine: EngineId, table: Table, name: string, objects: Iterable<SchemaObject>): string[] | undefined {
    const column = table.columns.find((known) => known.name === name);
    if (!column) {
        return undefined;
    }
    // The name of a user-defined type includes its schema, which may be quoted.
    const typeName = column.type.replaceAll('"', "");
    let typeValues: string[] | undefined;
    for (const object of objects) {
        if (object.kind === "type" && object.body.form === "enum" && typeName === `${object.schema}.${object.name}`) {
            typeValues = object.body.values;
        }
    }
    const checks = [...table.checks.map(({ expression }) => expression), ...(column.options.check ? [column.options.check] : [])];
    return extractors[engine].enumValues({ name, type: column.type, typeValues, checks });
}
