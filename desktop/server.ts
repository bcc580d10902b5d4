import { createHash, createHmac, randomBytes, timingSafeEqual } from "node:crypto";
import { once } from "node:events";
import { createServer, type IncomingMessage, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline } from "node:stream";
import { WebSocketServer, type WebSocket } from "ws";
import type { LastStart } from "./lastStart.ts";
import type { PageFile } from "./page.ts";
import type { ShowAnswer } from "./runningProgram.ts";

const largestMessage = 1 << 30;

const commonHeaders = {
    "Cross-Origin-Resource-Policy": "same-origin",
    "Referrer-Policy": "no-referrer",
    "X-Content-Type-Options": "nosniff",
};

export interface ServerOptions {
    /** 0 for any free one. */
    port: number;
    secrets: StartSecrets;
    /** The keys of the start before: a page that was left open then may come back. */
    last?: Pick<LastStart, "proofKey" | "ticketSeal">;
    /** What a page must know to reach the back end, where it can be passed without a file. */
    windowKey?: () => string | undefined;
    /**
     * The first part of the page's address. The browser also sends its cookies to other servers on this machine, but only for the same
     * path, and nobody else knows this one.
     */
    place: string;
    page: Map<string, PageFile>;
    /** A page that has lost its back end must not come back to one that is about to end. */
    isEnding?: () => boolean;
    onWindow: (socket: WebSocket) => void;
    /**
     * Called when a second start asks for the running window. A start that may take over is told when the program ends; `gone` settles if
     * that start ends first.
     */
    onShow: (build: string, gone: Promise<unknown>) => ShowAnswer;
}

/** The same for all pages of one start. */
export interface StartSecrets extends Required<Pick<LastStart, "showKey" | "proofKey">> {
    /** Stored as a cookie with each page that was let in. Requests without it are refused. */
    key: string;
    /** Lets such a page in again. */
    ticket: string;
}

export interface RunningServer {
    port: number;
    /** A new address for a page. It works once, since browsers write down where they have been. */
    address: () => string;
    close: () => Promise<void>;
}

function sameText(one: string, other: string): boolean {
    const [a, b] = [Buffer.from(one), Buffer.from(other)];
    return a.length === b.length && timingSafeEqual(a, b);
}

/** Proves to a caller who knows the key that the sender knows it, and reveals nothing to others. */
export const proofOf = (key: string, sender: "secondStart" | "runningProgram"): string =>
    createHmac("sha256", key).update(sender).digest("base64url");

export const newSecret = (): string => randomBytes(32).toString("base64url");

export const sealOf = (ticket: string): string => createHash("sha256").update(ticket).digest("base64url");

function listen(server: Server, port: number): Promise<number> {
    return new Promise((resolve, reject) => {
        server.once("error", reject);
        server.listen(port, "127.0.0.1", () => {
            server.off("error", reject);
            resolve((server.address() as AddressInfo).port);
        });
    });
}

/**
 * Serves the page and the window's socket on the loopback interface. A window first opens `/open?key=...`, which
 * works once and leaves another key with it as a cookie; the page's own addresses stay the same over every start, so that the browser
 * keeps its compiled code. Other pages and other local programs are turned away: by the key, by the Host (a foreign
 * name that was made to point here) and by the Origin (a foreign page in the same browser).
 *
 * A page whose back end has gone asks `/back` until the next start proves there that it is Pelquin. Only then the page
 * tells its ticket, in place of a key. The proof names the port, so that a program which has taken the old one can't pass on
 * what the real one says.
 */
