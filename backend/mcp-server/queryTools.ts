/*
 * Offers a tool that runs SQL on a saved connection and answers with the rows twice: as a text
 * table for the model and as structured data. The tool looks up the connection, hands the
 * statement and its limits to the queries, and formats what comes back.
 */
import { z } from "zod";
import { connectionBy } from "./connectionTools.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import type { AssistantQueries, AssistantRows } from "./assistantQueries.ts";
import { dataNotice, type ToolAnswer, type ToolTable } from "./toolTable.ts";

/**
 * The first applies if the call names no number of rows; the schema rejects a call that asks for
 * more than the second.
 */
const usualRows = 100;
const mostRows = 1000;

/** Values and column names are data, so none of them may end its line or its cell. */
const cellText = (value: string | null): string =>
    value === null ? "NULL" : value.replaceAll("|", "\\|").replaceAll(/\r\n?|[\n\v\f\u0085\u2028\u2029]/g, " ⏎ ");

const line = (cells: string[]): string => `| ${cells.join(" | ")} |`;

/** Returns rows as a table in a form that models read well. */
export function rowsAnswer({ columns, rows, isCutOff, changed }: AssistantRows): ToolAnswer {
    const names = columns.map(({ name }) => name);
    // Without columns there is no result to show, so the table is left out entirely. A query that
    // finds nothing still gets its header.
    const table =
        names.length > 0 ? [line(names.map(cellText)), line(names.map(() => "---")), ...rows.map((row) => line(row.map(cellText)))] : [];
    const count = `${rows.length} ${rows.length === 1 ? "row" : "rows"}`;
    // A change of 412 rows without a result gives "412 rows changed." A complete result with one
    // row gives "1 row."
    const notes = [
        ...(changed > 0 ? [`${changed} ${changed === 1 ? "row" : "rows"} changed.`] : []),
        ...(names.length > 0 ? [isCutOff ? `These are the first ${count}; there are more.` : `${count}.`] : []),
    ];
    // "Done." stands in when there are neither columns nor changed rows, so the text is never
    // empty. The data keeps the values as they came, with real nulls and line breaks; only the
    // text is escaped.
    return {
        text: [...table, ...(notes.length > 0 ? notes : ["Done."])].join("\n"),
        data: { columns: names, types: columns.map(({ type }) => type), rows, isCutOff, changed },
    };
}

interface Surroundings {
    connections: Pick<ConnectionStore, "state">;
    queries: Pick<AssistantQueries, "run">;
}

export function registerQueryTools(tools: ToolTable, { connections, queries }: Surroundings): void {
    tools.add({
        name: "run_query",
        title: "Run SQL",
        description: `Runs SQL on a connection. A single query runs at once; anything that might change something is first shown to the user, who can refuse it, so this can take minutes.
Returns the first rows with their columns, and how many rows were changed. ${dataNotice}`,
        input: {
            connection: z.string().describe("The connection's id, from list_connections"),
            database: z
                .string()
                .optional()
                .describe("Another database on the same server, or another schema in Oracle, if not the connection's own"),
            sql: z.string().min(1).describe("In the dialect of the connection's engine"),
            rows: z.number().int().min(1).max(mostRows).default(usualRows).describe("How many rows at most"),
            seconds: z.number().int().min(1).max(600).default(30).describe("How long it may take"),
        },
        reads: false,
        destroys: true,
        page: "query-results",
        // Limits on rows and seconds are already checked or filled in by the schema. The call is
        // passed on whole.
        async run({ connection, database, sql, rows, seconds }, call) {
            const { id } = await connectionBy(connections, connection);
            return rowsAnswer(await queries.run({ connection: id, database }, sql, { rows, seconds }, call));
        },
    });
}
