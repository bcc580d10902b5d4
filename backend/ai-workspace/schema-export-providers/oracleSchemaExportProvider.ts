import { countsBy, createSchemaExportProvider } from "./schemaExportProvider.ts";

/** As they were when the database last gathered its statistics. */
export const oracleSchemaExportProvider = createSchemaExportProvider(
    "oracle",
    countsBy("select t.owner, t.table_name, t.num_rows from all_tables t where t.num_rows is not null"),
);
