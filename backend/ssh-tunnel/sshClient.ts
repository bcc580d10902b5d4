/*
 * Signs in to an SSH server over a socket that the caller supplies, and gives back an object that
 * opens streams to addresses beyond that server. The lists of known hosts and the credentials are
 * prepared first; then the handshake runs, in which the server's key is checked before the sign-in
 * goes on. After that, the streams and the first reason for a loss are shared state: when the
 * client closes, every open stream is destroyed with that reason, and later requests are rejected
 * with it.
 */
import { readFile } from "node:fs/promises";
import { homedir, userInfo } from "node:os";
import { join } from "node:path";
import { env, platform } from "node:process";
import type { Duplex } from "node:stream";
import ssh2, { type ConnectConfig, type ServerHostKeyAlgorithm } from "ssh2";
import type { SshTunnel } from "../connections/savedConnection.ts";
import { SocketStream } from "../network/socketStream.ts";
import { mapSshClientError, SshTunnelError, type SshTunnelFault } from "../sshTunnelErrors.ts";
import { readKnownHost, type KnownHost } from "./knownHosts.ts";
import type { HostKey, HostKeyState, SshTunnelEnd } from "./sshTunnelHandshakeTypes.ts";

const standardPort = 22;
/**
 * In milliseconds, for the whole handshake including the sign-in, not for opening the socket,
 * which already exists.
 */
const connectTimeout = 15_000;
/** The tunnel is checked at this interval (ms) and closed after this many checks without an answer, so sessions survive a short outage. */
const keepAliveInterval = 15_000;
/**
 * With 15 seconds between checks, 8 unanswered ones come to about two minutes.
 */
const mostUnanswered = 8;

/**
 * Leaves out "known", the only state that isn't a failure. The `satisfies` clause makes the
 * compiler demand a fault for any state added later.
 */
const faultOfHost = {
    unknown: "host unknown",
    changed: "host changed",
    revoked: "host revoked",
    certificate: "host certificate",
} as const satisfies Record<Exclude<HostKeyState, "known">, SshTunnelFault>;

/** The signature algorithms for each type of host key. */
const algorithmsOf: Record<string, ServerHostKeyAlgorithm[]> = {
    "ssh-ed25519": ["ssh-ed25519"],
    "ecdsa-sha2-nistp256": ["ecdsa-sha2-nistp256"],
    "ecdsa-sha2-nistp384": ["ecdsa-sha2-nistp384"],
    "ecdsa-sha2-nistp521": ["ecdsa-sha2-nistp521"],
    "ssh-rsa": ["rsa-sha2-512", "rsa-sha2-256", "ssh-rsa"],
};

/**
 * Tried in this order. The first file that can be read is used, and the later ones are not offered
 * even if the server refuses it.
 */
const usualKeys = ["id_ed25519", "id_ecdsa", "id_rsa"];

const serverName = ({ host, port }: SshTunnel): string => (port && port !== standardPort ? `${host}:${port}` : host);

async function readKey({ keyFile, ...tunnel }: SshTunnel): Promise<Buffer> {
    const folder = join(homedir(), ".ssh");
    // Only a `~` directly before a slash or backslash stands for the home folder: "~/keys/a" is
    // expanded, "~other/a" stays as it is.
    const paths = keyFile ? [keyFile.replace(/^~(?=[/\\])/, homedir())] : usualKeys.map((name) => join(folder, name));
    for (const path of paths) {
        try {
            return await readFile(path);
        } catch (error) {
            // A file that the user chose must be readable, so its error is reported at once. With
            // the usual names a failure just leads to the next one.
            if (keyFile) {
                throw new SshTunnelError("key unreadable", { server: serverName(tunnel), detail: (error as Error).message });
            }
        }
    }
    throw new SshTunnelError("key unreadable", {
        server: serverName(tunnel),
        detail: `${folder} contains none of ${usualKeys.join(", ")}`,
    });
}

async function signIn(tunnel: SshTunnel, secret: string | undefined): Promise<ConnectConfig> {
    switch (tunnel.sign) {
        case "password":
            // Some servers ask for the password only by keyboard-interactive prompts.
            // `tryKeyboard` permits that method, and the listener in `connectSshClient` answers
            // with the same secret.
            return { password: secret ?? "", tryKeyboard: true };
        case "agent":
            return { agent: env.SSH_AUTH_SOCK ?? (platform === "win32" ? "\\\\.\\pipe\\openssh-ssh-agent" : undefined) };
        default: {
            const privateKey = await readKey(tunnel);
            // Parsing the key here reports a wrong passphrase or a damaged file before the
            // handshake starts. `parseKey` returns its error instead of throwing it, hence the
            // `instanceof` check.
            const parsed = ssh2.utils.parseKey(privateKey, secret);
            if (parsed instanceof Error) {
                const isLocked = /encrypted|passphrase|decrypt|integrity/i.test(parsed.message);
                const about = { server: serverName(tunnel), detail: parsed.message };
                throw new SshTunnelError(isLocked ? "passphrase wrong" : "key unreadable", about, { cause: parsed });
            }
            return { privateKey, passphrase: secret };
        }
    }
}

