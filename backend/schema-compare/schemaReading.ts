import type { EngineId } from "../../language/engines.ts";
import type { AskRows, CatalogQuery } from "../catalogQuery.ts";
import { unseenKinds } from "../ddl/unseenKinds.ts";
import { schemaReaders } from "../metaInfo/schemaReaders.ts";
import type { DatabaseSchema, SchemaObject } from "../metaInfo/schemaModel.ts";
import { mssqlBulkTableQueries, mssqlQueries, mssqlWithSystemSchemas } from "../mssqlQueries.ts";
import { mysqlQueries } from "../mysqlQueries.ts";
import { oracleQueries } from "../oracleQueries.ts";
import { pgsqlQueries, pgsqlWithSystemSchemas } from "../pgsqlQueries.ts";
import { sqliteQueries, sqliteViewColumns } from "../sqliteQueries.ts";
import type { SchemaCompareOptions } from "./compareOptions.ts";
import type { CompareTimings } from "./compareTimings.ts";
import type { ReadPart } from "./compareTypes.ts";
import type { SequenceCatalogRunner } from "./providers/sequences/sequenceCatalogRunner.ts";

const queries = {
    mssql: { ...mssqlQueries, ...mssqlBulkTableQueries },
    mysql: mysqlQueries,
    oracle: oracleQueries,
    pgsql: pgsqlQueries,
    sqlite: { ...sqliteQueries, views: sqliteViewColumns },
} as const satisfies Record<EngineId, Record<string, CatalogQuery>>;

/** The part that each of the engines' queries belongs to, by the query's name. All others belong to the tables. */
const partsByName: Record<string, ReadPart> = {
    views: "views",
    materializedViews: "views",
    refreshes: "views",
    rules: "views",
    routines: "routines",
    modules: "routines",
    source: "routines",
    parameters: "routines",
    triggers: "routines",
    events: "routines",
    sequences: "sequences",
    userTypes: "types",
};

const timed = {
    tables: "tablesMs",
    views: "viewsMs",
    routines: "routinesMs",
    sequences: "sequencesMs",
    types: "userTypesMs",
} as const satisfies Record<ReadPart, keyof CompareTimings>;

function partOf(text: string, name: string): ReadPart {
    const [, shown] = /^show create (\w+)/.exec(text) ?? [];
    if (shown !== undefined) {
        return shown === "table" ? "tables" : shown === "view" ? "views" : shown === "sequence" ? "sequences" : "routines";
    }
    return partsByName[name] ?? "tables";
}

/** Set in a database's options if a MySQL login sees foreign keys, but not their ON DELETE and ON UPDATE rules. */
export const unseenRules = "unseen rules";
/** Set in a database's options to the kinds of objects of which the login may not see all, separated by commas. */
export const unseenObjects = "unseen objects";

/** Set in a database's options if the MySQL server ignores the case of table names, as on Windows and macOS. */
export const foldedTables = "folded tables";

/** The option of SQL Server's tables that names the table with their old rows. */
export const historyTable = "system_versioning history_table";

export interface SchemaReading {
    schema: DatabaseSchema;
    timings: CompareTimings;
}

/** Other engines read one schema at a time. */
const withSystemSchemas: Partial<Record<EngineId, (text: string) => string>> = {
    mssql: mssqlWithSystemSchemas,
    pgsql: pgsqlWithSystemSchemas,
};

/** A package whose body may be hidden has no text, so that it isn't compared by its specification alone. */
const withoutPartOfPackage = (object: SchemaObject): SchemaObject =>
    object.kind === "package" && !/^create or replace package body\b/im.test(object.definition) ? { ...object, definition: "" } : object;

/** Oracle creates these tables for materialized views and these types for functions, and refuses to create or drop them in any other way. */
const belongsToOther = ({ kind, name }: SchemaObject): boolean =>
    (kind === "table" && /^(?:MLOG|RUPD)\$_/.test(name)) || (kind === "type" && /^SYS(?:_PLSQL_|TP)/.test(name));

const isMadeUpHistory = (name: string): boolean => /(?:^|\.)MSSQL_TemporalHistoryFor_/.test(name);

/** SQL Server creates the history of a table under such a name, which differs in every database. */
const withoutMadeUpHistories = (objects: readonly SchemaObject[]): SchemaObject[] =>
    objects
        .filter(({ kind, name }) => kind !== "table" || !isMadeUpHistory(name))
        .map((object) =>
            isMadeUpHistory(object.options[historyTable] ?? "")
                ? { ...object, options: { ...object.options, [historyTable]: "" } }
                : object,
        );

/** Reads a database's structure, and reports each part as it begins. */
export async function readSchema(
    engine: EngineId,
    ask: SequenceCatalogRunner,
    onPart: (part: ReadPart) => void,
    { includeSystemSchemas = false }: Partial<SchemaCompareOptions> = {},
): Promise<SchemaReading> {
    const asked = (includeSystemSchemas && withSystemSchemas[engine]) || ((text: string): string => text);
    const timings: CompareTimings = {};
    const counts = new Map<string, number>();
    let current: ReadPart | undefined;
    async function take<Rows>(part: ReadPart, read: () => Promise<Rows>): Promise<Rows> {
        if (part !== current) {
            current = part;
            onPart(part);
        }
        const began = performance.now();
        try {
            return await read();
        } finally {
            timings[timed[part]] = (timings[timed[part]] ?? 0) + performance.now() - began;
        }
    }
    const askPart: AskRows = async (statement) => {
        const [name = ""] = Object.entries<CatalogQuery>(queries[engine]).find(([, { text }]) => text === statement.text) ?? [];
        if (statement.text.startsWith("show create table")) {
            // Only these queries return partitions, periods and versioning of MySQL tables.
            timings.tableDetailDegradedChunks = 1;
        }
        const rows = await take(partOf(statement.text, name), () => ask({ ...statement, text: asked(statement.text) }));
        counts.set(name, rows.length);
        return rows;
    };
    const { each } = ask;
    const schema = await schemaReaders[engine](
        each ? Object.assign(askPart, { each: (texts: readonly string[]) => take("views", () => each(texts)) }) : askPart,
    );
    const hidesRules = engine === "mysql" && counts.get("foreignKeys") !== 0 && counts.get("references") === 0;
    const hidden = await unseenKinds(engine, ask);
    const isFolding = engine === "mysql" && (await ask({ text: "select @@lower_case_table_names" }))[0]?.[0] !== "0";
    const found = {
        ...(hidesRules && { [unseenRules]: "" }),
        ...(hidden.length > 0 && { [unseenObjects]: hidden.join(",") }),
        ...(isFolding && { [foldedTables]: "" }),
    };
    const objects =
        engine === "oracle"
            ? schema.objects
                  .filter((object) => !belongsToOther(object))
                  .map(hidden.includes("package") ? withoutPartOfPackage : (object) => object)
            : engine === "mssql"
              ? withoutMadeUpHistories(schema.objects)
              : schema.objects;
    return { schema: { ...schema, objects, options: { ...schema.options, ...found } }, timings };
}
