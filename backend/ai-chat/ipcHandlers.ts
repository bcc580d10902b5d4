/*
 * Connects the chat's window with the agent and the tools. A message is sent to the agent together
 * with the chosen connection, and the agent's events are passed on as they arrive. A result's page
 * can call tools too, but directly, without the agent. Both ways identify themselves as the same
 * caller, by the id of the chat.
 */
import { join } from "node:path";
import type { Ipc } from "../../desktop/ipc.ts";
import { engines } from "../../language/engines.ts";
import type { ConnectionStore } from "../connections/connectionStore.ts";
import { startDatabase } from "../connections/savedConnection.ts";
import type { Caller, ToolTable } from "../mcp-server/toolTable.ts";
import type { McpServerControl } from "../mcpServerIpc.ts";
import type { AgentAdapter } from "./agent/types.ts";
import { CHAT_CHANNELS, type ChatRequests } from "./requests.ts";

interface Surroundings {
    userData: string;
    /** Loaded with the first message. */
    agent: () => Promise<AgentAdapter>;
    connections: Pick<ConnectionStore, "state">;
    mcpServer: Pick<McpServerControl, "admit">;
    tools: () => Promise<ToolTable>;
}

const callerOf = (chat: string): Caller => ({ client: "The chat", session: chat });

export function registerAiChatIpcHandlers(ipc: Ipc, { userData, agent, connections, mcpServer, tools }: Surroundings): void {
    // Returns empty text if no saved connection has this id. The Claude Code adapter leaves blank
    // parts out of the prompt, so the agent then sees only the user's message.
    async function placeText(id: string | undefined, database: string | undefined): Promise<string> {
        const connection = (await connections.state()).connections.find((other) => other.id === id);
        if (!connection) {
            return "";
        }
        // A database that is still undefined is omitted by `JSON.stringify`.
        const place = {
            id,
            name: connection.name,
            engine: engines[connection.engine].name,
            database: database ?? startDatabase(connection),
        };
        return `(The user has chosen this connection in the chat, and means it unless they name another: ${JSON.stringify(place)})`;
    }

    ipc.handle<ChatRequests>(CHAT_CHANNELS, {
        send: {
            async lasting({ signal, send }, { chat, text, connection, database, conversation }) {
                const admitted = await mcpServer.admit(callerOf(chat));
                if (!admitted) {
                    throw new Error(
                        "The assistant's server isn't running, so it can't look at your databases. Switch it on and send again.",
                    );
                }
                try {
                    const prompt = [await placeText(connection, database), text];
                    // The same for all chats, because the agent can continue a conversation only
                    // from the folder in which it began.
                    const folder = join(userData, "assistant", "chat");
                    // If `send` fails, leaving the loop also ends the generator, which stops the
                    // agent's process.
                    for await (const event of (await agent()).run({ prompt, conversation, tools: admitted, folder, signal })) {
                        await send(event);
                    }
                } finally {
                    // Runs after success, failure and cancellation alike, so an admission doesn't
                    // outlast its message.
                    admitted.end();
                }
            },
        },
        callTool: {
            async lasting({ signal }, chat, name, given) {
                const [{ z }, table] = await Promise.all([import("zod"), tools()]);
                // Tools without a page are treated like unknown ones, so a page can't call them.
                const tool = table.all().find((other) => other.name === name && other.page !== undefined);
                if (!tool) {
                    throw new Error(`There is no tool "${name}" with a page.`);
                }
                // The arguments come from a page, so they are checked against the tool's own
                // schema first. If they don't fit, `parse` throws and the tool doesn't run.
                const { data } = await tool.run(z.object(tool.input).parse(given), {
                    ...callerOf(chat),
                    tool: name,
                    signal,
                    progress() {},
                });
                return data;
            },
        },
    });
}
