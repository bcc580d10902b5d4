import { create } from "zustand";
import { connectionOf } from "../connections/connectionStore.ts";
import { createExplorerExecutionId, endExecution, executeQueryV2 } from "../sessions/executeQueryV2.ts";
import { sessionRequests } from "../sessions/sessionStore.ts";
import { getConnectionFromNodeId, getDatabaseFromNodeId } from "./nodeIds.ts";
import { serverQueries, type ServerList } from "./serverQueries.ts";

export interface ServerItem {
    /** What it is, in the server's words. */
    kind: string;
    schema: string;
    name: string;
}

type Known = readonly ServerItem[] | "loading" | { failure: string };

/** By the ids of their nodes in the tree. */
export const useServerLists = create<{ lists: ReadonlyMap<string, Known> }>(() => ({ lists: new Map() }));

const put = (nodeId: string, known: Known): void => useServerLists.setState(({ lists }) => ({ lists: new Map(lists).set(nodeId, known) }));

export async function readServerList(nodeId: string, list: ServerList): Promise<void> {
    const connection = connectionOf(getConnectionFromNodeId(nodeId));
    const text = connection && serverQueries[list][connection.engine];
    if (!connection || text === undefined || useServerLists.getState().lists.get(nodeId) === "loading") {
        return;
    }
    put(nodeId, "loading");
    const id = createExplorerExecutionId();
    try {
        const { entries } = await executeQueryV2(text, { connection: connection.id, database: getDatabaseFromNodeId(nodeId), id });
        const result = entries.find((entry) => entry.kind === "result");
        const { rows } = result ? await sessionRequests.rows(result.id, 0, result.rows, 0, 2) : { rows: [] };
        put(
            nodeId,
            rows.map(([kind, schema, name]) => ({ kind: kind ?? "", schema: schema ?? "", name: name ?? "" })),
        );
    } catch (error) {
        put(nodeId, { failure: (error as Error).message });
    } finally {
        void endExecution(id);
    }
}
