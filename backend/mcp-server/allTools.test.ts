import { Client, StreamableHTTPClientTransport } from "@modelcontextprotocol/client";
import { expect, test } from "vitest";
import { createIpc } from "../../desktop/ipc.ts";
import { startToolTest } from "../../tools/toolTest.ts";
import { registerSchemaTools } from "../ai-workspace/schemaTools.ts";
import { registerBlueprintTools } from "../mcp-blueprint/registerBlueprintTools.ts";
import { registerDebugSessionTools } from "../mcp-debug-tools/sessionTools.ts";
import { registerMcpPackageTools } from "../mcp-packages/mcpPackageTools.ts";
import { registerDiskTransferTools } from "../mcp-storage/disks/storageDiskTransferTools.ts";
import { registerHnsAclTools } from "../mcp-storage/hns/hnsAclTool.ts";
import { registerS5StorageTools } from "../mcp-storage/queues/storageQueueTools.ts";
import { registerS2StorageTools } from "../mcp-storage/s2/tools.ts";
import { registerStorageTools } from "../mcp-storage/storageTools.ts";
import { createToolTransfers } from "../mcp-storage/toolTransfers.ts";
import { registerUiExportResultsTool } from "../mcp-ui-control/exportTools.ts";
import type { AssistantQueries } from "./assistantQueries.ts";
import { buildMcpServer } from "./buildMcpServer.ts";
import { registerConnectionTools } from "./connectionTools.ts";
import { openMcpEndpoint } from "./mcpEndpoint.ts";
import { registerQueryTools } from "./queryTools.ts";

test("a client gets every tool with two lines about its purpose and its result, and learns what is wrong with a call", async () => {
    const { tools, gate } = startToolTest();
    const areas = createIpc();
    const connections = { state: async () => ({ connections: [], questions: [] }) };
    // An empty object is enough, because no tool that runs a query is called here.
    const queries = {} as AssistantQueries;
    const storage = {
        accounts: { state: async () => ({ accounts: [], questions: [] }) },
        gate,
        areas,
        transfers: createToolTransfers(areas),
    };
    // Only tools registered here are checked, so a new register function needs its own line.
    registerConnectionTools(tools, connections);
    registerQueryTools(tools, { connections, queries });
    registerSchemaTools(tools, { connections, gate, queries, workspace: { objects: async () => [], folderOf: async () => undefined } });
    registerUiExportResultsTool(tools, { connections, gate, areas, sessions: { standing: () => [] } });
    registerBlueprintTools(tools, { connections, gate, areas });
    registerMcpPackageTools(tools, queries);
    registerDebugSessionTools(tools, { connections, gate, areas });
    registerStorageTools(tools, storage);
    registerS2StorageTools(tools, storage);
    registerS5StorageTools(tools, storage);
    registerHnsAclTools(tools, storage);
    registerDiskTransferTools(tools, { ...storage, azure: { read: async () => ({ environment: "public", apps: {}, signIns: [] }) } });

    const endpoint = await openMcpEndpoint(0, (caller) => buildMcpServer(tools, caller));
    const { token } = endpoint.admit({ client: "Test", session: "1" });
    const client = new Client({ name: "Tester", version: "1" });
    // The endpoint has just issued this token for the client, which sends it along as a bearer
    // token.
    const requestInit = { headers: { Authorization: `Bearer ${token}` } };
    await client.connect(new StreamableHTTPClientTransport(new URL(endpoint.address), { requestInit }));
    const listed = (await client.listTools()).tools;
    // Sorted, because the order doesn't matter. The set drops repeated names on the table's side
    // only, so a name that the server lists twice fails.
    expect(listed.map(({ name }) => name).toSorted()).toEqual([...new Set(tools.all().map(({ name }) => name))].toSorted());
    for (const { name, description } of listed) {
        // Two lines mean exactly one line break, so text inserted into a description, such as
        // `dataNotice`, mustn't contain another. The name is passed so that a failure tells which
        // tool it concerns.
        expect(description!.split("\n"), name).toHaveLength(2);
    }
    // A tool's failure arrives as an ordinary answer with `isError`, so the call resolves. The
    // text must name the tool that returns valid ids, so that a model can correct itself.
    const answer = await client.callTool({ name: "list_storage_contents", arguments: { account: "gone", content: "queues" } });
    expect(answer).toMatchObject({ isError: true, content: [{ text: expect.stringContaining("list_storage_accounts returns the ids") }] });
    await client.close();
    await endpoint.close();
});
