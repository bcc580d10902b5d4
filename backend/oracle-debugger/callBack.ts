import { lookup } from "node:dns/promises";
import { once } from "node:events";
import { createServer, type AddressInfo, type Server, type Socket } from "node:net";
import { networkInterfaces } from "node:os";
import type { PortRange } from "./readiness.ts";

/** IPv4 in the dress of IPv6 is the same address. */
const plainAddress = (address: string): string => address.replace(/^::ffff:(?=\d+\.)/i, "").replace(/%.*$/, "");

const ownAddresses = (): string[] =>
    Object.values(networkInterfaces()).flatMap((addresses = []) => addresses.map(({ address }) => plainAddress(address)));

/** The addresses of a database's computer, by the names that are known of it. One that nobody knows has none. */
async function addressesOf(names: string[]): Promise<Set<string>> {
    const found = await Promise.all(names.filter(Boolean).map((name) => lookup(name, { all: true }).catch(() => [])));
    const addresses = new Set(found.flat().map(({ address }) => plainAddress(address)));
    const own = ownAddresses();
    // A database on this computer may use any address of it.
    return own.some((address) => addresses.has(address)) ? new Set([...addresses, ...own]) : addresses;
}

async function listen(server: Server, host: string | undefined, port: number): Promise<boolean> {
    server.listen({ port, host, exclusive: true });
    try {
        await once(server, "listening");
        return true;
    } catch (error) {
        if ((error as NodeJS.ErrnoException).code === "EADDRINUSE") {
            return false;
        }
        throw error;
    }
}

export interface CallBack {
    port: number;
    /** The one connection that is taken; from then on nobody listens. */
    socket: Promise<Socket>;
    /** Who else has called, and was sent away. */
    strangers: string[];
    /** Ends the listening, and the connection with it. */
    close(): void;
}

/**
 * Listens for a call of the database, and only for that, as far as can be known. `address` is this computer as the database sees
 * it, `names` are those of the database's computer.
 */
export async function awaitCallBack(address: string, ports: PortRange, names: string[]): Promise<CallBack> {
    const callers = await addressesOf(names);
    const strangers: string[] = [];
    // One caller that can't be taken is no reason to end the program.
    const server = createServer().on("error", () => {});
    // Where a router stands between, the address is that one's.
    const host = ownAddresses().includes(address) ? address : undefined;
    let port = ports.from;
    while (!(await listen(server, host, port))) {
        port++;
        if (port > ports.to) {
            throw new Error(
                `The database may call back on the ports ${ports.from} to ${ports.to} of this computer, but all of them are in use.`,
            );
        }
    }
    let taken: Socket | undefined;
    const socket = new Promise<Socket>((resolve) => {
        server.on("connection", (caller) => {
            caller.on("error", () => {});
            const from = plainAddress(caller.remoteAddress ?? "");
            if (taken || !callers.has(from)) {
                strangers.push(from);
                caller.destroy();
                return;
            }
            taken = caller.setNoDelay(true).setKeepAlive(true);
            server.close();
            resolve(caller);
        });
    });
    return {
        port: (server.address() as AddressInfo).port,
        socket,
        strangers,
        close() {
            server.close();
            taken?.destroy();
        },
    };
}
