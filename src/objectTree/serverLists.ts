import { create } from "zustand";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import type { IndexState } from "../../backend/metaInfo/tableIndexes.ts";
import type { Statement } from "../../backend/sessions/engineSession.ts";
import { connectionOf, onRedirected, serverBehind } from "../connections/connectionStore.ts";
import { sizeText } from "../files/fileFacts.ts";
import { metaInfoRequests } from "../metaInfo/metaInfoStore.ts";
import { counted } from "../pieces/shownTimes.ts";
import { createExplorerExecutionId, endExecution, executeQueryV2 } from "../sessions/executeQueryV2.ts";
import { sessionRequests } from "../sessions/sessionStore.ts";
import { getConnectionFromNodeId, getDatabaseFromNodeId } from "./nodeIds.ts";
import { missingRight } from "./stateLists.ts";

/** NULL is an empty text. */
type Rows = readonly (readonly string[])[];
type Known = Rows | "loading" | { failure: string };

/** By the IDs of their nodes in the tree. */
export const useServerLists = create<{ lists: ReadonlyMap<string, Known> }>(() => ({ lists: new Map() }));

const put = (nodeId: string, known: Known): void => useServerLists.setState(({ lists }) => ({ lists: new Map(lists).set(nodeId, known) }));

/** Runs a query with a short answer in a session that is closed right away. */
export async function rowsOf({ id: connection }: SavedConnection, database: string | undefined, query: string | Statement): Promise<Rows> {
    const id = createExplorerExecutionId();
    try {
        const { entries } = await executeQueryV2(query, { connection, ...(database !== undefined && { database }), id });
        const result = entries.find((entry) => entry.kind === "result");
        if (!result || result.rows === 0) {
            return [];
        }
        const { rows, cut } = await sessionRequests.rows(result.id, 0, result.rows, 0, result.columns.length - 1);
        for (const [row, column] of cut) {
            rows[row]![column] = String(await sessionRequests.value(result.id, row, column));
        }
        return rows.map((row) => row.map((value) => value ?? ""));
    } catch (error) {
        // Oracle reports what a login may not see as missing.
        throw (error as Error & { code?: string }).code === "ORA-00942" ? new Error(missingRight) : error;
    } finally {
        void endExecution(id);
    }
}

const noteOf = ({ bytes, values, whyUnused }: IndexState): string =>
    whyUnused ?? (bytes === undefined ? (values === undefined ? "" : counted(values, "value")) : sizeText(bytes));

/** Ignores the answer if the connection has been edited to lead elsewhere in the meantime. */
async function learn(nodeId: string, read: () => Promise<Rows>): Promise<void> {
    if (useServerLists.getState().lists.get(nodeId) === "loading") {
        return;
    }
    const connection = getConnectionFromNodeId(nodeId);
    const server = serverBehind(connection);
    put(nodeId, "loading");
    const known = await read().catch((error: Error) => ({ failure: error.message }));
    if (serverBehind(connection) === server) {
        put(nodeId, known);
    }
}

onRedirected((connection) =>
    useServerLists.setState(({ lists }) => ({
        lists: new Map([...lists].filter(([nodeId]) => getConnectionFromNodeId(nodeId) !== connection)),
    })),
);

/** Reads the current state of a table's indexes: their names, each with a note. */
export const readIndexStates = (nodeId: string, connection: string, database: string | undefined, table: ObjectName): Promise<void> =>
    learn(nodeId, async () => {
        const states = await metaInfoRequests.indexes(connection, database, table);
        return states.map((state) => [state.name, noteOf(state)]);
    });

/** Tries the queries in order and uses the first one that the server answers. */
export async function readServerList(nodeId: string, queries: readonly string[]): Promise<void> {
    const connection = connectionOf(getConnectionFromNodeId(nodeId));
    if (!connection) {
        return;
    }
    await learn(nodeId, async () => {
        let failure: unknown;
        for (const query of queries) {
            try {
                return await rowsOf(connection, getDatabaseFromNodeId(nodeId), query);
            } catch (error) {
                failure ??= error;
            }
        }
        throw failure;
    });
}
