import { createHash, randomBytes, randomUUID, timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { NodeStreamableHTTPServerTransport, toNodeHandler, toWebRequest } from "@modelcontextprotocol/node";
import { createMcpHandler, isInitializeRequest, isLegacyRequest, type McpServer } from "@modelcontextprotocol/server";
import type { Caller } from "./toolTable.ts";

export interface McpEndpoint {
    port: number;
    /** The address for agents, such as "http://127.0.0.1:4719/mcp". */
    address: string;
    /** Returns a token that admits its owner as this caller until `end` is called. */
    admit(caller: Caller, token?: string): { token: string; end: () => void };
    close(): Promise<void>;
}

/**
 * The largest request in bytes, which no honest call exceeds; the most sessions that clients may leave open; and how long they are kept
 * after the client has disconnected, in milliseconds.
 */
const largestBody = 4 * 1024 * 1024;
const mostSessions = 100;
const longestRest = 24 * 60 * 60_000;

interface Session {
    transport: NodeStreamableHTTPServerTransport;
    guest: Guest;
    usedAt: number;
    /** The number of requests that have no complete answer yet. A connected client always has one, for the server's messages. */
    open: number;
}

/** Returns how long the client has been gone, in milliseconds. */
const restOf = ({ open, usedAt }: Session): number => (open > 0 ? 0 : Date.now() - usedAt);

interface Guest {
    caller: Caller;
    digest: Buffer;
    /** Serves clients of the protocol's second generation, which has no sessions. */
    serve: ReturnType<typeof toNodeHandler>;
}

const digestOf = (text: string): Buffer => createHash("sha256").update(text).digest();

async function readBody(request: IncomingMessage): Promise<Buffer | undefined> {
    const parts: Buffer[] = [];
    let size = 0;
    for await (const part of request as AsyncIterable<Buffer>) {
        size += part.length;
        if (size > largestBody) {
            return undefined;
        }
        parts.push(part);
    }
    return Buffer.concat(parts);
}

/**
 * Listens on this computer only. One address serves both generations of the protocol. The older one needs sessions, because its cancel
 * requests wouldn't reach a tool otherwise.
 */
export async function openMcpEndpoint(port: number, buildServer: (caller: Caller) => McpServer): Promise<McpEndpoint> {
    const guests = new Set<Guest>();
    const sessions = new Map<string, Session>();
    let host = "";

    const guestOf = (authorization = ""): Guest | undefined => {
        const given = digestOf(authorization);
        return [...guests].find(({ digest }) => timingSafeEqual(digest, given));
    };

    /** Closes the sessions of clients that left without ending them. */
    async function clearSessions(): Promise<void> {
        const byAge = [...sessions].toSorted(([, one], [, other]) => restOf(other) - restOf(one));
        for (const [at, [id, session]] of byAge.entries()) {
            const { transport } = session;
            if (byAge.length - at > mostSessions || restOf(session) > longestRest) {
                sessions.delete(id);
                await transport.close();
            }
        }
    }

    async function openSession(guest: Guest): Promise<NodeStreamableHTTPServerTransport> {
        const id = randomUUID();
        const transport = new NodeStreamableHTTPServerTransport({
            sessionIdGenerator: () => id,
            onsessioninitialized: () => void sessions.set(id, { transport, guest, usedAt: Date.now(), open: 0 }),
            onsessionclosed: () => void sessions.delete(id),
        });
        // Programs with the same token don't share what the user has allowed one of them.
        await buildServer({ ...guest.caller, session: guest.caller.session || id }).connect(transport);
        await clearSessions();
        return transport;
    }

    async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
        const refuse = (status: number, headers = {}): void => void response.writeHead(status, headers).end();
        // A different host name for this address, or any Origin header, means that a web page is calling.
        if (request.headers.host !== host || request.headers.origin !== undefined) {
            refuse(403);
            return;
        }
        const guest = guestOf(request.headers.authorization);
        if (!guest) {
            refuse(401, { "WWW-Authenticate": "Bearer" });
            return;
        }
        if (request.url !== "/mcp") {
            refuse(404);
            return;
        }
        let body: unknown;
        if (request.method === "POST") {
            const bytes = await readBody(request);
            if (!bytes) {
                refuse(413, { Connection: "close" });
                return;
            }
            try {
                body = JSON.parse(bytes.toString("utf8"));
            } catch {
                refuse(400);
                return;
            }
        }
        if (!(await isLegacyRequest(await toWebRequest(request, body), body))) {
            await guest.serve(request, response, body);
            return;
        }
        const id = request.headers["mcp-session-id"];
        const session = typeof id === "string" ? sessions.get(id) : undefined;
        if (session && session.guest === guest) {
            session.open++;
            response.once("close", () => {
                session.open--;
                session.usedAt = Date.now();
            });
            await session.transport.handleRequest(request, response, body);
        } else if (id !== undefined) {
            refuse(404);
        } else if (isInitializeRequest(body)) {
            await (await openSession(guest)).handleRequest(request, response, body);
        } else {
            refuse(400);
        }
    }

    const http = createServer((request, response) => {
        answer(request, response).catch((error: unknown) => {
            console.error(error);
            response.destroy();
        });
    });
    await new Promise<void>((resolve, reject) => {
        http.once("error", reject);
        http.listen(port, "127.0.0.1", resolve);
    });
    const opened = (http.address() as AddressInfo).port;
    host = `127.0.0.1:${opened}`;

    return {
        port: opened,
        address: `http://${host}/mcp`,
        admit(caller, token = randomBytes(32).toString("base64url")) {
            const guest: Guest = {
                caller,
                digest: digestOf(`Bearer ${token}`),
                // As a stream, because many clients give up if no answer has begun after 5 minutes, and the user may take longer.
                serve: toNodeHandler(createMcpHandler(() => buildServer(caller), { legacy: "reject", responseMode: "sse" })),
            };
            guests.add(guest);
            const end = (): void => {
                guests.delete(guest);
                for (const [id, { transport, guest: owner }] of sessions) {
                    if (owner === guest) {
                        sessions.delete(id);
                        void transport.close();
                    }
                }
            };
            return { token, end };
        },
        async close() {
            guests.clear();
            await Promise.all([...sessions.values()].map(({ transport }) => transport.close()));
            http.closeAllConnections();
            await new Promise((resolve) => {
                http.close(resolve);
            });
        },
    };
}
