import { buildAppPage } from "./appPage.ts";

/** What a tool gives as structured content for its page to show. */
export interface RowsContent {
    columns: string[];
    rows: unknown[][];
}

export interface TableSchemaContent {
    columns: { name: string; type: string; nullable: boolean; isPrimaryKey: boolean }[];
}

const rowsScript = `
startApp(({ columns, rows }) => showTable(columns, rows, "row"));
`;

const schemaScript = `
startApp(({ columns }) => showTable(
    ["Column", "Type", "Nullable", "Key"],
    columns.map(({ name, type, nullable, isPrimaryKey }) => [name, type, nullable ? "yes" : "no", isPrimaryKey ? "primary" : ""]),
    "column",
));
`;

export const generateQueryResultsHtml = (): string => buildAppPage("Query results", rowsScript);
export const generateTableDataHtml = (): string => buildAppPage("Table data", rowsScript);
export const generateTableSchemaHtml = (): string => buildAppPage("Table schema", schemaScript);