export async function startServer({
    port,
    secrets: { key, showKey, proofKey, ticket },
    last,
    windowKey = () => undefined,
    place,
    page,
    isEnding = () => false,
    onWindow,
    onShow,
}: ServerOptions): Promise<RunningServer> {
    const server = createServer();
    const sockets = new WebSocketServer({ noServer: true, maxPayload: largestMessage });
    const listening = await listen(server, port);
    const host = `127.0.0.1:${listening}`;
    const cookie = `pelquin-${listening}`;
    const root = `/${place}/`;

    const isOwn = ({ headers }: IncomingMessage): boolean =>
        headers.host === host && (headers.origin === undefined || headers.origin === `http://${host}`);
    const hasKey = ({ headers }: IncomingMessage): boolean =>
        (headers.cookie ?? "").split("; ").some((pair) => sameText(pair, `${cookie}=${key}`));

    /** Of addresses that were given out. One that was opened leads on, but lets nobody in. */
    const openKeys = new Map<string, "new" | "used">();
    /** Pages opened by this start or the last one may come back. They may not take over from a connected page. */
    const isTicket = (given: string): boolean =>
        sockets.clients.size === 0
        && [sealOf(ticket), last?.ticketSeal].some((seal) => seal !== undefined && sameText(sealOf(given), seal));

    function isLetIn(request: IncomingMessage, path: string, given: string | null): boolean {
        if (path === "/show") {
            return given !== null && sameText(given, proofOf(showKey, "secondStart"));
        }
        return path === "/open" && given !== null ? openKeys.has(given) || isTicket(given) : hasKey(request);
    }

    server.on("request", (request, response) => {
        const answer = (status: number, headers: Record<string, string> = {}, text?: string): void => {
            response.writeHead(status, { ...commonHeaders, ...headers });
            response.end(text);
        };
        const address = `http://${host}${request.url}`;
        if (!URL.canParse(address)) {
            answer(400);
            return;
        }
        const { pathname, searchParams } = new URL(address);
        const givenKey = searchParams.get("key");
        if (isOwn(request) && request.method === "POST" && pathname === "/back") {
            const asked = host + searchParams.get("asked");
            const keys = isEnding() ? [] : [proofKey, last?.proofKey].filter((known) => known !== undefined);
            const proofs = keys.map((known) => createHmac("sha256", known).update(asked).digest("base64url"));
            answer(200, { "Content-Type": "application/json" }, JSON.stringify(proofs));
        } else if (!isOwn(request) || !isLetIn(request, pathname, givenKey)) {
            answer(
                403,
                { "Content-Type": "text/plain; charset=utf-8" },
                "This address needs the key of the running program. Start it again to open its window.\n",
            );
        } else if (request.method === "POST" && pathname === "/show") {
            const gone = once(response, "close");
            const shown = onShow(searchParams.get("build") ?? "", gone);
            response.writeHead(200, { ...commonHeaders, "Content-Type": "application/json" });
            response.write(`${JSON.stringify({ ...shown, proof: proofOf(showKey, "runningProgram") })}\n`);
            if (!shown.mayMakeWay) {
                response.end();
            }
        } else if (request.method !== "GET" && request.method !== "HEAD") {
            answer(405);
        } else if (pathname === "/open") {
            const isUsed = openKeys.get(givenKey!) === "used";
            openKeys.set(givenKey!, "used");
            answer(303, {
                Location: root,
                ...(!isUsed && { "Set-Cookie": `${cookie}=${key}; Path=${root}; HttpOnly; SameSite=Lax` }),
                "Cache-Control": "no-store",
            });
        } else {
            const file = pathname.startsWith(root) ? page.get(pathname.slice(root.length - 1)) : undefined;
            if (!file) {
                answer(404);
                return;
            }
            response.writeHead(200, { ...commonHeaders, ...file.headers });
            // Also closes the file if the other side disconnects.
            pipeline(file.open(), response, () => {});
        }
    });

    server.on("upgrade", (request, socket, head) => {
        // A client that disconnects before its answer must not end the process.
        socket.on("error", () => socket.destroy());
        // Only a page sends an Origin; a socket without one comes from some other program.
        const isPage = isOwn(request) && request.headers.origin !== undefined && hasKey(request);
        const known = windowKey();
        if (isPage && (known === undefined || sameText(request.url!, `${root}?window=${known}`))) {
            sockets.handleUpgrade(request, socket, head, onWindow);
        } else {
            socket.end("HTTP/1.1 403 Forbidden\r\nConnection: close\r\n\r\n");
        }
    });

    return {
        port: listening,
        address() {
            const openKey = newSecret();
            openKeys.set(openKey, "new");
            return `http://${host}/open?key=${openKey}`;
        },
        close: () =>
            new Promise((resolve) => {
                server.close(() => resolve());
                server.closeAllConnections();
                // Their closing messages have been sent; nobody waits for the answers.
                setImmediate(() => {
                    for (const socket of sockets.clients) {
                        socket.terminate();
                    }
                });
            }),
    };
}
