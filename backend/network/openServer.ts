import type { Duplex } from "node:stream";
import { engines } from "../../language/engines.ts";
import type { SavedConnection, Target } from "../connections/savedConnection.ts";
import { ConnectError } from "./connectError.ts";
import { findInstancePort } from "./instancePort.ts";
import { openStream } from "./openStream.ts";

/** Returns the host of a connection's server. For SQL Server, a named instance follows the host: "db\\SHOP". */
export function hostOf({ engine, host = "localhost" }: SavedConnection): { host: string; instance?: string } {
    const [name = "", instance] = engine === "mssql" ? host.split("\\") : [host];
    return { host: name === "." || name === "(local)" ? "localhost" : name, instance };
}

/** LocalDB, which only has a named pipe, and the addresses of such pipes. */
const isPipe = /^(?:\(localdb\)|\\\\)/i;

/** Returns the address of the connection's own server. */
export async function addressOf({ connection, proxy }: Target): Promise<{ host: string; port: number }> {
    if (connection.engine === "mssql" && isPipe.test(connection.host ?? "")) {
        throw new ConnectError(
            "port",
            "This server can only be reached through a named pipe, which Pelquin doesn't support.",
            "Use one that accepts connections by TCP/IP. SQL Server Express can do that, LocalDB can't.",
        );
    }
    const { host, instance } = hostOf(connection);
    const usual = "port" in engines[connection.engine] ? (engines[connection.engine] as { port: number }).port : 0;
    if (connection.port || !instance) {
        return { host, port: connection.port ?? usual };
    }
    if (connection.tunnel || proxy) {
        throw new ConnectError(
            "port",
            `The port of the instance ${instance} can't be looked up through a tunnel or a proxy.`,
            "Enter the port.",
        );
    }
    return { host, port: await findInstancePort(host, instance) };
}

/** Opens a stream to the connection's own server with `openStream`. */
export async function openServer(target: Target): Promise<Duplex> {
    const { host, port } = await addressOf(target);
    return openStream(host, port, target);
}
