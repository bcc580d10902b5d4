import type { McpServerState } from "../../backend/mcp-server/requests.ts";

/** Where agents look for the token, so that it stands in none of their settings. */
export const tokenVariable = "PELQUIN_MCP_TOKEN";

interface Agent {
    name: string;
    /** Where the text goes. */
    place: string;
    /** Ready to copy. The token is never in it. */
    text: (server: Pick<McpServerState, "address" | "port" | "bridge">) => string;
    /** It reads the token from the environment. */
    needsToken: boolean;
}

const addressOf = ({ address, port }: Pick<McpServerState, "address" | "port">): string => address ?? `http://127.0.0.1:${port}/mcp`;
const json = (value: object): string => JSON.stringify(value, undefined, 2);
const headers = { Authorization: `Bearer \${${tokenVariable}}` };

export const agents = {
    claude: {
        name: "Claude Code",
        place: "In the file .mcp.json in your working folder:",
        text: (server) => json({ mcpServers: { pelquin: { type: "http", url: addressOf(server), headers } } }),
        needsToken: true,
    },
    codex: {
        name: "Codex",
        place: "Into the file ~/.codex/config.toml:",
        text: (server) => `[mcp_servers.pelquin]\nurl = "${addressOf(server)}"\nbearer_token_env_var = "${tokenVariable}"`,
        needsToken: true,
    },
    gemini: {
        name: "Gemini CLI",
        place: "Into the file .gemini/settings.json of the folder that you work in:",
        text: (server) => json({ mcpServers: { pelquin: { httpUrl: addressOf(server), headers } } }),
        needsToken: true,
    },
    other: {
        name: "Others",
        place: "Use this for agents that start a program to reach a server. It holds no address and no token, so it stays as it is:",
        text: ({ bridge: [command, script] }) => json({ mcpServers: { pelquin: { command, args: [script] } } }),
        needsToken: false,
    },
} as const satisfies Record<string, Agent>;

export type AgentId = keyof typeof agents;
export const isAgentId = (id: unknown): id is AgentId => typeof id === "string" && Object.hasOwn(agents, id);
