import type { McpServerState } from "../../backend/mcp-server/requests.ts";

/** The environment variable in which agents look for the token, so that none of their settings contains it. */
export const tokenVariable = "PELQUIN_MCP_TOKEN";

interface Agent {
    name: string;
    /** Where to put the text. */
    place: string;
    /** Ready to copy. The text never contains the token. */
    text: (server: Pick<McpServerState, "address" | "port" | "bridge">) => string;
    /** Whether the agent reads the token from the environment. */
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
        place: "In the file ~/.codex/config.toml:",
        text: (server) => `[mcp_servers.pelquin]\nurl = "${addressOf(server)}"\nbearer_token_env_var = "${tokenVariable}"`,
        needsToken: true,
    },
    gemini: {
        name: "Gemini CLI",
        place: "In the file .gemini/settings.json in your working folder:",
        text: (server) => json({ mcpServers: { pelquin: { httpUrl: addressOf(server), headers } } }),
        needsToken: true,
    },
    other: {
        name: "Others",
        place: "Use this for agents that start a program to reach a server. It contains no address and no token, so it never changes:",
        text: ({ bridge: [command, script] }) => json({ mcpServers: { pelquin: { command, args: [script] } } }),
        needsToken: false,
    },
} as const satisfies Record<string, Agent>;

export type AgentId = keyof typeof agents;
export const isAgentId = (id: unknown): id is AgentId => typeof id === "string" && Object.hasOwn(agents, id);
