import { randomBytes } from "node:crypto";
import { join } from "node:path";
import type { Ipc } from "../desktop/ipc.ts";
import { createTextFiles } from "../desktop/safeFiles.ts";
import { createTurns } from "../desktop/turns.ts";
import type { SecretStore } from "./connections/secretStore.ts";
import type { AuditFileStore } from "./mcp-audit/auditFileStore.ts";
import type { McpPairing } from "./mcp-pairing/pairingTypes.ts";
import type { Approvals } from "./mcp-server/approvals.ts";
import type { McpEndpoint } from "./mcp-server/mcpEndpoint.ts";
import { MCP_SERVER_CHANNELS, type McpServerRequests, type McpServerState } from "./mcp-server/requests.ts";
import type { Caller, ToolTable } from "./mcp-server/toolTable.ts";
import { watchState } from "./watchState.ts";

interface Surroundings {
    userData: string;
    secrets: SecretStore;
    tools: ToolTable;
    approvals: Approvals;
    record: AuditFileStore;
}

export interface McpServerControl {
    /** Lets a program that Pelquin starts itself use the tools, for as long as it runs. Nothing while the server is off. */
    admit(caller: Caller): (McpPairing & { end: () => void }) | undefined;
    end(): Promise<void>;
}

interface Settings {
    isOn: boolean;
    port: number;
}

const usual: Settings = { isOn: false, port: 4719 };
const tokenName = "assistant token";

/** The server of the Model Context Protocol: off until the user switches it on. */
export function registerMcpServerIpcHandlers(ipc: Ipc, { userData, secrets, tools, approvals, record }: Surroundings): McpServerControl {
    const path = join(userData, "assistant.json");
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

    async function token(): Promise<string> {
        const known = await secrets.read(tokenName);
        if (known !== undefined) {
            return known;
        }
        const made = randomBytes(32).toString("base64url");
        await secrets.write(tokenName, made);
        return made;
    }

    async function open(port: number): Promise<void> {
        // The protocol's packages take a moment to load, which a start without the assistant doesn't spend.
        const [{ openMcpEndpoint }, { buildMcpServer }] = await Promise.all([
            import("./mcp-server/mcpEndpoint.ts"),
            import("./mcp-server/buildMcpServer.ts"),
        ]);
        endpoint = await openMcpEndpoint(port, (caller) => buildMcpServer(tools, caller));
        // Each says its own name.
        endpoint.admit({ client: "", session: "outside" }, await token());
    }

    /** One after the other, so that two switches in a row don't fight for the port. */
    const apply = (): Promise<void> =>
        turns.take("", async () => {
            await endpoint?.close();
            endpoint = undefined;
            failure = undefined;
            try {
                const { isOn, port } = await settings();
                if (isOn) {
                    await open(port);
                }
            } catch (error) {
                const { code, message } = error as NodeJS.ErrnoException;
                failure = code === "EADDRINUSE" ? "Another program listens at this port. Choose another one." : message;
            }
            tell();
        });

    async function state(): Promise<McpServerState> {
        return { ...(await settings()), address: endpoint?.address, failure, approvals: await approvals.waiting() };
    }

    ipc.handle<McpServerRequests>(MCP_SERVER_CHANNELS, {
        watch: watchState(state, (listener) => {
            listeners.add(listener);
            const stop = approvals.onChange(listener);
            return () => {
                listeners.delete(listener);
                stop();
            };
        }),
        async set(isOn, port) {
            await files.write(path, JSON.stringify({ isOn, port }, undefined, 4));
            await apply();
        },
        answer: approvals.answer,
        token,
        async renewToken() {
            await secrets.write(tokenName, undefined);
            await apply();
        },
        activities: record.read,
    });
    void apply();

    return {
        admit(caller) {
            const admitted = endpoint?.admit(caller);
            return admitted && { address: endpoint!.address, ...admitted };
        },
        async end() {
            await endpoint?.close();
            record.close();
        },
    };
}
