import type { EngineId } from "../../language/engines.ts";
import { askCatalog, type AskRows, type CatalogQuery } from "../catalogQuery.ts";
import { mssqlQueries } from "../mssqlQueries.ts";
import { mysqlQueries } from "../mysqlQueries.ts";
import { oracleQueries } from "../oracleQueries.ts";
import { pgsqlQueries } from "../pgsqlQueries.ts";
import { sqliteQueries } from "../sqliteQueries.ts";
import type { ObjectKind, ObjectName } from "./schemaModel.ts";

/** For engines whose connections can start in any of several databases, or schemas in Oracle. */
export const databaseQueries: Partial<Record<EngineId, CatalogQuery<"name" | "mayOpen">>> = {
    mssql: mssqlQueries.databases,
    mysql: mysqlQueries.databases,
    oracle: oracleQueries.schemas,
    pgsql: pgsqlQueries.databases,
};

/** The kinds of routines, by the codes in each catalog. */
export const mssqlRoutineKinds = {
    P: "procedure",
    PC: "procedure",
    FN: "function",
    IF: "function",
    TF: "function",
    FS: "function",
    FT: "function",
    AF: "aggregate",
} as const;
export const oracleKinds = {
    TABLE: "table",
    VIEW: "view",
    "MATERIALIZED VIEW": "materialized view",
    SEQUENCE: "sequence",
    PROCEDURE: "procedure",
    FUNCTION: "function",
    PACKAGE: "package",
    TYPE: "type",
    SYNONYM: "synonym",
} as const;

/** The query for all names, and the kinds by the codes in the catalog. */
const nameQueries = {
    mssql: {
        query: mssqlQueries.names,
        kinds: {
            U: "table",
            ET: "table",
            V: "view",
            ...mssqlRoutineKinds,
            SO: "sequence",
            SN: "synonym",
        },
    },
    pgsql: {
        query: pgsqlQueries.names,
        kinds: {
            r: "table",
            p: "table",
            f: "table",
            v: "view",
            m: "materialized view",
            S: "sequence",
            "routine f": "function",
            "routine w": "function",
            "routine p": "procedure",
            "routine a": "aggregate",
        },
    },
    mysql: {
        query: mysqlQueries.names,
        kinds: {
            "BASE TABLE": "table",
            "SYSTEM VERSIONED": "table",
            VIEW: "view",
            SEQUENCE: "sequence",
            FUNCTION: "function",
            PROCEDURE: "procedure",
        },
    },
    oracle: {
        query: oracleQueries.names,
        kinds: oracleKinds,
    },
    sqlite: { query: sqliteQueries.names, kinds: { table: "table", virtual: "table", view: "view" } },
} as const satisfies Record<EngineId, { query: { text: string }; kinds: Record<string, ObjectKind> }>;

/** Reads the names, so that the tree can open long before everything has been read. Signatures and parts of tables are still missing. */
export async function readSchemaNames(engine: EngineId, ask: AskRows): Promise<ObjectName[]> {
    const { query, kinds } = nameQueries[engine];
    const rows = await askCatalog(ask, query);
    return rows.flatMap(({ kind, schema, name }) => {
        const known = (kinds as Partial<Record<string, ObjectKind>>)[kind];
        return known ? [{ kind: known, schema, name, signature: "" }] : [];
    });
}
