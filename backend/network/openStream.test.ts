import { execFileSync, spawn } from "node:child_process";
import { createSocket } from "node:dgram";
import { appendFileSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { connect, createServer, type AddressInfo, type Server, type Socket } from "node:net";
import { tmpdir, userInfo } from "node:os";
import { join } from "node:path";
import type { Duplex } from "node:stream";
import { text } from "node:stream/consumers";
import { afterAll, afterEach, beforeAll, describe, expect, test, vi } from "vitest";
import ssh2 from "ssh2";
import { freePort, hasSshServer, makeKey, startSshServer, type SshServer } from "../../tools/sshServer.ts";
import {
    tunnelServerName,
    type ConnectionSecrets,
    type SavedConnection,
    type SshTunnel,
    type Target,
} from "../connections/savedConnection.ts";
import { fingerprintOf } from "../ssh-tunnel/knownHosts.ts";
import { SshTunnelError } from "../sshTunnelErrors.ts";
import { addressOf } from "./openServer.ts";
import { findInstancePort } from "./instancePort.ts";
import { connectErrorIn } from "./connectError.ts";
import { openStream } from "./openStream.ts";

/**
 * Serves as the home folder, too: tests set HOME to it, so that the user's own `.ssh` isn't
 * touched.
 */
const folder = mkdtempSync(join(tmpdir(), "pelquin-ssh-test-"));
/**
 * Functions that stop what was started. They are added right after each start, so they run even if
 * a test fails later.
 */
const ends: (() => unknown)[] = [];

/**
 * Returns a new object on each call. As `openStream` keeps tunnels by target object, two calls
 * mean two tunnels, even with equal settings.
 */
const targetOf = (connection: Partial<SavedConnection>, more: Partial<Target> = {}): Target => ({
    connection: { id: "a", engine: "pgsql", name: "A", ...connection },
    secrets: {},
    ...more,
});

/**
 * Starts a server on a free port. `sockets` holds its open connections, so its size tells how many
 * there are at the moment.
 */
async function listen(serve: (socket: Socket) => void): Promise<{ port: number; server: Server; sockets: Set<Socket> }> {
    const sockets = new Set<Socket>();
    const server = createServer({ allowHalfOpen: true }, (socket) => {
        sockets.add(socket);
        // Without an `error` listener, a connection that is reset would end the test process.
        socket.on("error", () => {}).on("close", () => sockets.delete(socket));
        serve(socket);
    }).listen(0, "127.0.0.1");
    await new Promise((resolve) => server.once("listening", resolve));
    ends.push(() => {
        server.close();
        // `close` just stops new connections; open ones would keep the server alive.
        sockets.forEach((socket) => socket.destroy());
    });
    return { port: (server.address() as AddressInfo).port, server, sockets };
}

/** Sends 3 MB through the stream to a server that echoes them, and checks that all of them return. */
async function expectWhole(stream: Duplex): Promise<void> {
    const sent = "0123456789".repeat(300_000);
    // Ends one direction only. `text` resolves when the other one ends as well, so this also
    // checks that a half-closed stream still delivers the rest.
    stream.end(sent);
    // Compares to a boolean, so that a failure doesn't print millions of characters.
    expect((await text(stream)) === sent).toBe(true);
}

/**
 * Files the secret under the name of the tunnel's last server, where `openTunnel` looks it up; a
 * server named in `through` isn't considered.
 */
const secretOf = (tunnel: SshTunnel, secret?: string): ConnectionSecrets =>
    secret ? { tunnel: { [tunnelServerName(tunnel)]: secret } } : {};

/**
 * Set in `beforeAll`, so it can be read within tests, but not while they are being declared.
 */
let echo: number;
const through = (tunnel: SshTunnel, secret?: string, trustedHostKey?: string): Promise<Duplex> =>
    openStream("127.0.0.1", echo, targetOf({ tunnel }, { secrets: secretOf(tunnel, secret), trustedHostKey }));
/** Returns the fault that ended a stream through the system's ssh, or "whole". */
async function systemOutcome(host: string, port: number, more?: Partial<Target>): Promise<string | undefined> {
    // An error of `openStream` itself isn't turned into a fault here: the system's ssh is expected
    // to fail after the stream was returned.
    const stream = await openStream("127.0.0.1", port, targetOf({ tunnel: { sign: "system", host } }, more));
    return expectWhole(stream).then(
        () => "whole",
        (error: unknown) => (connectErrorIn(error) as SshTunnelError).fault,
    );
}

beforeAll(async () => {
    // `allowHalfOpen` leaves ending the socket to `pipe`, which does so after the last bytes are
    // written back.
    const server = createServer({ allowHalfOpen: true }, (socket) => socket.on("error", () => {}).pipe(socket)).listen(0, "127.0.0.1");
    await new Promise((resolve) => server.once("listening", resolve));
    ends.push(() => server.close());
    echo = (server.address() as AddressInfo).port;
});
afterAll(async () => {
    // The folder must outlast the servers, which were started with files in it.
    await Promise.all(ends.map((end) => end()));
    rmSync(folder, { recursive: true });
});
afterEach(() => vi.unstubAllEnvs());

test("a direct stream reports why a server can't be reached", async () => {
    const target = targetOf({});
    const stream = await openStream("127.0.0.1", echo, target);
    const connected = new Promise((resolve) => stream.once("connect", resolve));
    // The socket is connected already. Its replaced `connect` ignores the port 1 and merely emits
    // the event again, as drivers expect.
    (stream as Socket).connect(1);
    await connected;
    stream.destroy();
    const closed = await freePort();
    await expect(openStream("127.0.0.1", closed, target)).rejects.toMatchObject({
        step: "port",
        what: `Nothing is listening at 127.0.0.1:${closed}.`,
    });
    // Names in `.invalid` are reserved and don't exist. Without a network the lookup may fail in
    // another way, but the step is "name" then, too.
    await expect(openStream("no.such.invalid", 1, target)).rejects.toMatchObject({ step: "name" });
});

const at = (host: string, more: Partial<SavedConnection> = {}): Target => targetOf({ engine: "mssql", host, ...more });

test("the port of a named SQL Server instance is looked up", async () => {
    const browser = createSocket("udp4");
    // Plays the browser service. For SHOP it reports the port of the echo server; for other names
    // it leaves out the `tcp` entry, as if TCP/IP were turned off.
    browser.on("message", (question, { port }) => {
        const isAsked = question.equals(Buffer.from("\x04SHOP\0"));
        const answer = `ServerName;DB;InstanceName;SHOP;IsClustered;No;Version;16.0.1000.6${isAsked ? `;tcp;${echo}` : ""};np;\\\\DB\\pipe;;`;
        // `findInstancePort` skips the three bytes before the text. Without an address, `send`
        // goes to 127.0.0.1.
        browser.send(Buffer.concat([Buffer.from([5, answer.length, 0]), Buffer.from(answer)]), port);
    });
    await new Promise<void>((resolve) => {
        browser.bind(0, "127.0.0.1", resolve);
    });
    ends.push(() => browser.close());
    const { port } = browser.address();
    expect(await findInstancePort("127.0.0.1", "SHOP", port)).toBe(echo);
    await expect(findInstancePort("127.0.0.1", "OTHER", port)).rejects.toThrow("doesn't accept connections over the network");
    // A given port makes the lookup needless, so the instance is ignored and "." becomes
    // "localhost". Without port and instance, as in the next case, the engine's usual port is
    // taken.
    expect(await addressOf(at(".\\SHOP", { port: 50 }))).toEqual({ host: "localhost", port: 50 });
    expect(await addressOf(at("db"))).toEqual({ host: "db", port: 1433 });
    await expect(addressOf(at("(localdb)\\MSSQLLocalDB"))).rejects.toThrow("named pipe");
    await expect(addressOf(at("db\\SHOP", { tunnel: { sign: "agent", host: "a" } }))).rejects.toThrow("Enter the port.");
});

/** Connects a client to the server, as a proxy does after accepting the request. */
async function lead(socket: Socket, answer: Buffer | string): Promise<void> {
    // This target has no proxy, so the way leads straight to the echo server.
    const onward = await openStream("127.0.0.1", echo, targetOf({}));
    // The server's first bytes arrive in the same packet as the proxy's answer.
    socket.write(Buffer.concat([Buffer.from(answer), Buffer.from("hello ")]));
    socket.pipe(onward).pipe(socket);
}

describe("proxies", () => {
    // The requests that reached a proxy, including those it refuses for their destination.
    const asked: string[] = [];
    const http = (socket: Socket): void => {
        socket.once("data", (bytes) => {
            const [line = "", ...headers] = bytes.toString().split("\r\n");
            asked.push(line);
            // The password has a colon and a letter outside ASCII: the user ends at the first
            // colon, and the text must be encoded as UTF-8 before base64.
            if (!headers.includes(`Proxy-Authorization: Basic ${Buffer.from("me:pä:ss").toString("base64")}`)) {
                socket.end("HTTP/1.1 407 Proxy Authentication Required\r\n\r\n");
            } else if (line.includes("forbidden")) {
                socket.end("HTTP/1.1 403 Forbidden\r\n\r\n");
            } else {
                void lead(socket, "HTTP/1.1 200 Go on\r\nX: y\r\n\r\n");
            }
        });
    };
    const socks = (socket: Socket): void => {
        // Each nested `once` waits for the client's next message: the greeting, the sign-in and
        // the request. The answer to the greeting chooses signing in by user and password.
        socket.once("data", () => {
            socket.write(Buffer.from([5, 2]));
            socket.once("data", (login) => {
                // Lengths count bytes: "pä:ss" has 5 characters, but "ä" takes two bytes in UTF-8,
                // hence 6. Reading as latin1 keeps one character per byte. The answer 0 accepts,
                // another value refuses.
                socket.write(Buffer.from([1, login.toString("latin1", 1) === "\x02me\x06p\xc3\xa4:ss" ? 0 : 1]));
                socket.once("data", (bytes) => {
                    // Byte 4 is the length of the host, which starts at byte 5, and the port takes
                    // the last two bytes. "db.example" has 10 characters, so it fills bytes 5 to
                    // 14, and the port 15 and 16.
                    const host = bytes.toString("latin1", 5, 5 + (bytes[4] ?? 0));
                    asked.push(`${host} ${bytes.readUInt16BE(bytes.length - 2)}`);
                    if (host.includes("forbidden")) {
                        socket.end(Buffer.from([5, 2, 0, 1, 0, 0, 0, 0, 0, 0]));
                    } else {
                        // Gives its address as a name of two letters, which makes the answer 9
                        // bytes long. A client that expects the 10 bytes of an IPv4 answer would
                        // swallow the "h" of "hello ".
                        void lead(socket, Buffer.from([5, 0, 0, 3, 2, 65, 66, 0, 1]));
                    }
                });
            });
        });
    };

    test.each([
        { kind: "http" as const, serve: http, request: "CONNECT db.example:5432 HTTP/1.1" },
        { kind: "socks5" as const, serve: socks, request: "db.example 5432" },
    ])("$kind", async ({ kind, serve, request }) => {
        const { port } = await listen(serve);
        // Hosts that end in `.inside.invalid` are to be reached without the proxy.
        const proxy = { kind, host: "127.0.0.1", port, user: "me", password: "pä:ss", direct: [".inside.invalid"] };
        const stream = await openStream("db.example", 5432, targetOf({}, { proxy }));
        expect(asked.pop()).toBe(request);
        stream.end("you");
        expect(await text(stream)).toBe("hello you");
        const fail = (host: string, password = proxy.password): Promise<Duplex> =>
            openStream(host, 1, targetOf({}, { proxy: { ...proxy, password } }));
        await expect(fail("forbidden.example")).rejects.toThrow("could not connect to forbidden.example:1");
        await expect(fail("db.example", "x")).rejects.toThrow("refused the sign-in");
        // Removes what the failed attempts above left, so that the check below shows whether the
        // proxy was asked for the direct host. That host fails in the local name lookup instead.
        asked.length = 0;
        await expect(fail("db.inside.invalid")).rejects.toMatchObject({ step: "name" });
        expect(asked).toEqual([]);
    });
});

describe.skipIf(!hasSshServer)("through SSH", () => {
    let first: SshServer;
    let second: SshServer;
    let key: string;
    let lockedKey: string;
    let known: string;
    const login = userInfo().username;
    // Takes anything with a port, so a relay or another SSH server can stand in place of the two
    // shared ones.
    const tunnelTo = ({ port }: { port: number }, more: Partial<SshTunnel> = {}): SshTunnel => ({
        sign: "key",
        host: "127.0.0.1",
        port,
        user: login,
        keyFile: key,
        ...more,
    });
    beforeAll(async () => {
        key = join(folder, "key");
        lockedKey = join(folder, "lockedKey");
        // Lets both keys sign in to both servers. The file can be rewritten while they run, which
        // a later test uses to withdraw a key.
        writeFileSync(join(folder, "authorized"), `${makeKey(key)}\n${makeKey(lockedKey, "open sesame", "rsa")}\n`);
        [first, second] = await Promise.all([startSshServer(folder, "first"), startSshServer(folder, "second")]);
        ends.push(() => Promise.all([first.end(), second.end()]));
        mkdirSync(join(folder, ".ssh"));
        known = join(folder, ".ssh", "known_hosts");
    });
    // Must be called in each test that needs it, because `afterEach` resets HOME and other tests
    // overwrite the list. Entries for a port other than 22 need the brackets.
    const knowBoth = (): void => {
        vi.stubEnv("HOME", folder);
        writeFileSync(known, [first, second].map(({ port, hostKey }) => `[127.0.0.1]:${port} ${hostKey}\n`).join(""));
    };

    test("the server is reached with keys, an agent and a jump host", async () => {
        knowBoth();
        // Replaces the host names in the list by hashes, as many systems do, so these have to be
        // recognised as well.
        execFileSync("ssh-keygen", ["-q", "-H", "-f", known], { stdio: "ignore" });
        await expectWhole(await through(tunnelTo(first)));
        const locked = tunnelTo(first, { keyFile: lockedKey });
        await expectWhole(await through(locked, "open sesame"));
        await expect(through(locked, "x")).rejects.toMatchObject({ fault: "passphrase wrong" });
        // A missing passphrase gives the same fault as a wrong one.
        await expect(through(locked)).rejects.toMatchObject({ fault: "passphrase wrong" });
        await expect(through(tunnelTo(first, { keyFile: join(folder, "none") }))).rejects.toMatchObject({ fault: "key unreadable" });
        // The first server, which accepts the key without a passphrase, leads to the second, for
        // which the locked key is used.
        const jump = tunnelTo(second, { keyFile: lockedKey, through: tunnelTo(first) });
        await expectWhole(await through(jump, "open sesame"));

        const socket = join(folder, "agent");
        // `-D` keeps the agent in the foreground, so `kill` reaches it. It prints its socket's
        // path once that exists, hence the wait for output.
        const agent = spawn("ssh-agent", ["-D", "-a", socket], { stdio: ["ignore", "pipe", "ignore"] });
        await new Promise((resolve) => agent.stdout.once("data", resolve));
        ends.push(() => agent.kill());
        vi.stubEnv("SSH_AUTH_SOCK", socket);
        const byAgent = tunnelTo(first, { sign: "agent", keyFile: undefined });
        // The agent has no keys yet. The refusal shows that the success after `ssh-add` is due to
        // the added key.
        await expect(through(byAgent)).rejects.toMatchObject({ fault: "sign-in refused" });
        execFileSync("ssh-add", ["-q", key]);
        await expectWhole(await through(byAgent));
        vi.stubEnv("SSH_AUTH_SOCK", join(folder, "nobody"));
        await expect(through(byAgent)).rejects.toMatchObject({ fault: "agent missing" });
    });

    test("a password works, even if the server asks for it interactively", async () => {
        vi.stubEnv("HOME", folder);
        const hostKey = ssh2.utils.generateKeyPairSync("ed25519");
        // The server reads this variable at each sign-in, so one server can offer first one way
        // and then the other.
        let ways: ssh2.AuthenticationType[] = ["password"];
        const server = new ssh2.Server({ hostKeys: [hostKey.private] }, (client) => {
            client.on("error", () => {});
            client.on("authentication", (context) => {
                if (!ways.includes(context.method)) {
                    // Tells the client which ways it may try next.
                    context.reject(ways);
                } else if (context.method === "password") {
                    (context.password === 'pa ss"1' ? () => context.accept() : () => context.reject())();
                } else if (context.method === "keyboard-interactive") {
                    context.prompt([{ prompt: "Your word:", echo: false }], ([answer]) =>
                        (answer === 'pa ss"1' ? () => context.accept() : () => context.reject())(),
                    );
                }
            });
            client.on("tcpip", (accept, reject, { destPort }) => {
                // The port merely identifies the permitted destination. The channel echoes by
                // itself, without connecting to the echo server.
                if (destPort === echo) {
                    const channel = accept();
                    channel.pipe(channel);
                } else {
                    reject();
                }
            });
        });
        await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
        ends.push(() => server.close());
        const { port } = server.address() as AddressInfo;
        const tunnel = tunnelTo({ port }, { sign: "password", keyFile: undefined });
        // The pattern checks that wildcards also work within brackets.
        writeFileSync(known, `[127.0.0.*]:${port} ${hostKey.public}\n`);
        for (const way of ["password", "keyboard-interactive"] as const) {
            ways = [way];
            // The space and the quotation mark show that the password arrives unchanged.
            await expectWhole(await through(tunnel, 'pa ss"1'));
            await expect(through(tunnel, "x")).rejects.toMatchObject({ fault: "sign-in refused" });
        }
    });

    test("an unknown key can be trusted by the user, but a changed or revoked one can't", async () => {
        vi.stubEnv("HOME", folder);
        // Has no line break at its end, so the check of the file below proves that the new entry
        // starts on its own line.
        writeFileSync(known, "# mine");
        const tunnel = tunnelTo(first);
        // `hostKey` consists of the key's type and its base64 data; the fingerprint is taken from
        // the decoded data.
        const fingerprint = fingerprintOf(Buffer.from(first.hostKey.split(" ")[1] ?? "", "base64"));
        await expect(through(tunnel)).rejects.toMatchObject({ fault: "host unknown", about: { fingerprint } });
        await expect(through(tunnel, undefined, `${fingerprint}x`)).rejects.toMatchObject({ fault: "host unknown" });
        await expectWhole(await through(tunnel, undefined, fingerprint));
        expect(readFileSync(known, "utf8")).toBe(`# mine\n[127.0.0.1]:${first.port} ${first.hostKey}\n`);
        // Works without the fingerprint now, as the key was added to the list.
        await expectWhole(await through(tunnel));

        const line = `[127.0.0.1]:${first.port} `;
        // The cases: another key for this host, the right key that is also revoked, a host
        // excluded by "!" although "*" matches it, and an entry for a certificate authority.
        for (const [list, fault] of [
            [`${line}${second.hostKey}`, "host changed"],
            [`${line}${first.hostKey}\n@revoked * ${first.hostKey}`, "host revoked"],
            [`!127.0.0.1,!${line.trim()},* ${first.hostKey}`, "host unknown"],
            [`@cert-authority ${line}${second.hostKey}`, "host certificate"],
        ] as const) {
            writeFileSync(known, list);
            // Passing the fingerprint shows that the user's trust doesn't override these faults.
            // It is left out for "host unknown", where it would make the connection succeed.
            await expect(through(tunnel, undefined, fault === "host unknown" ? undefined : fingerprint)).rejects.toMatchObject({
                fault,
            });
        }
        // An entry without a port also counts for a server at another port.
        writeFileSync(known, `127.0.0.1 ${first.hostKey}`);
        await expectWhole(await through(tunnel));
    });

    test("the system's ssh uses the user's configuration, and its errors are recognised", async () => {
        const configuration = join(folder, "configuration");
        const list = join(folder, "systemKnown");
        // Found before the real ssh through PATH, this script adds the configuration. Setting HOME
        // wouldn't do, since ssh takes the home folder from the user's account. The full path
        // keeps the script from calling itself.
        writeFileSync(join(folder, "ssh"), `#!/bin/sh\nexec /usr/bin/ssh -F ${configuration} "$@"\n`, { mode: 0o755 });
        // `inner` is reached through `outer`. The `IdentityFile` lines of matching blocks add up,
        // so `locked` has both keys, while `outer` has just `key`. `IdentitiesOnly` keeps out
        // other keys of an agent.
        writeFileSync(
            configuration,
            `Host inner\n HostName 127.0.0.1\n Port ${second.port}\n ProxyCommand /usr/bin/ssh -F ${configuration} -W %h:%p outer\n`
                + `Host outer locked\n HostName 127.0.0.1\n Port ${first.port}\n`
                + `Host locked\n IdentityFile ${lockedKey}\nHost *\n IdentityFile ${key}\n IdentitiesOnly yes\n UserKnownHostsFile ${list}\n`,
        );
        vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
        writeFileSync(list, "");
        const trustedHostKey = fingerprintOf(Buffer.from(first.hostKey.split(" ")[1] ?? "", "base64"));
        expect(await systemOutcome("outer", echo)).toBe("host unknown");
        expect(await systemOutcome("outer", echo, { trustedHostKey })).toBe("whole");
        appendFileSync(list, `[127.0.0.1]:${second.port} ${second.hostKey}\n`);
        // Passes no fingerprint, so it depends on the run above having stored the key of `outer`
        // in `list`.
        expect(await systemOutcome("inner", echo)).toBe("whole");
        expect(await systemOutcome("outer", await freePort())).toBe("destination unreachable");
        expect(await systemOutcome("nobody.invalid", echo)).toBe("name unknown");
        // A host that starts with a hyphen must reach ssh as a name, not as an option.
        expect(await systemOutcome("-oProxyCommand=true", echo)).toBe("unclear");
        // From here on the servers accept just the locked key, so `outer` is refused and `locked`
        // needs its passphrase.
        writeFileSync(join(folder, "authorized"), readFileSync(`${lockedKey}.pub`));
        expect(await systemOutcome("outer", echo)).toBe("sign-in refused");
        expect(await systemOutcome("locked", echo, { secrets: { tunnel: { "@locked": "open sesame" } } })).toBe("whole");
        // Allows both keys again, which the next test needs for signing in.
        writeFileSync(join(folder, "authorized"), `${readFileSync(`${lockedKey}.pub`)}${readFileSync(`${key}.pub`)}`);
        writeFileSync(list, `[127.0.0.1]:${first.port} ${second.hostKey}\n`);
        expect(await systemOutcome("outer", echo)).toBe("host changed");
    });

    test("a broken tunnel is reported, and the next stream opens a new one", async () => {
        knowBoth();
        // Stands between the client and the first server, so that the connection can be cut while
        // the server keeps running.
        const relay = await listen((socket) => {
            const onward = connect(first.port, "127.0.0.1").on("error", () => {});
            socket.pipe(onward).pipe(socket);
        });
        // The host key is looked up by the relay's port, though it belongs to the server behind
        // it.
        appendFileSync(known, `[127.0.0.1]:${relay.port} ${first.hostKey}\n`);
        const target = targetOf({ tunnel: tunnelTo(relay) });
        // Both calls get the same target and start before the tunnel is open, so the second must
        // wait for the first one's tunnel. One socket at the relay proves it.
        const streams = await Promise.all([1, 2].map(() => openStream("127.0.0.1", echo, target)));
        expect(relay.sockets.size).toBe(1);
        // The listeners have to be there before the cut, or the errors would be unhandled.
        const errors = Promise.all(streams.map((stream) => new Promise((resolve) => stream.once("error", resolve))));
        relay.sockets.forEach((socket) => socket.destroy());
        for (const error of await errors) {
            expect(error).toMatchObject({ fault: "lost", message: expect.stringContaining("was lost, and the session with it") as string });
        }
        // The closed streams have released the broken tunnel, so the same target gets a new one.
        const again = await openStream("127.0.0.1", echo, target);
        await expectWhole(again);
        // The last stream's `close` ends the tunnel, but the relay notices that a little later,
        // hence the polling.
        await expect.poll(() => relay.sockets.size).toBe(0);
        await expect(openStream("127.0.0.1", await freePort(), target)).rejects.toMatchObject({
            fault: "destination unreachable",
            step: "port",
        });
    });
});
