/*
 * Starts one server on a free loopback port, joins it to one set of request handlers, and talks to
 * both as a browser, a foreign program or a broken client would. Plain HTTP requests and bare
 * sockets check who is let in and which files are served; windows opened through the page's own
 * connection code check requests, events and lasting requests. The server and the handlers are
 * shared by the tests, and a new window takes the place of the one before, so the tests depend on
 * running one after another. The last one closes the handlers.
 */
import { existsSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { connect as connectTo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { createConnection, type Connection } from "../src/backend/connection.ts";
import { createIpc } from "./ipc.ts";
import { pageFiles } from "./page.ts";
import type { Channels, Lasting } from "./requests.ts";
import { startServer, type RunningServer } from "./server.ts";
import { encode } from "./wire.ts";

/**
 * Each function stands for one kind of outcome: values that come back, an error with extra fields,
 * a result that can't be sent, and parts that arrive before the result.
 */
interface TestRequests {
    echo: (...values: unknown[]) => unknown[];
    fail: (message: string) => never;
    unsendable: () => unknown;
    count: (to: number) => Lasting<number, string>;
}
interface TestEvents {
    progressed: (share: number, at: Date) => void;
}
const TEST_CHANNELS = {
    echo: "test:echo",
    fail: "test:fail",
    unsendable: "test:unsendable",
    count: "test:count",
} as const satisfies Channels<TestRequests>;
const TEST_EVENT_CHANNELS = { progressed: "test:progressed" } as const satisfies Channels<TestEvents>;

const key = "the-key-of-this-start";
/**
 * Must match the `place` given to `startServer`, which puts a slash on either side of it.
 */
const root = "/place/";
const folder = mkdtempSync(join(tmpdir(), "pelquin-page-"));
const ipc = createIpc();
const events = ipc.events<TestEvents>(TEST_EVENT_CHANNELS);
const onShow = vi.fn(() => ({ shown: true }));
let server: RunningServer;

beforeAll(async () => {
    writeFileSync(join(folder, "index.html"), "<script>start()</script>");
    // At 8 MiB, a download is still under way when the client breaks it off after the first chunk.
    writeFileSync(join(folder, "large.bin"), new Uint8Array(8 << 20));
    ipc.handle<TestRequests>(TEST_CHANNELS, {
        echo: (...values) => values,
        fail: async (message) => {
            throw Object.assign(new Error(message), { code: "ENOENT", category: "conflict" });
        },
        unsendable: () => new Map([[1, 2]]),
        count: {
            async lasting({ signal, send }, to) {
                for (let at = 1; at <= to; at++) {
                    await send(at);
                    // Checked after each part, so a cancelled count returns a text with the reason
                    // instead of throwing. With `to` at Infinity this is its only way out.
                    if (signal.aborted) {
                        return `stopped: ${(signal.reason as Error).message}`;
                    }
                    // Gives the event loop a turn, so that a cancellation or a closed socket can
                    // be noticed between two parts.
                    await setImmediate();
                }
                return "counted";
            },
        },
    });
    const secrets = { key, showKey: "show", proofKey: "proof", ticket: "ticket" };
    // Without a `windowKey`, the server accepts a socket at any path, which is why the windows
    // here can open plain `/`.
    server = await startServer({ port: 0, secrets, place: "place", page: pageFiles(folder), onWindow: ipc.connect, onShow });
});
afterAll(async () => {
    await server.close();
    rmSync(folder, { recursive: true });
});

/**
 * A function, because the port is known only after `beforeAll`.
 */
const host = (): string => `127.0.0.1:${server.port}`;
/**
 * What the browser would send from the page itself. The foreign cookie in front makes the server
 * look through the whole list for its own.
 */
const ownHeaders = (): Record<string, string> => ({
    host: host(),
    cookie: `other=1; pelquin-${server.port}=${key}`,
    origin: `http://${host()}`,
});

function get(
    path: string,
    headers: Record<string, string>,
    method = "GET",
): Promise<{ status: number | undefined; headers: Record<string, unknown> }> {
    return new Promise((resolve, reject) => {
        request({ port: server.port, host: "127.0.0.1", path, method, headers }, (response) => {
            // The body is thrown away, but it has to be read for the response to finish.
            response.resume();
            resolve({ status: response.statusCode, headers: response.headers });
        })
            .on("error", reject)
            .end();
    });
}

function openSocket(headers: Record<string, string>): Promise<boolean> {
    return new Promise((resolve) => {
        const socket = new WebSocket(`ws://${host()}/`, { headers });
        socket.on("open", () => {
            resolve(true);
            socket.close();
        });
        socket.on("error", () => resolve(false));
    });
}

/** The window's end of the channels, as the browser would open it. */
function openWindow(): Connection {
    vi.stubGlobal(
        "WebSocket",
        class extends WebSocket {
            public constructor(address: string) {
                super(address, { headers: ownHeaders() });
            }
        },
    );
    const window = createConnection();
    window.open(`ws://${host()}/`);
    return window;
}

test("the key opens the page and is stored as a cookie", async () => {
    // A page that comes from a given-out address has no cookie yet, so only the host is sent
    // along.
    const { pathname, search } = new URL(server.address());
    const { status, headers } = await get(pathname + search, { host: host() });
    expect([status, headers.location]).toEqual([303, root]);
    // The browser would send a cookie for all paths to other servers on this machine, too.
    expect(String(headers["set-cookie"])).toMatch(/^pelquin-\d+=the-key-of-this-start; Path=\/place\/; HttpOnly; SameSite=Lax$/);

    const page = await get(root, ownHeaders());
    expect(page.status).toBe(200);
    expect(page.headers["content-security-policy"]).toContain("'sha256-DIm7WJS6ZKDYe5qFLPy+h4JFI9Bol5QmYC57mt3Fb00='");
});

test.each([
    ["no key", { cookie: "" }],
    ["a wrong key", { cookie: "pelquin=wrong" }],
    ["a host name that points here", { host: "evil.example" }],
    ["another page", { origin: "http://127.0.0.1:1" }],
])("a request with %s is refused", async (_, wrong) => {
    // The later headers win, so each case spoils just one of the valid ones. The first two fail on
    // the cookie, the other two on the host or the origin.
    const headers = { ...ownHeaders(), ...wrong };
    expect((await get(root, headers)).status).toBe(403);
    // This path wants a proof in its address, and the cookie doesn't replace it.
    expect((await get("/show", headers, "POST")).status).toBe(403);
    expect(await openSocket(headers)).toBe(false);
    expect(onShow).not.toHaveBeenCalled();
});

test("a socket without an origin is refused", async () => {
    const { origin: _, ...headers } = ownHeaders();
    expect(await openSocket(headers)).toBe(false);
    // The same headers with the origin are accepted, so its absence alone caused the refusal.
    expect(await openSocket(ownHeaders())).toBe(true);
});

test("a client that disconnects before it is refused does no harm", async () => {
    for (let call = 0; call < 20; call++) {
        await new Promise<void>((resolve) => {
            const socket = connectTo(server.port, "127.0.0.1", () => {
                // The request lacks the host and the cookie, so the server wants to refuse it, and
                // the reset can hit the socket while it answers. That depends on timing, hence the
                // twenty rounds.
                socket.write("GET / HTTP/1.1\r\nConnection: Upgrade\r\nUpgrade: websocket\r\n\r\n", () => socket.resetAndDestroy());
            });
            socket.on("close", () => resolve());
        });
    }
    expect((await get(root, ownHeaders())).status).toBe(200);
});

test("only the page's own files are served", async () => {
    // The first two are resolved to /server.ts, outside the root. The third keeps its encoded
    // slash and is looked up as "/..%2fserver.ts", which is no page file; the fourth becomes "//".
    for (const path of ["../server.ts", "%2e%2e/server.ts", "..%2fserver.ts", "/", "missing.js"]) {
        expect((await get(root + path, ownHeaders())).status).toBe(404);
    }
});

/**
 * The server runs in this same process, so its open files are counted too.
 */
const openFiles = (): number => readdirSync("/proc/self/fd").length;

test("aborted downloads leave no files open", async ({ skip }) => {
    if (!existsSync("/proc/self/fd")) {
        skip("Only Linux lists the open files of a process.");
    }
    const before = openFiles();
    await Promise.all(
        Array.from(
            { length: 30 },
            () =>
                new Promise((resolve) => {
                    const asking = request(
                        { port: server.port, host: "127.0.0.1", path: `${root}large.bin`, headers: ownHeaders() },
                        (response) => {
                            response.once("data", () => asking.destroy());
                            // Breaking off the download makes the response fail, and an error
                            // without a listener would be thrown.
                            response.on("error", () => {});
                            response.on("close", resolve);
                        },
                    );
                    asking.end();
                }),
        ),
    );
    // The server learns of the disconnections a little later, so the count is polled. Thirty files
    // left open would exceed the margin of 10.
    await expect.poll(openFiles).toBeLessThan(before + 10);
});

test("requests, errors and events arrive", async () => {
    const window = openWindow();
    const requests = window.client<TestRequests>(TEST_CHANNELS);
    // Plain JSON would lose or refuse most of these: bytes, a date, an integer beyond 64 bits,
    // undefined and NaN.
    const values = [new Uint8Array([1, 2]), new Date(5), 2n ** 70n, null, undefined, { nested: [NaN] }];
    expect(await requests.echo(...values)).toStrictEqual(values);
    await expect(requests.fail("The table is gone.")).rejects.toMatchObject({
        message: "The table is gone.",
        kind: "Error",
        code: "ENOENT",
        category: "conflict",
    });
    await expect(requests.unsendable()).rejects.toThrow("A Map can't be sent");
    await expect(window.client<{ other: () => void }>({ other: "test:other" }).other()).rejects.toThrow(
        'Nothing in the back end answers "test:other".',
    );

    const progressed = vi.fn();
    const stop = window.listen<TestEvents>(TEST_EVENT_CHANNELS, { progressed });
    events.progressed(0.5, new Date(7));
    // The answer follows the event over the same socket, so once it is here, the event has been
    // delivered.
    await requests.echo();
    stop();
    events.progressed(1, new Date(8));
    // Without this round trip, the check could pass merely because the second event was still on
    // its way.
    await requests.echo();
    expect(progressed.mock.calls).toEqual([[0.5, new Date(7)]]);
});

test("a lasting request sends its parts in order, and ends when it is cancelled or its window closes", async () => {
    const window = openWindow();
    const { count } = window.client<TestRequests>(TEST_CHANNELS);
    const parts: number[] = [];
    expect(await count(3).onPart((part) => parts.push(part))).toBe("counted");
    expect(parts).toEqual([1, 2, 3]);

    // The callback may name `cancelled`, since the first part arrives only after the assignment.
    const cancelled = count(Infinity).onPart((part) => part === 3 && cancelled.cancel());
    expect(await cancelled).toBe("stopped: This was cancelled.");

    const left = count(Infinity);
    // The new window takes over, which closes the first one's connection and fails its endless
    // count.
    openWindow();
    await expect(left).rejects.toThrow("back end has ended");
});

test("a message that isn't a request closes only its own window's connection", async () => {
    // Neither a missing channel nor arguments that aren't a list may reach a handler.
    for (const value of [null, [], 5, { id: 1 }, { id: 1, channel: "test:echo", given: 7 }]) {
        const socket = new WebSocket(`ws://${host()}/`, { headers: ownHeaders() });
        const closed = new Promise((resolve) => {
            socket.on("close", resolve);
        });
        socket.on("open", () => socket.send(encode(value)));
        // WebSocket's code for a message whose content is invalid.
        expect(await closed).toBe(1007);
    }
    expect(await openWindow().client<TestRequests>(TEST_CHANNELS).echo(1)).toEqual([1]);
});

test("a second window replaces the first, and is notified when the back end ends", async () => {
    const first = openWindow();
    // Waiting for an answer makes sure that the first window is connected before the second one
    // opens.
    await first.client<TestRequests>(TEST_CHANNELS).echo();
    const second = openWindow();
    expect(await first.lost).toBe("openedElsewhere");
    await expect(first.client<TestRequests>(TEST_CHANNELS).echo()).rejects.toThrow("back end has ended");

    const last = second.client<TestRequests>(TEST_CHANNELS).echo("still answered");
    await second.client<TestRequests>(TEST_CHANNELS).echo();
    // Still running when the back end closes, so that an endless request is shown not to hold it
    // up. Its failure is expected and therefore caught.
    void second
        .client<TestRequests>(TEST_CHANNELS)
        .count(Infinity)
        .catch(() => {});
    // The other tests use these handlers too, so tests that need a window belong above this one.
    await ipc.close(1000);
    expect(await second.lost).toBe("ended");
    expect(await last).toEqual(["still answered"]);
});
