import { z } from "zod";
import type { AssistantQueries, AssistantRows } from "./assistantQueries.ts";
import { dataNotice, type ToolAnswer, type ToolTable } from "./toolTable.ts";

const usualRows = 100;
const mostRows = 1000;

const cellText = (value: string | null): string => (value === null ? "NULL" : value.replaceAll("|", "\\|").replaceAll(/\r?\n/g, " ⏎ "));

const line = (cells: string[]): string => `| ${cells.join(" | ")} |`;

/** Rows as a table that models read well. */
export function rowsAnswer({ columns, rows, isCutOff, changed }: AssistantRows): ToolAnswer {
    const names = columns.map(({ name }) => name);
    const table = names.length > 0 ? [line(names), line(names.map(() => "---")), ...rows.map((row) => line(row.map(cellText)))] : [];
    const count = `${rows.length} ${rows.length === 1 ? "row" : "rows"}`;
    const notes = [
        ...(changed > 0 ? [`${changed} ${changed === 1 ? "row" : "rows"} changed.`] : []),
        ...(names.length > 0 ? [isCutOff ? `These are the first ${count}; there are more.` : `${count}.`] : []),
    ];
    return {
        text: [...table, ...(notes.length > 0 ? notes : ["Done."])].join("\n"),
        data: { columns: names, types: columns.map(({ type }) => type), rows, isCutOff, changed },
    };
}

export function registerQueryTools(tools: ToolTable, queries: AssistantQueries): void {
    tools.add({
        name: "run_query",
        title: "Run SQL",
        description: `Runs SQL on a connection. A single query runs at once; anything that may change something is shown to the user first, who may refuse it, so this can take minutes.
Gives the first rows with their columns, and how many rows were changed. ${dataNotice}`,
        input: {
            connection: z.string().describe("The connection's id, from list_connections"),
            database: z.string().optional().describe("Another database of that server than the connection's own"),
            sql: z.string().min(1).describe("In the dialect of the connection's engine"),
            rows: z.number().int().min(1).max(mostRows).default(usualRows).describe("How many rows at most"),
            seconds: z.number().int().min(1).max(600).default(30).describe("How long it may take"),
        },
        reads: false,
        destroys: true,
        page: "query-results",
        run: async ({ connection, database, sql, rows, seconds }, call) =>
            rowsAnswer(await queries.run({ connection, database }, sql, { rows, seconds }, call)),
    });
}
