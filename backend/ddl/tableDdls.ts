/*
 * Maps each engine to the object that writes its tables.
 */
import type { EngineId } from "../../language/engines.ts";
import { mssqlTableDdl } from "./mssqlTableDdl.ts";
import { mysqlTableDdl } from "./mysqlTableDdl.ts";
import { oracleTableDdl } from "./oracleTableDdl.ts";
import { pgsqlTableDdl } from "./pgsqlTableDdl.ts";
import { sqliteTableDdl } from "./sqliteTableDdl.ts";
import type { TableDdl } from "./tableDdl.ts";

/**
 * With `satisfies`, an engine without an entry is a type error, and each entry still keeps its own
 * type.
 */
export const tableDdl = {
    mssql: mssqlTableDdl,
    mysql: mysqlTableDdl,
    oracle: oracleTableDdl,
    pgsql: pgsqlTableDdl,
    sqlite: sqliteTableDdl,
} as const satisfies Record<EngineId, TableDdl>;
