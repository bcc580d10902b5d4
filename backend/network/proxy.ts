/*
 * Opens connections by way of an HTTP or SOCKS5 proxy, and tells which hosts need no proxy. A
 * socket to the proxy comes first; the negotiation for the proxy's kind then runs on that same
 * socket, which finally goes to the caller as if it led straight to the server. Both negotiations
 * take turns between writing and `readAnswer`, so their steps can't be reordered. The host checks
 * aren't consulted when a socket is opened, so callers apply them beforehand.
 */
import { isIPv4, isIPv6, type Socket } from "node:net";
import type { Proxy, Target } from "../connections/savedConnection.ts";
import { ConnectError } from "./connectError.ts";
import { openDirectSocket } from "./directSocket.ts";
import { readAnswer } from "./readAnswer.ts";

export function isThisComputer(host: string): boolean {
    const name = host.toLowerCase();
    // A leading slash means the path of a local socket. `isIPv4` is needed because a name like
    // 127.example.com also starts with "127." but can belong to another computer.
    return name === "localhost" || name === "::1" || name.startsWith("/") || (isIPv4(name) && name.startsWith("127."));
}

export function isReachedDirectly(host: string, { direct = [] }: Proxy): boolean {
    const name = host.toLowerCase();
    return (
        isThisComputer(host)
        || direct.some((entry) => {
            // Without its asterisk, `*.example.com` becomes `.example.com`, which fits
            // db.example.com but not example.com itself. An entry without a leading dot has to
            // equal the whole name.
            const suffix = entry.trim().toLowerCase().replace(/^\*/, "");
            return suffix.startsWith(".") ? name.endsWith(suffix) : name === suffix;
        })
    );
}

const refused = (what: string, advice = "Ask the proxy's administrator, or connect to this server without the proxy."): ConnectError =>
    new ConnectError("proxy", what, advice);
const signInRefused = (at: string): ConnectError =>
    refused(`The proxy ${at} refused the sign-in.`, "Check its user and password in the network settings.");

async function askHttpProxy(socket: Socket, proxy: NonNullable<Target["proxy"]>, at: string, destination: string): Promise<void> {
    const credentials = Buffer.from(`${proxy.user}:${proxy.password ?? ""}`).toString("base64");
    const lines = [
        `CONNECT ${destination} HTTP/1.1`,
        `Host: ${destination}`,
        ...(proxy.user ? [`Proxy-Authorization: Basic ${credentials}`] : []),
    ];
    socket.write(`${lines.join("\r\n")}\r\n\r\n`);
    const answer = await readAnswer(socket, (sofar) => {
        // The headers end with an empty line, whose 4 bytes count too: if it is found at 39, the
        // answer has 43 bytes. Anything after that already belongs to the destination.
        const end = sofar.indexOf("\r\n\r\n");
        return end < 0 ? undefined : end + 4;
    });
    // The dot stops at the end of the line, so `HTTP/1.1 403 Forbidden` gives 403 and Forbidden.
    // Without a match, `status` is undefined and the request counts as failed.
    const [, status, reason = ""] = /^HTTP\/\S+ (\d+) ?(.*)/.exec(answer.toString("latin1")) ?? [];
    if (status === "407") {
        throw signInRefused(at);
    }
    if (!status?.startsWith("2")) {
        throw refused(
            `The proxy ${at} could not connect to ${destination}: ${status ? `${status} ${reason}`.trim() : "it doesn't speak HTTP"}.`,
        );
    }
}

/** By the codes of the SOCKS protocol. */
const socksRefusals: Record<number, string> = {
    1: "it failed",
    2: "its rules forbid it",
    3: "it has no route to that network",
    4: "it can't reach that host",
    5: "nothing is listening there",
    6: "the route is too long",
    7: "it doesn't support such connections",
    8: "it doesn't support such addresses",
};

function socksAddress(host: string): Buffer {
    if (isIPv4(host)) {
        return Buffer.from([1, ...host.split(".").map(Number)]);
    }
    const name = Buffer.from(host);
    // Type 3, the length, then the name. The length has a single byte, so this relies on the check
    // for 255 bytes in `askSocksProxy`.
    return Buffer.concat([Buffer.from([3, name.length]), name]);
}

async function askSocksProxy(socket: Socket, proxy: NonNullable<Target["proxy"]>, at: string, host: string, port: number): Promise<void> {
    const user = proxy.user ?? "";
    const password = proxy.password ?? "";
    if ([host, user, password].some((text) => Buffer.byteLength(text) > 255)) {
        throw refused(`A SOCKS proxy only accepts names and passwords of up to 255 bytes.`, "Use an HTTP proxy, or a shorter name.");
    }
    // Version 5, the number of offered methods, then the methods: 0 is no sign-in, 2 is user and
    // password. Without a user, only 0 is offered.
    socket.write(Buffer.from(user ? [5, 2, 0, 2] : [5, 1, 0]));
    const [version, method] = await readAnswer(socket, () => 2);
    if (version !== 5) {
        throw refused(`${at} isn't a SOCKS5 proxy.`, "Check its kind and port in the network settings.");
    }
    // The proxy chooses. Even if a user is set, it can pick method 0, and then the password isn't
    // sent.
    if (method === 2) {
        socket.write(
            Buffer.concat([
                Buffer.from([1, Buffer.byteLength(user)]),
                Buffer.from(user),
                Buffer.from([Buffer.byteLength(password)]),
                Buffer.from(password),
            ]),
        );
        if ((await readAnswer(socket, () => 2))[1] !== 0) {
            throw signInRefused(at);
        }
    } else if (method !== 0) {
        throw signInRefused(at);
    }
    // The port goes out with its high byte first: 1521 becomes 5 and 241.
    socket.write(Buffer.concat([Buffer.from([5, 1, 0]), socksAddress(host), Buffer.from([port >> 8, port & 255])]));
    // The answer ends with an address of 4 or 16 bytes, or a name preceded by its length.
    const answer = await readAnswer(socket, (sofar) => {
        const [, , , kind, first = 0] = sofar;
        // Four leading bytes and two for the port make 6. An IPv4 address gives 10 in total, IPv6
        // gives 22, and a name of 9 bytes gives 16. The fifth byte can be that name's length, so
        // nothing is decided before it arrives.
        return sofar.length < 5 ? undefined : 6 + (kind === 1 ? 4 : kind === 4 ? 16 : 1 + first);
    });
    if (answer[1] !== 0) {
        throw refused(`The proxy ${at} could not connect to ${host}:${port}: ${socksRefusals[answer[1] ?? 1] ?? "it failed"}.`);
    }
}

/** Opens a socket through the proxy, which resolves the host name itself. */
export async function openThroughProxy(host: string, port: number, proxy: NonNullable<Target["proxy"]>): Promise<Socket> {
    const at = `${proxy.host}:${proxy.port}`;
    const socket = await openDirectSocket(proxy.host, proxy.port).catch((error: ConnectError) => {
        throw new ConnectError("proxy", `The proxy can't be reached: ${error.what}`, "Check the network settings.", { cause: error });
    });
    try {
        if (proxy.kind === "http") {
            // An IPv6 address needs brackets, otherwise its colons would run into the one before
            // the port.
            await askHttpProxy(socket, proxy, at, `${isIPv6(host) ? `[${host}]` : host}:${port}`);
        } else {
            await askSocksProxy(socket, proxy, at, host, port);
        }
        return socket;
    } catch (error) {
        // The caller never receives this socket after a failure, so it has to be closed here.
        socket.destroy();
        throw error instanceof ConnectError ? error : refused(`The proxy ${at} could not be used: ${(error as Error).message}.`);
    }
}
