import { buildAppPage } from "./appPage.ts";

// Each page shows the structured content of a tool's result: here the names of the columns and the rows of values.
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
