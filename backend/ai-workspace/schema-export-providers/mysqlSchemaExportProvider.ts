import { countsBy, createSchemaExportProvider } from "./schemaExportProvider.ts";

export const mysqlSchemaExportProvider = createSchemaExportProvider(
    "mysql",
    countsBy(
        "select '', table_name, table_rows from information_schema.tables where table_schema = database() and table_type like '%TABLE'",
    ),
);
