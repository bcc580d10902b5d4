import { Agent as PlainAgent } from "node:http";
import { Agent } from "node:https";
import type { Socket } from "node:net";
import type { Duplex } from "node:stream";
import { connect, type ConnectionOptions } from "node:tls";
import type { Proxy } from "../connections/savedConnection.ts";
import { isReachedDirectly, openThroughProxy } from "../network/proxy.ts";

type ProxyWithPassword = Proxy & { password?: string };

/** The time (in ms) after which a connection with no traffic is closed. The service gives up its own work after half of that. */
const longestSilence = 60_000;
/**
 * The factor by which that time grows for large requests. The system accepts some megabytes at once, and on a slow line minutes pass before
 * they have been sent and the answer arrives.
 */
const slownessOfSending = 8;
/** From how many bytes a request counts as large. */
const muchSent = 64 * 1024;

/** Makes a request fail if it waits too long for an answer on this connection, as it does when the network breaks. */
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

/** For emulators: Azure itself uses https. */
class UnsecuredAgent extends PlainAgent {
    public override createConnection(...given: Parameters<PlainAgent["createConnection"]>): ReturnType<PlainAgent["createConnection"]> {
        return endWhenSilent(super.createConnection(...given));
    }
}

/** Sends requests through the proxy in the network settings, whatever its kind: the clients support only one of them. */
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

/** Returns the agent that connects to an address. `sent` is the size of the request's body in bytes. */
export function agentFor(address: string, proxy: ProxyWithPassword | undefined, sent = 0, silence = longestSilence): Agent {
    const { protocol, hostname } = new URL(address);
    const used = protocol === "http:" || (proxy && isReachedDirectly(hostname, proxy)) ? undefined : proxy;
    const timeout = sent > muchSent ? slownessOfSending * silence : silence;
    const key = JSON.stringify([protocol, used, timeout]);
    const known = agents.get(key);
    if (known) {
        return known as Agent;
    }
    const agent = used
        ? new ProxyAgent(used, timeout)
        : new (protocol === "http:" ? UnsecuredAgent : DirectAgent)({ keepAlive: true, timeout });
    const reuse = agent.reuseSocket.bind(agent);
    agent.reuseSocket = (socket, request) => {
        reuse(socket, request);
        // While a connection is idle, it has the shorter time that the service offers, and would keep that for the next request.
        (socket as Socket).setTimeout(timeout);
    };
    agents.set(key, agent);
    return agent as Agent;
}
