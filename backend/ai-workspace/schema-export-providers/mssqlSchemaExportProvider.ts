import { countsBy, createSchemaExportProvider } from "./schemaExportProvider.ts";

export const mssqlSchemaExportProvider = createSchemaExportProvider(
    "mssql",
    countsBy(`SELECT s.name, t.name, SUM(p.rows) FROM sys.tables AS t JOIN sys.schemas AS s ON s.schema_id = t.schema_id
        JOIN sys.partitions AS p ON p.object_id = t.object_id AND p.index_id IN (0, 1) GROUP BY s.name, t.name`),
);
