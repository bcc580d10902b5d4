import type { EngineId } from "../../../language/engines.ts";
import { mssqlSchemaExportProvider } from "./mssqlSchemaExportProvider.ts";
import { mysqlSchemaExportProvider } from "./mysqlSchemaExportProvider.ts";
import { oracleSchemaExportProvider } from "./oracleSchemaExportProvider.ts";
import { pgsqlSchemaExportProvider } from "./pgsqlSchemaExportProvider.ts";
import type { SchemaExportProvider } from "./schemaExportProvider.ts";
import { sqliteSchemaExportProvider } from "./sqliteSchemaExportProvider.ts";

export const schemaExportProviders: Record<EngineId, SchemaExportProvider> = {
    mssql: mssqlSchemaExportProvider,
    mysql: mysqlSchemaExportProvider,
    oracle: oracleSchemaExportProvider,
    pgsql: pgsqlSchemaExportProvider,
    sqlite: sqliteSchemaExportProvider,
};
