import { freshStatistics } from "../../mysqlQueries.ts";
import { countsBy, createSchemaExportProvider } from "./schemaExportProvider.ts";

const counts = countsBy(
    "select '', table_name, table_rows from information_schema.tables where table_schema = database() and table_type like '%TABLE'",
);

export const mysqlSchemaExportProvider = createSchemaExportProvider("mysql", async (ask) => {
    await ask({ text: freshStatistics }).catch(() => {});
    return counts(ask);
});
