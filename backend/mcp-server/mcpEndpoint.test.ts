/*
 * Drives a real endpoint over HTTP, with the client library in both generations of the protocol
 * and with raw requests for the header checks. The tests share one endpoint, one token and one
 * slow tool. That tool reports through two arrays at module level, so a test that reads one of
 * them empties it first.
 */
import { request } from "node:http";
import { setTimeout as wait } from "node:timers/promises";
import { Client, StreamableHTTPClientTransport } from "@modelcontextprotocol/client";
import { afterAll, describe, expect, test, vi } from "vitest";
import { z } from "zod";
import { buildMcpServer } from "./buildMcpServer.ts";
import { openMcpEndpoint } from "./mcpEndpoint.ts";
import { createToolTable } from "./toolTable.ts";

const tools = createToolTable();
const ended: string[] = [];
const callers: string[] = [];
tools.add({
    name: "count",
    title: "Count",
    description: "Counts slowly.",
    input: { to: z.number().int() },
    reads: true,
    // Checks the signal before each step, so a cancelled call ends within about one wait of 20 ms.
    // Counting to 500 would otherwise take at least 10 seconds.
    async run({ to }, { client, session, signal, progress }) {
        callers.push(session);
        for (let step = 1; step <= to; step++) {
            if (signal.aborted) {
                ended.push("aborted");
                throw new Error("Cancelled.");
            }
            progress(step, to, `step ${step}`);
            await wait(20);
        }
        return { text: `${client} counted to ${to}`, data: { to } };
    },
});

/**
 * Port 0 lets the system pick a free port.
 */
const endpoint = await openMcpEndpoint(0, (caller) => buildMcpServer(tools, caller));
/**
 * With an empty session here, the endpoint passes the id of its own session to the tool instead,
 * if the client's generation has sessions.
 */
const { token } = endpoint.admit({ client: "", session: "" });
afterAll(() => endpoint.close());

async function connect(generation: "legacy" | "auto", withToken = token, ownFetch = fetch): Promise<Client> {
    const client = new Client({ name: "Tester", version: "1" }, { versionNegotiation: { mode: generation } });
    const headers = { Authorization: `Bearer ${withToken}` };
    await client.connect(new StreamableHTTPClientTransport(new URL(endpoint.address), { requestInit: { headers }, fetch: ownFetch }));
    return client;
}

describe.each(["legacy", "auto"] as const)("a client of the protocol's generation %s", (generation) => {
    test("finds the tools, calls one and receives its progress", async () => {
        const client = await connect(generation);
        expect((await client.listTools()).tools).toMatchObject([{ name: "count", annotations: { readOnlyHint: true } }]);
        const steps: number[] = [];
        const answer = await client.callTool(
            { name: "count", arguments: { to: 3 } },
            { onprogress: ({ progress }) => void steps.push(progress) },
        );
        expect(answer).toMatchObject({ content: [{ text: "Tester counted to 3" }], structuredContent: { to: 3 } });
        expect(steps).toEqual([1, 2, 3]);
        expect(await client.readResource({ uri: "ui://pelquin/table-data.html" })).toMatchObject({
            contents: [{ mimeType: "text/html;profile=mcp-app", text: expect.stringContaining("<!doctype html>") }],
        });
        await client.close();
    });

    test("can cancel a tool", async () => {
        const client = await connect(generation);
        ended.length = 0;
        const gone = new AbortController();
        const call = client.callTool({ name: "count", arguments: { to: 500 } }, { signal: gone.signal });
        // Leaves time for the call to reach the tool and count a few steps.
        setTimeout(() => gone.abort(), 100);
        await expect(call).rejects.toThrow();
        // The client's promise can reject before the tool has noticed the signal, so this has to
        // poll.
        await expect.poll(() => ended).toEqual(["aborted"]);
        await client.close();
    });

    test("is refused without a valid token", async () => {
        await expect(connect(generation, "wrong")).rejects.toThrow();
        // A token of its own, because ending the shared one would lock out the tests that follow.
        const guest = endpoint.admit({ client: "Terminal", session: "1" });
        const client = await connect(generation, guest.token);
        guest.end();
        await expect(client.listTools()).rejects.toThrow();
    });
});

test("permission for one program doesn't apply to another with the same token and name", async () => {
    callers.length = 0;
    for (const generation of ["legacy", "legacy", "auto"] as const) {
        const client = await connect(generation);
        await client.callTool({ name: "count", arguments: { to: 1 } });
        await client.callTool({ name: "count", arguments: { to: 1 } });
        await client.close();
    }
    // Three clients with two calls each give six entries, such as A, A, B, B, "", "". The gap
    // skips the second client's second call, and the rest belongs to the client without a session.
    const [first, again, second, , ...without] = callers;
    expect(first).toBe(again);
    expect(first).not.toBe(second);
    expect(without).toEqual(["", ""]);
});

test("a client that stays connected keeps its session, however long it is idle", async () => {
    let isConnected = false;
    const idle = await connect("legacy", token, async (address, init) => {
        const response = await fetch(address, init);
        // The older generation keeps a GET request open for the server's messages. Once its
        // response has begun, the endpoint counts it as open, which is what protects the session.
        isConnected ||= init?.method === "GET";
        return response;
    });
    await expect.poll(() => isConnected).toBe(true);
    // Only the date is faked, so real timers and the network go on. Seven days are well beyond the
    // 24 hours that a disconnected client's session is kept.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 7 * 24 * 60 * 60_000 });
    try {
        // Opening another session is what makes the endpoint clear old ones.
        const other = await connect("legacy");
        await expect(idle.callTool({ name: "count", arguments: { to: 1 } })).resolves.toMatchObject({ structuredContent: { to: 1 } });
        await Promise.all([idle.close(), other.close()]);
    } finally {
        vi.useRealTimers();
    }
});

/** Returns the status of a request with these headers. */
const statusOf = (headers: Record<string, string>): Promise<number | undefined> =>
    new Promise((resolve, reject) => {
        const sent = request(
            endpoint.address,
            { method: "POST", headers: { Authorization: `Bearer ${token}`, ...headers } },
            (response) => {
                // Discards the body, so that the response can end and free its connection.
                response.resume();
                resolve(response.statusCode);
            },
        );
        sent.on("error", reject);
        sent.end("{}");
    });

test("no web page gets in, even with the token", async () => {
    expect(await statusOf({ Host: `pelquin.example:${endpoint.port}` })).toBe(403);
    // The port is part of the comparison, so the right address without it is refused too.
    expect(await statusOf({ Host: "127.0.0.1" })).toBe(403);
    // Even the endpoint's own origin is refused, since the mere presence of the header counts.
    expect(await statusOf({ Origin: endpoint.address.replace("/mcp", "") })).toBe(403);
    expect(await statusOf({ Origin: "null" })).toBe(403);
});
