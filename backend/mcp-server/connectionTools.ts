/*
 * Registers the tool that lists the databases an assistant may use, and resolves an id to its
 * connection. Both read the store's state again on each call and keep no copy. A run filters the
 * connections, turns them into plain records and builds the text from those records, so text and
 * data agree.
 */
import { engines } from "../../language/engines.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import { startDatabase, type SavedConnection } from "../connections/savedConnection.ts";
import type { ToolTable } from "./toolTable.ts";

/** Returns the connection with the id that a tool was given. */
export async function connectionBy(connections: Pick<ConnectionStore, "state">, id: string): Promise<SavedConnection> {
    const connection = (await connections.state()).connections.find((one) => one.id === id);
    if (!connection) {
        throw new Error(`There is no connection "${id}". list_connections returns the ids.`);
    }
    return connection;
}

export function registerConnectionTools(tools: ToolTable, connections: Pick<ConnectionStore, "state">): void {
    tools.add({
        name: "list_connections",
        title: "List connections",
        description: `Lists the databases that the user has opened to the assistant.
Returns the id of each one, which other tools require, its name, its engine, and whether you may request changes.`,
        input: {},
        reads: true,
        async run() {
            const open = (await connections.state()).connections.filter(({ assistant }) => assistant !== undefined);
            // A connection set to "ask" that is also read-only gets false here, and so "reads
            // only" in the text. A missing database becomes null, a missing production mark false.
            const data = open.map((connection) => ({
                id: connection.id,
                name: connection.name,
                engine: engines[connection.engine].name,
                database: startDatabase(connection) ?? null,
                mayAskForChanges: connection.assistant === "ask" && !connection.readOnly,
                isProduction: connection.production ?? false,
            }));
            const lines = data.map(
                ({ id, name, engine, mayAskForChanges }) =>
                    `${id}: ${name}, ${engine}, ${mayAskForChanges ? "reads, asks before changes" : "reads only"}`,
            );
            // With no open connections, the joined text is empty and this sentence replaces it,
            // while the data still holds an empty array.
            const text =
                lines.join("\n") || "None yet. The user opens connections to the assistant in Pelquin, in the assistant's settings.";
            return { text, data: { connections: data } };
        },
    });
}
