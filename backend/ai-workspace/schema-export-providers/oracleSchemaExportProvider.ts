import { countsBy, createSchemaExportProvider } from "./schemaExportProvider.ts";

/** The numbers date from the last time when the database gathered its statistics. */
export const oracleSchemaExportProvider = createSchemaExportProvider(
    "oracle",
    countsBy("select t.owner, t.table_name, t.num_rows from all_tables t where t.num_rows is not null"),
);