/** Prefers the types of known keys, in case the server has several. */
function hostKeyAlgorithms({ keyTypes }: KnownHost): ConnectConfig["algorithms"] {
    const known = keyTypes.flatMap((type) => algorithmsOf[type] ?? []);
    // Takes the known algorithms out of ssh2's default list and puts them back at its front. The
    // others stay available, so a server whose key type has changed still gets as far as the check
    // of its key. Without known keys, `undefined` keeps the defaults.
    return known.length > 0 ? { serverHostKey: { append: [], remove: known, prepend: known.toReversed() } } : undefined;
}

/**
 * Signs in to the SSH server at the other end of `socket`. If the server is unknown and its key has the fingerprint `trusted`, it is added
 * to the known hosts.
 */
export async function connectSshClient(
    tunnel: SshTunnel,
    socket: Duplex,
    secret: string | undefined,
    trusted: string | undefined,
): Promise<SshTunnelEnd> {
    const server = serverName(tunnel);
    const streams = new Set<SocketStream>();
    const client = new ssh2.Client();
    let lost: SshTunnelError | undefined;
    try {
        const [known, signed] = await Promise.all([readKnownHost(tunnel.host, tunnel.port), signIn(tunnel, secret)]);
        // Set by `hostVerifier` and read by the error listener, because ssh2's own error doesn't
        // tell why the key was rejected.
        let shown: HostKey | undefined;
        await new Promise<void>((resolve, reject) => {
            client.on("ready", resolve);
            client.on("error", (error) => {
                const { state, fingerprint } = shown ?? {};
                reject(
                    state && state !== "known"
                        ? new SshTunnelError(faultOfHost[state], { server, fingerprint }, { cause: error })
                        : mapSshClientError(error, { server }),
                );
            });
            // Gives one answer for each prompt, whatever it asks, as the protocol requires equally
            // many answers.
            client.on("keyboard-interactive", (_name, _instructions, _language, prompts, answer) =>
                answer(prompts.map(() => secret ?? "")),
            );
            client.connect({
                sock: socket,
                username: tunnel.user || userInfo().username,
                ...signed,
                algorithms: hostKeyAlgorithms(known),
                readyTimeout: connectTimeout,
                keepaliveInterval: keepAliveInterval,
                keepaliveCountMax: mostUnanswered,
                hostVerifier: (key: Buffer, verify: (isTrusted: boolean) => void) => {
                    shown = known.check(key);
                    // Only an unknown key can be accepted by its fingerprint. A changed or revoked
                    // key stays rejected even if `trusted` matches it.
                    if (shown.state === "unknown" && shown.fingerprint === trusted) {
                        // Without this, a later failure such as a refused password would be
                        // reported as "host unknown".
                        shown.state = "known";
                        known.remember(key).then(
                            () => verify(true),
                            // The key is correct even if it couldn't be saved; the user will be asked again next time.
                            () => verify(true),
                        );
                    } else {
                        verify(shown.state === "known");
                    }
                },
            });
        });
    } catch (error) {
        // If reading the key or the known hosts failed, the client never received the socket, so
        // ending the client alone would leave the socket open.
        client.end();
        socket.destroy();
        throw error;
    }
    // The first error listener stays attached, but its promise is settled by now. This one records
    // why a working tunnel broke.
    client.on("error", (error) => {
        lost = new SshTunnelError("lost", { server, detail: error.message }, { cause: error });
    });
    client.on("close", () => {
        // Keeps the more precise reason if an error came before the close. This also runs after
        // `end`, so `open` rejects from then on.
        lost ??= new SshTunnelError("lost", { server });
        for (const stream of streams) {
            stream.destroy(lost);
        }
    });
    return {
        open: (host, port) =>
            new Promise((resolve, reject) => {
                // The client may have closed since the sign-in; the caller then gets the original
                // reason.
                if (lost) {
                    reject(lost);
                    return;
                }
                // The first two arguments only tell the server where the connection comes from. It
                // is the server that resolves `host`, so "localhost" means the server itself.
                client.forwardOut("127.0.0.1", 0, host, port, (error, channel) => {
                    if (error) {
                        reject(mapSshClientError(error, { server, destination: `${host}:${port}` }));
                        return;
                    }
                    const stream = new SocketStream(channel, channel, () => {
                        streams.delete(stream);
                        channel.destroy();
                    });
                    // Passes on the end of the channel's data, so that readers of the stream see a
                    // normal end.
                    channel.on("end", () => stream.push(null));
                    streams.add(stream);
                    resolve(stream);
                });
            }),
        end: () => client.end(),
    };
}
