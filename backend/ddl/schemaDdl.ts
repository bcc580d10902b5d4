import type { EngineId } from "../../language/engines.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";
import { writableParts } from "./hiddenExpressions.ts";
import { mssqlSchemaDdl } from "./mssqlSchemaDdl.ts";
import { mysqlSchemaDdl } from "./mysqlSchemaDdl.ts";
import { oracleSchemaDdl } from "./oracleSchemaDdl.ts";
import { pgsqlSchemaDdl } from "./pgsqlSchemaDdl.ts";
import { sqliteSchemaDdl } from "./sqliteSchemaDdl.ts";

const writers = {
    mssql: mssqlSchemaDdl,
    mysql: mysqlSchemaDdl,
    oracle: oracleSchemaDdl,
    pgsql: pgsqlSchemaDdl,
    sqlite: sqliteSchemaDdl,
} as const satisfies Record<EngineId, (objects: readonly SchemaObject[]) => string[]>;

export interface SchemaDdl {
    /** In an order that works in an empty database. */
    statements: string[];
    /** What can't be written, with the reason, as sentences. */
    missing: string[];
}

const calledObject = ({ kind, schema, name }: SchemaObject): string =>
    `The ${kind === "other" ? "object" : kind} ${[schema, name].filter(Boolean).join(".")}`;

/** Returns why an object can't be written. Without a text that the login isn't allowed to see, the result would be a different object. */
function whyNot(engine: EngineId, object: SchemaObject): string | undefined {
    if ("definition" in object && object.definition === "") {
        const why = engine === "mssql" ? "it is encrypted or isn't written in SQL, or " : "";
        return `${calledObject(object)} is left out: ${why}your login isn't allowed to read its text.`;
    }
    if (object.kind === "table" && "foreign" in object.options) {
        return `${calledObject(object)} is left out: its rows are in another database, and the connection to it isn't known.`;
    }
    return undefined;
}

/** Returns the DDL of objects of any kind with everything that belongs to them: of a complete database, or of a single object. */
export function schemaDdl(engine: EngineId, objects: readonly SchemaObject[]): SchemaDdl {
    const readable = objects.filter((object) => whyNot(engine, object) === undefined);
    const written = engine === "mssql" ? readable.map(writableParts) : readable;
    const withoutPartitions = engine === "oracle" ? written.filter(({ options }) => "partitioned" in options) : [];
    return {
        statements: writers[engine](written),
        missing: [
            ...(written.some((object, at) => object !== readable[at])
                ? ["Checks, defaults and formulas of computed columns are left out where the server doesn't show them to your login."]
                : []),
            ...objects.flatMap((object) => whyNot(engine, object) ?? []),
            ...withoutPartitions.map((table) => `${calledObject(table)} is written without its partitions.`),
        ],
    };
}
