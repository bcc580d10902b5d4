// For agents that can only reach servers by starting a program: forwards every message to the running Pelquin.
/* oxlint-disable unicorn/prefer-add-event-listener -- a transport is no event target */
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { StreamableHTTPClientTransport, type JSONRPCMessage, type Transport } from "@modelcontextprotocol/client";
import { StdioServerTransport } from "@modelcontextprotocol/server/stdio";
import { bridgeNote, type BridgeNote } from "./bridgeNote.ts";

const sessionHeader = "mcp-session-id";

async function readNote(): Promise<BridgeNote> {
    try {
        return JSON.parse(await readFile(join(import.meta.dirname, bridgeNote), "utf8")) as BridgeNote;
    } catch {
        throw new Error("Pelquin isn't running, or its server for agents is switched off. The user can switch it on in the tab Assistant.");
    }
}

/** The message with which an agent of the protocol's first generation began its session. */
let opening: JSONRPCMessage | undefined;
/** The session that replaces one from an earlier run of Pelquin. */
let renewed: string | undefined;

/** The address and the token change with each start, so they are read for each request. */
async function send(init: RequestInit = {}): Promise<Response> {
    const { address, token } = await readNote();
    const headers = new Headers(init.headers);
    headers.set("Authorization", `Bearer ${token}`);
    if (renewed && headers.has(sessionHeader)) {
        headers.set(sessionHeader, renewed);
    }
    return fetch(address, { ...init, headers });
}

async function post(message: object, session?: string): Promise<Response> {
    const headers = {
        "Content-Type": "application/json",
        Accept: "application/json, text/event-stream",
        ...(session && { [sessionHeader]: session }),
    };
    const response = await send({ method: "POST", headers, body: JSON.stringify(message) });
    await response.text();
    return response;
}

async function sendInSession(init?: RequestInit): Promise<Response> {
    const response = await send(init);
    // If the server doesn't know the session, it has done nothing, so the request can be repeated.
    if (response.status !== 404 || !opening || !new Headers(init?.headers).has(sessionHeader)) {
        return response;
    }
    renewed = undefined;
    const opened = (await post(opening)).headers.get(sessionHeader) ?? undefined;
    await post({ jsonrpc: "2.0", method: "notifications/initialized" }, opened);
    renewed = opened;
    return send(init);
}

const http: Transport & Pick<StreamableHTTPClientTransport, "terminateSession"> = new StreamableHTTPClientTransport(
    // Only a placeholder. Each request goes to the current address.
    new URL("http://127.0.0.1/mcp"),
    { fetch: (_, init) => sendInSession(init) },
);
const stdio = new StdioServerTransport();
const running = new Map<unknown, AbortController>();

http.onmessage = (message) => {
    if ("result" in message && typeof message.result.protocolVersion === "string") {
        http.setProtocolVersion?.(message.result.protocolVersion);
    }
    if (!("method" in message)) {
        running.delete(message.id);
    }
    void stdio.send(message);
};

stdio.onmessage = async (message: JSONRPCMessage) => {
    const id = "method" in message && "id" in message ? message.id : undefined;
    const stop = new AbortController();
    if (id !== undefined) {
        running.set(id, stop);
    }
    const method = "method" in message ? message.method : undefined;
    if (method === "initialize") {
        opening = message;
    }
    // In the protocol's second generation, ending the request cancels the call. In the first one, the message does, so it is sent first.
    const cancelled =
        method === "notifications/cancelled" && "params" in message
            ? running.get((message.params as { requestId?: unknown }).requestId)
            : undefined;
    try {
        await http.send(message, { requestSignal: stop.signal });
    } catch (error) {
        if (id !== undefined && !stop.signal.aborted) {
            running.delete(id);
            await stdio.send({ jsonrpc: "2.0", id, error: { code: -32000, message: (error as Error).message } });
        }
    }
    cancelled?.abort();
};

stdio.onclose = async () => {
    // An agent that is ending doesn't wait for long.
    await Promise.race([
        http.terminateSession().catch(() => {}),
        new Promise((resolve) => {
            setTimeout(resolve, 1000);
        }),
    ]);
    process.exit(0);
};
http.onerror = (error) => console.error(error.message);
await http.start();
await stdio.start();
