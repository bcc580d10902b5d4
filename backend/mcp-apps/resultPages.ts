import { buildAppPage } from "./appPage.ts";

// Each page shows the structured content of a tool's result. This one has column names and rows of values.
const rowsScript = `
function showRows({ columns, rows, isCutOff, changed }) {
    if (columns.length > 0) showTable(columns, rows);
    const notes = [changed > 0 && "Changed: " + countNote(changed, "row"), columns.length > 0 && countNote(rows.length, "row", isCutOff)];
    return showNote(notes.filter(Boolean).join(" ") || "Done.");
}
`;

/** When a query runs again, its rows may come in another order, so all of them are replaced. */
const queryScript = `${rowsScript}
const mostRows = 1000;
startApp(showRows, (given, { rows, isCutOff, changed }) => isCutOff && !changed && rows.length < mostRows && {
    call: { name: "run_query", arguments: { ...given, rows: mostRows } },
    join: (more) => more,
});
`;

const tableScript = `${rowsScript}
const rowsAtOnce = 500;
const mostRows = 5000;
startApp(showRows, (given, data) => data.isCutOff && data.rows.length < mostRows && {
    call: { name: "read_table", arguments: { ...given, rows: rowsAtOnce, skip: (given.skip ?? 0) + data.rows.length } },
    join: (more) => ({ ...more, rows: [...data.rows, ...more.rows] }),
});
`;

const schemaScript = `
startApp(({ columns }) => {
    const hasComments = columns.some(({ comment }) => comment);
    showTable(
        ["Column", "Type", "Nullable", "Key", ...(hasComments ? ["Comment"] : [])],
        columns.map(({ name, type, nullable, isPrimaryKey, comment }) =>
            [name, type, nullable ? "yes" : "no", isPrimaryKey ? "primary" : "", ...(hasComments ? [comment ?? ""] : [])]),
    );
    return showNote(countNote(columns.length, "column"));
});
`;

export const generateQueryResultsHtml = (): string => buildAppPage("Query results", queryScript);
export const generateTableDataHtml = (): string => buildAppPage("Table data", tableScript);
export const generateTableSchemaHtml = (): string => buildAppPage("Table schema", schemaScript);

/** The pages by their addresses in our own window. */
export const resultPages = (): Record<string, string> => ({
    "/apps/query-results": generateQueryResultsHtml(),
    "/apps/table-data": generateTableDataHtml(),
    "/apps/table-schema": generateTableSchemaHtml(),
});
