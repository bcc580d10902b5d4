import { randomBytes } from "node:crypto";
import { copyFile, rm } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import type { Ipc } from "../desktop/ipc.ts";
import { createTextFiles } from "../desktop/safeFiles.ts";
import { createTurns } from "../desktop/turns.ts";
import type { SecretStore } from "./connections/secretStore.ts";
import type { AuditFileStore } from "./mcp-audit/auditFileStore.ts";
import type { McpPairing } from "./mcp-pairing/pairingTypes.ts";
import { findCalls } from "./mcp-audit/findCalls.ts";
import { bridgeNote, type BridgeNote } from "./mcp-bridge/bridgeNote.ts";
import type { Approvals } from "./mcp-server/approvals.ts";
import type { McpEndpoint } from "./mcp-server/mcpEndpoint.ts";
import { MCP_SERVER_CHANNELS, type McpServerRequests, type McpServerState } from "./mcp-server/requests.ts";
import type { Caller, ToolTable } from "./mcp-server/toolTable.ts";
import { watchState } from "./watchState.ts";

interface Surroundings {
    userData: string;
    /** The folder for the assistant's own files. */
    home: string;
    /** The built program of the stdio bridge. */
    bridge: string;
    secrets: SecretStore;
    tools: () => Promise<ToolTable>;
    approvals: Approvals;
    record: AuditFileStore;
}

export interface McpServerControl {
    /** Lets a program started by Pelquin use the tools for as long as it runs. Returns undefined while the server is off. */
    admit(caller: Caller): Promise<(McpPairing & { end: () => void }) | undefined>;
    end(): Promise<void>;
}

interface Settings {
    isOn: boolean;
    port: number;
    keepsValues: boolean;
}

const usual: Settings = { isOn: false, port: 4719, keepsValues: false };
const tokenName = "assistant token";
/** How long running changes may take to stop when the program ends (ms). */
const longestEnd = 2000;

/** The Model Context Protocol server, which is off until the user turns it on. */
export function registerMcpServerIpcHandlers(
    ipc: Ipc,
    { userData, home, bridge, secrets, tools, approvals, record }: Surroundings,
): McpServerControl {
    const path = join(userData, "assistant.json");
    // Each build has a new folder, but the path in the agents' settings must stay valid.
    const keptBridge = join(home, "bridge.mjs");
    const note = join(home, bridgeNote);
    const files = createTextFiles();
    const turns = createTurns();
    const listeners = new Set<() => void>();
    const tell = (): void => listeners.forEach((listener) => listener());
    let endpoint: McpEndpoint | undefined;
    let failure: string | undefined;

    async function settings(): Promise<Settings> {
        const json = await files.read(path);
        return json === undefined ? usual : { ...usual, ...(JSON.parse(json) as Partial<Settings>) };
    }

    /** One after the other, so that no change overwrites another. */
    const change = (changes: Partial<Settings>): Promise<void> =>
        turns.take("settings", async () => files.write(path, JSON.stringify({ ...(await settings()), ...changes }, undefined, 4)));

    /** Simultaneous calls get the same token. */
    const token = (): Promise<string> =>
        turns.take("token", async () => {
            const known = await secrets.read(tokenName);
            if (known !== undefined) {
                return known;
            }
            // If the keyring can't be read now, it keeps the old token, which agents have in their settings.
            const made = randomBytes(32).toString("base64url");
            await secrets.changeAll([{ name: tokenName, isWhole: false, change: (kept) => kept ?? made }]);
            return (await secrets.read(tokenName)) ?? made;
        });

    async function open(port: number): Promise<void> {
        // Loaded here, since the protocol's packages take a moment to load, which would slow down a start without the assistant.
        const [{ openMcpEndpoint }, { buildMcpServer }] = await Promise.all([
            import("./mcp-server/mcpEndpoint.ts"),
            import("./mcp-server/buildMcpServer.ts"),
        ]);
        const table = await tools();
        endpoint = await openMcpEndpoint(port, (caller) => buildMcpServer(table, caller));
        // Clients with this token send their own names.
        endpoint.admit({ client: "", session: "" }, await token());
        // The bridge's token is stored in a file, so it is a separate one that ends with the server.
        const { address } = endpoint;
        await copyFile(bridge, keptBridge);
        await files.write(note, JSON.stringify({ address, token: endpoint.admit({ client: "", session: "" }).token } satisfies BridgeNote));
    }

    async function close(): Promise<void> {
        await Promise.all([endpoint?.close(), rm(note, { force: true })]);
        endpoint = undefined;
    }

    /** One after the other, so that two quick changes don't compete for the port. */
    const apply = (): Promise<void> =>
        turns.take("", async () => {
            failure = undefined;
            try {
                await close();
                const { isOn, port, keepsValues } = await settings();
                record.keepValues(keepsValues);
                if (isOn) {
                    await open(port);
                }
            } catch (error) {
                const { code, message } = error as NodeJS.ErrnoException;
                failure = code === "EADDRINUSE" ? "Another program is using this port. Choose another port." : message;
            }
            tell();
        });

    const state = async (): Promise<McpServerState> => ({
        ...(await settings()),
        address: endpoint?.address,
        failure,
        bridge: [process.execPath, keptBridge],
        approvals: await approvals.waiting(),
    });

    ipc.handle<McpServerRequests>(MCP_SERVER_CHANNELS, {
        watch: watchState(state, (listener) => {
            listeners.add(listener);
            const stop = approvals.onChange(listener);
            return () => {
                listeners.delete(listener);
                stop();
            };
        }),
        async set(changes) {
            await change(changes);
            await apply();
        },
        answer: approvals.answer,
        token,
        async renewToken() {
            await secrets.write(tokenName, undefined);
            await apply();
        },
        async keepValues(isKept) {
            await change({ keepsValues: isKept });
            record.keepValues(isKept);
            tell();
        },
        record: { lasting: (call, search) => watchState(() => findCalls(record, search, call.signal), record.onChange).lasting(call) },
    });
    void apply();

    return {
        // Waits for a server that is still starting.
        admit: (caller) =>
            turns.take("", async () => {
                const admitted = endpoint?.admit(caller);
                return admitted && { address: endpoint!.address, ...admitted };
            }),
        async end() {
            await close();
            // Cancelled calls still write their outcome to the record.
            await Promise.race([record.allEnded(), wait(longestEnd, undefined, { ref: false })]);
            record.close();
        },
    };
}
