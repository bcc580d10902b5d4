import { Agent as PlainAgent } from "node:http";
import { Agent } from "node:https";
import type { Socket } from "node:net";
import type { Duplex } from "node:stream";
import { connect, type ConnectionOptions } from "node:tls";
import type { Proxy } from "../connections/savedConnection.ts";
import { isReachedDirectly, openThroughProxy } from "../network/proxy.ts";

type ProxyWithPassword = Proxy & { password?: string };

/** A connection on which nothing comes or goes for so long (ms) is given up. The service ends its own work after half of that. */
const longestSilence = 60_000;
/**
 * While much is sent, it may be so many times as long: the system takes some megabytes at once, and on a slow line minutes pass before
 * they have left and the answer comes.
 */
const slownessOfSending = 8;
/** In bytes. */
const muchSent = 64 * 1024;

/** A request that waits for an answer on this connection fails, as it does when the network breaks. */
function endWhenSilent<Connection extends Duplex | null | undefined>(connection: Connection): Connection {
    const socket = connection as Socket | null | undefined;
    socket?.once("timeout", () => socket.destroy(Object.assign(new Error("The service doesn't answer."), { code: "ETIMEDOUT" })));
    return connection;
}

class DirectAgent extends Agent {
    public override createConnection(...given: Parameters<Agent["createConnection"]>): ReturnType<Agent["createConnection"]> {
        return endWhenSilent(super.createConnection(...given));
    }
}

/** For emulators: Azure itself speaks https. */
class UnsecuredAgent extends PlainAgent {
    public override createConnection(...given: Parameters<PlainAgent["createConnection"]>): ReturnType<PlainAgent["createConnection"]> {
        return endWhenSilent(super.createConnection(...given));
    }
}

/** Leads requests through the proxy of the network settings, whatever its kind: the clients know only one of them. */
class ProxyAgent extends Agent {
    readonly #proxy: ProxyWithPassword;

    public constructor(proxy: ProxyWithPassword, silence: number) {
        super({ keepAlive: true, timeout: silence });
        this.#proxy = proxy;
    }

    public override createConnection(options: ConnectionOptions, opened: (error: Error | null, stream?: Duplex) => void): undefined {
        const { host = "", port = 443 } = options;
        openThroughProxy(host, port, this.#proxy).then(
            (socket) => opened(null, endWhenSilent(connect({ ...options, socket, servername: options.servername ?? host }))),
            opened,
        );
    }
}

const agents = new Map<string, Agent | PlainAgent>();

/** Makes the connections to an address, for requests that send so many bytes. */
export function agentFor(address: string, proxy: ProxyWithPassword | undefined, sent = 0, silence = longestSilence): Agent {
    const { protocol, hostname } = new URL(address);
    const used = protocol === "http:" || (proxy && isReachedDirectly(hostname, proxy)) ? undefined : proxy;
    const timeout = sent > muchSent ? slownessOfSending * silence : silence;
    const key = JSON.stringify([protocol, used, timeout]);
    const agent =
        agents.get(key)
        ?? (used ? new ProxyAgent(used, timeout) : new (protocol === "http:" ? UnsecuredAgent : DirectAgent)({ keepAlive: true, timeout }));
    agents.set(key, agent);
    return agent as Agent;
}
