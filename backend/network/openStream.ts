import type { Duplex } from "node:stream";
import { tunnelServerName, tunnelServers, type SshTunnel, type Target } from "../connections/savedConnection.ts";
import type { SshTunnelEnd } from "../ssh-tunnel/sshTunnelHandshakeTypes.ts";
import { openDirectSocket } from "./directSocket.ts";
import { isReachedDirectly, openThroughProxy } from "./proxy.ts";

const sshPort = 22;

type Open = SshTunnelEnd["open"];

/** An open tunnel, which is closed when nothing uses it any more. */
interface Tunnel {
    open: Open;
    end(): void;
    streams: number;
}

const tunnels = new WeakMap<Target, Promise<Tunnel>>();

async function openTunnel(tunnel: SshTunnel, { secrets, trustedHostKey }: Target, openFirst: Open): Promise<Tunnel> {
    let open = openFirst;
    const ends: (() => void)[] = [];
    const end = (): void => ends.forEach((endServer) => endServer());
    try {
        for (const server of tunnelServers(tunnel)) {
            const secret = secrets.tunnel?.[tunnelServerName(server)];
            if (server.sign === "system") {
                // The system's ssh connects by itself, so it can only be the first server.
                const { openSystemSsh } = await import("../ssh-tunnel/systemSsh.ts");
                open = async (host, port) => openSystemSsh(server, secret, trustedHostKey, host, port);
            } else {
                const { connectSshClient } = await import("../ssh-tunnel/sshClient.ts");
                const client = await connectSshClient(server, await open(server.host, server.port ?? sshPort), secret, trustedHostKey);
                ends.unshift(client.end);
                open = client.open;
            }
        }
    } catch (error) {
        end();
        throw error;
    }
    return { open, end, streams: 0 };
}

/**
 * Opens a connection to a server, directly or through a proxy and SSH, which drivers can use as their socket. The streams of one target
 * share its tunnel. Rejects with a `ConnectError`. If a tunnel ends later, the stream is destroyed with such an error: find it with
 * `connectErrorIn` in the driver's error or in the stream's `errored`.
 */
export async function openStream(host: string, port: number, target: Target): Promise<Duplex> {
    const { proxy, connection } = target;
    const openFirst: Open = (to, at) =>
        proxy && !isReachedDirectly(to, proxy) ? openThroughProxy(to, at, proxy) : openDirectSocket(to, at);
    if (!connection.tunnel) {
        return openFirst(host, port);
    }
    const opening = tunnels.get(target) ?? openTunnel(connection.tunnel, target, openFirst);
    tunnels.set(target, opening);
    const forget = (): void => {
        if (tunnels.get(target) === opening) {
            tunnels.delete(target);
        }
    };
    try {
        const tunnel = await opening;
        tunnel.streams++;
        const release = (): void => {
            tunnel.streams--;
            if (tunnel.streams === 0) {
                forget();
                tunnel.end();
            }
        };
        const stream = await tunnel.open(host, port).catch((error: unknown) => {
            release();
            throw error;
        });
        return stream.once("close", release);
    } catch (error) {
        forget();
        throw error;
    }
}
