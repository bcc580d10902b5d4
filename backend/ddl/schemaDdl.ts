import type { EngineId } from "../../language/engines.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";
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
    /** In an order that runs in an empty database. */
    statements: string[];
    /** What can't be written, each with its reason as a sentence. */
    missing: string[];
}

const calledObject = ({ kind, schema, name }: SchemaObject): string => `The ${kind} ${[schema, name].filter(Boolean).join(".")}`;

/** Why an object can't be written. A text that the login may not see would make another one of it. */
function whyNot(object: SchemaObject): string | undefined {
    if ("definition" in object && object.definition === "") {
        return `${calledObject(object)} is left out: your login may not read its text.`;
    }
    if (object.kind === "table" && "foreign" in object.options) {
        return `${calledObject(object)} is left out: its rows are in another database, and the way there isn't known.`;
    }
    return undefined;
}

/** The DDL of objects of any kinds, with all that belongs to them: of a whole database, or of a single one. */
export function schemaDdl(engine: EngineId, objects: readonly SchemaObject[]): SchemaDdl {
    const written = objects.filter((object) => whyNot(object) === undefined);
    const withoutPartitions = engine === "oracle" ? written.filter(({ options }) => "partitioned" in options) : [];
    return {
        statements: writers[engine](written),
        missing: [
            ...objects.flatMap((object) => whyNot(object) ?? []),
            ...withoutPartitions.map((table) => `${calledObject(table)} is written without its partitions.`),
        ],
    };
}
