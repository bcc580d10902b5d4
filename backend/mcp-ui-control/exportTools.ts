/*
 * Lists the query results in the user's window and writes a chosen one to a file. Both tools start
 * from `shownResults`, which leaves out connections that aren't open to the assistant. The id from
 * the list is looked up again at export, so a result that has gone or been closed off since then
 * can't be written. The question goes through `gate.change`, and the rows go from the exporter to
 * the file, while the assistant gets only the path, the count and notes.
 */
import { z } from "zod";
import { createAreaClient, type Areas } from "../areaClient.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import { wholePath } from "../files/folders.ts";
import { asLine, readsAndAsks, type AssistantGate, type AssistantPlace } from "../mcp-server/assistantGate.ts";
import { placeOf } from "../mcp-server/assistantQueries.ts";
import { dataNotice, type ToolTable } from "../mcp-server/toolTable.ts";
import { RESULTS_EXPORT_CHANNELS, type ExportForm, type ResultsExportRequests } from "../results-export/requests.ts";
import type { Sessions } from "../sessions/sessions.ts";
import type { ExportRequest, ShownResult } from "./notebookMcpTypes.ts";

/**
 * Only the parts in use are asked for, so a test can pass a plain object with `state` as the
 * connections.
 */
interface Surroundings {
    connections: Pick<ConnectionStore, "state">;
    sessions: Pick<Sessions, "standing">;
    gate: AssistantGate;
    areas: Areas;
}

/**
 * `as const` lets `z.enum` derive the exact union that `formOf` switches over. A form added here
 * without its own case ends in the default there.
 */
const forms = ["csv", "excelCsv", "json", "xlsx", "sql"] as const;

/**
 * Turns the flat input of the tool into the shape that each form needs.
 */
function formOf({ form, table }: ExportRequest): ExportForm {
    switch (form) {
        case "csv":
            return { form, withNames: true };
        case "excelCsv":
            return { form, decimalComma: false };
        case "sql":
            // The schema has to leave `table` optional, since only this form uses it, so it is
            // checked here. An empty name is refused as well.
            if (!table) {
                throw new Error("Statements that insert rows need a table: give its name.");
            }
            return { form, table };
        // Reached by json and xlsx, which take no options. A `table` given with them is dropped.
        default:
            return { form };
    }
}

/** Adds the tools for the results that the user sees in the window. */
export function registerUiExportResultsTool(tools: ToolTable, { connections, sessions, gate, areas }: Surroundings): void {
    const exports = createAreaClient<ResultsExportRequests>(areas, RESULTS_EXPORT_CHANNELS);

    /** Returns the results of connections that are open to the assistant. The newest result of each tab comes last. */
    async function shownResults(): Promise<(ShownResult & { place: AssistantPlace })[]> {
        // Read anew on every call, so closing a connection to the assistant takes effect with the
        // next call.
        const { connections: saved } = await connections.state();
        // An empty list makes `flatMap` drop a session whose connection is unknown or not open,
        // and likewise entries that aren't results.
        return sessions.standing().flatMap(({ state, entries }) => {
            const connection = saved.find(({ id }) => id === state.connection);
            return connection?.assistant
                ? entries.flatMap((entry) =>
                      entry.kind === "result"
                          ? [
                                {
                                    id: entry.id,
                                    connection: { id: connection.id, name: connection.name },
                                    columns: entry.columns.map(({ name }) => name),
                                    rows: entry.rows,
                                    place: placeOf({ connection }),
                                },
                            ]
                          : [],
                  )
                : [];
        });
    }

    tools.add({
        name: "list_shown_results",
        title: "List the results in the window",
        description: `Lists the query results that the user has in Pelquin's window, as far as their connections are open to you.
Returns each one's id for export_results, its columns and number of rows, but no rows. ${dataNotice}`,
        input: {},
        reads: true,
        async run() {
            // `place` is meant for the gate and is left out of what the assistant gets.
            const results = (await shownResults()).map(({ id, connection, columns, rows }) => ({ id, connection, columns, rows }));
            // The pears result of the tests ends in "2 rows of Shop: id, name".
            const lines = results.map(
                ({ id, connection, columns, rows }) => `${id}: ${rows} rows of ${connection.name}: ${columns.join(", ")}`,
            );
            return { text: lines.join("\n") || "None.", data: { results } };
        },
    });

    tools.add({
        name: "export_results",
        title: "Export a result to a file",
        description: `Writes all rows of a result that the user has in the window into a file, once the user has allowed it.
Returns the file's path and the number of rows. The rows themselves don't pass through you.`,
        input: {
            result: z.string().min(1).describe("The result's id, from list_shown_results"),
            file: z.string().min(1).describe("The full path of the new file; ~ is the user's home folder"),
            form: z.enum(forms).describe("excelCsv is CSV that Excel opens without changing a value"),
            table: z.string().optional().describe("For sql: the table that the statements insert into"),
            replace: z.boolean().default(false).describe("Whether an existing file with this name is replaced"),
        },
        reads: false,
        destroys: true,
        async run(given, call) {
            // Searching only the open results makes a hidden one look the same as one that doesn't
            // exist.
            const result = (await shownResults()).find(({ id }) => id === given.result);
            if (!result) {
                throw new Error(`There is no result "${given.result}" in the window any more. list_shown_results returns the ids.`);
            }
            // Comes before the question, so that "sql" without a table fails without bothering the
            // user.
            const form = formOf(given);
            // Resolved before the question. The user then sees the same path that is written
            // later, not one with ~.
            const file = wholePath(given.file);
            // `destroys` and the second line of `shown` both follow `replace`, so the user learns
            // of a replacement before allowing it.
            const change = {
                title: `Let the assistant write ${result.rows.toLocaleString("en")} rows into a file?`,
                where: `The result is from ${result.connection.name}. This file will be written:`,
                button: "Write the file",
                destroys: given.replace,
                shown: given.replace ? `${asLine(file)}\nAn existing file with this name will be replaced.` : asLine(file),
                text: `Export a result to ${file}`,
                isQuery: true,
            };
            return gate.change(readsAndAsks(result.place), call, change, async () => {
                // Passes the exporter's progress on to the waiting call, with `of` as the total.
                const send = ({ rows, of }: { rows: number; of: number }): void => call.progress(rows, of, `${rows} rows written`);
                // The call's signal goes along, so that cancelling the call reaches the export.
                // `replace` is passed on too, because nothing here looks whether the file exists.
                const written = await exports.write({ signal: call.signal, send }, result.id, file, form, given.replace);
                const text = [`${written.rows} rows are in ${written.file}.`, ...written.notes].join("\n");
                // The gate gets the number of rows separately from the answer. It is the count
                // reported by the exporter, not the one shown in the question.
                return { answer: { text, data: { ...written } }, rows: written.rows };
            });
        },
    });
}
