import { lookup } from "node:dns/promises";
import { once } from "node:events";
import { createServer, type AddressInfo, type Server, type Socket } from "node:net";
import { networkInterfaces } from "node:os";
import type { PortRange } from "./readiness.ts";

/** IPv4 addresses that are written as IPv6 are the same addresses. */
const plainAddress = (address: string): string => address.replace(/^::ffff:(?=\d+\.)/i, "").replace(/%.*$/, "");

const ownAddresses = (): string[] =>
    Object.values(networkInterfaces()).flatMap((addresses = []) => addresses.map(({ address }) => plainAddress(address)));

/** The addresses of the database's computer, by its known names. An unknown name has no address. */
async function addressesOf(names: string[]): Promise<Set<string>> {
    const found = await Promise.all(names.filter(Boolean).map((name) => lookup(name, { all: true }).catch(() => [])));
    const addresses = new Set(found.flat().map(({ address }) => plainAddress(address)));
    const own = ownAddresses();
    // A database on this computer may use any of its addresses.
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
    /** The only connection that is accepted. After that, the port is closed. */
    socket: Promise<Socket>;
    /** Addresses of other callers, which were refused. */
    strangers: string[];
    /** Closes the port and the connection. */
    close(): void;
}

/**
 * Waits for the database to call back, and refuses other callers as far as they can be recognised. `address` is this computer as the
 * database sees it, `names` are those of the database's computer.
 */
export async function awaitCallBack(address: string, ports: PortRange, names: string[]): Promise<CallBack> {
    const callers = await addressesOf(names);
    const strangers: string[] = [];
    // A failed call must not end the program.
    const server = createServer().on("error", () => {});
    // Behind a router, the address is the router's.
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
