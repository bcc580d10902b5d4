import type { Duplex } from "node:stream";
import { engines } from "../../language/engines.ts";
import type { SavedConnection, Target } from "../connections/savedConnection.ts";
import { ConnectError } from "./connectError.ts";
import { findInstancePort } from "./instancePort.ts";
import { openStream } from "./openStream.ts";

/** Where the connection's server is. SQL Server's people write a named instance behind the host: "db\\SHOP". */
export function hostOf({ engine, host = "localhost" }: SavedConnection): { host: string; instance?: string } {
    const [name = "", instance] = engine === "mssql" ? host.split("\\") : [host];
    return { host: name === "." || name === "(local)" ? "localhost" : name, instance };
}

/** The address of the connection's own server. */
export async function addressOf({ connection, proxy }: Target): Promise<{ host: string; port: number }> {
    const { host, instance } = hostOf(connection);
    const usual = "port" in engines[connection.engine] ? (engines[connection.engine] as { port: number }).port : 0;
    if (connection.port || !instance) {
        return { host, port: connection.port ?? usual };
    }
    if (connection.tunnel || proxy) {
        throw new ConnectError(
            "port",
            `The port of the instance ${instance} can't be asked for through a tunnel or a proxy.`,
            "Give the port.",
        );
    }
    return { host, port: await findInstancePort(host, instance) };
}

/** A stream to the connection's own server, as `openStream` gives it. */
export async function openServer(target: Target): Promise<Duplex> {
    const { host, port } = await addressOf(target);
    return openStream(host, port, target);
}
