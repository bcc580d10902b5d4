import { Agent } from "node:https";
import type { Duplex } from "node:stream";
import { connect, type ConnectionOptions } from "node:tls";
import type { Proxy } from "../connections/savedConnection.ts";
import { isReachedDirectly, openThroughProxy } from "../network/proxy.ts";
import { endpointOf, type StorageAccess, type StorageService } from "../azure-storage/accounts/storageAccount.ts";

type ProxyWithPassword = Proxy & { password?: string };

/** Leads requests through the proxy of the network settings, whatever its kind: the clients know only one of them. */
class ProxyAgent extends Agent {
    readonly #proxy: ProxyWithPassword;

    public constructor(proxy: ProxyWithPassword) {
        super({ keepAlive: true });
        this.#proxy = proxy;
    }

    public override createConnection(options: ConnectionOptions, opened: (error: Error | null, stream?: Duplex) => void): undefined {
        const { host = "", port = 443 } = options;
        openThroughProxy(host, port, this.#proxy).then(
            (socket) => opened(null, connect({ ...options, socket, servername: options.servername ?? host })),
            opened,
        );
    }
}

const agents = new Map<string, ProxyAgent>();

/** Nothing where the address is reached directly. */
export function proxyAgentFor(address: string, proxy: ProxyWithPassword | undefined): Agent | undefined {
    const { protocol, hostname } = new URL(address);
    if (!proxy || protocol === "http:" || isReachedDirectly(hostname, proxy)) {
        return undefined;
    }
    const key = JSON.stringify(proxy);
    const agent = agents.get(key) ?? new ProxyAgent(proxy);
    agents.set(key, agent);
    return agent;
}

export const proxyAgentOf = ({ account, proxy }: StorageAccess, service: StorageService): Agent | undefined =>
    proxyAgentFor(endpointOf(account, service), proxy);
