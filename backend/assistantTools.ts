/*
 * Builds the assistant's complete tool table by handing one new table to the register function of
 * each area. The services that it asks for take their types from the parameters of those
 * functions, so a changed need there shows up here as a type error. The storage tools share one
 * set of services, including a single object for transfers.
 */
import { registerSchemaTools } from "./ai-workspace/schemaTools.ts";
import { registerBlueprintTools } from "./mcp-blueprint/registerBlueprintTools.ts";
import { registerDebugSessionTools } from "./mcp-debug-tools/sessionTools.ts";
import { registerMcpPackageTools } from "./mcp-packages/mcpPackageTools.ts";
import { registerDiskTransferTools } from "./mcp-storage/disks/storageDiskTransferTools.ts";
import { registerHnsAclTools } from "./mcp-storage/hns/hnsAclTool.ts";
import { registerS5StorageTools } from "./mcp-storage/queues/storageQueueTools.ts";
import { registerS2StorageTools } from "./mcp-storage/s2/tools.ts";
import { registerStorageTools } from "./mcp-storage/storageTools.ts";
import { createToolTransfers } from "./mcp-storage/toolTransfers.ts";
import { registerUiExportResultsTool } from "./mcp-ui-control/exportTools.ts";
import { registerConnectionTools } from "./mcp-server/connectionTools.ts";
import { registerQueryTools } from "./mcp-server/queryTools.ts";
import { createToolTable, type ToolTable } from "./mcp-server/toolTable.ts";

/**
 * The type of a register function's second parameter. With `never` in the constraint, a function
 * fits whatever services it asks for.
 */
type Services<Register extends (tools: ToolTable, services: never) => void> = Parameters<Register>[1];

interface Surroundings extends Pick<Services<typeof registerSchemaTools>, "connections" | "gate" | "workspace"> {
    /**
     * One object serves three register functions, so it has to satisfy all of their types at once.
     */
    queries: Services<typeof registerQueryTools>["queries"]
        & Services<typeof registerMcpPackageTools>
        & Services<typeof registerSchemaTools>["queries"];
    sessions: Services<typeof registerUiExportResultsTool>["sessions"];
    storageAccounts: Services<typeof registerStorageTools>["accounts"];
    azure: Services<typeof registerDiskTransferTools>["azure"];
    areas: Parameters<typeof createToolTransfers>[0] & Services<typeof registerStorageTools>["areas"];
}

/** All tools of the assistant. */
export function createAssistantTools({
    connections,
    sessions,
    storageAccounts,
    azure,
    gate,
    workspace,
    queries,
    areas,
}: Surroundings): ToolTable {
    // Every call makes a new table, so nothing registered here carries over to another one.
    const tools = createToolTable();
    registerConnectionTools(tools, connections);
    registerQueryTools(tools, { connections, queries });
    registerSchemaTools(tools, { connections, gate, workspace, queries });
    registerUiExportResultsTool(tools, { connections, sessions, gate, areas });
    registerBlueprintTools(tools, { connections, gate, areas });
    registerMcpPackageTools(tools, queries);
    registerDebugSessionTools(tools, { connections, gate, areas });
    // The transfers are created once and shared. Creating them in each register function would
    // give every group of tools an object of its own.
    const storage = { accounts: storageAccounts, gate, areas, transfers: createToolTransfers(areas) };
    registerStorageTools(tools, storage);
    registerS2StorageTools(tools, storage);
    registerS5StorageTools(tools, storage);
    registerHnsAclTools(tools, storage);
    registerDiskTransferTools(tools, { ...storage, azure });
    return tools;
}
