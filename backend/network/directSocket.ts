import { statSync } from "node:fs";
import { connect, type NetConnectOpts, type Socket } from "node:net";
import { join } from "node:path";
import { ConnectError } from "./connectError.ts";

const connectTimeout = 15_000;
/**
 * How long a connection may be idle (ms) before the system checks it, which takes up to 10 s. This is often enough for routers that drop
 * idle connections, and rare enough that most sessions survive when the network is down for half a minute.
 */
const keepAliveDelay = 120_000;

function failure(error: NodeJS.ErrnoException, host: string, at: string): ConnectError {
    const options = { cause: error };
    switch (error.code) {
        case "ENOTFOUND":
            return new ConnectError(
                "name",
                `There is no computer named "${host}".`,
                "Check its spelling. Names inside a company's network need its VPN.",
                options,
            );
        case "EAI_AGAIN":
            return new ConnectError("name", `The name "${host}" could not be looked up.`, "Check this computer's network.", options);
        case "ECONNREFUSED":
            return new ConnectError(
                "port",
                `Nothing is listening at ${at}.`,
                "Check the port, and whether the server is running.",
                options,
            );
        case "ENOENT":
            return new ConnectError("port", `There is no socket at ${at}.`, "Check the path, and whether the server runs.", options);
        case "ETIMEDOUT":
            return new ConnectError(
                "port",
                `${at} did not answer within ${connectTimeout / 1000} s.`,
                "A firewall or a missing VPN often does this; check the port, too.",
                options,
            );
        default:
            return new ConnectError("port", `${at} can't be reached: ${error.message}.`, "Check this computer's network.", options);
    }
}

/** PostgreSQL's users name the folder that its socket lies in. */
function socketPath(host: string, port: number): string {
    const isFolder = statSync(host, { throwIfNoEntry: false })?.isDirectory();
    return isFolder ? join(host, `.s.PGSQL.${port}`) : host;
}

/** A socket that is connected, on which drivers may call `connect` all the same. `host` may be the path of a local socket. */
export function openDirectSocket(host: string, port: number): Promise<Socket> {
    const path = host.startsWith("/") ? socketPath(host, port) : undefined;
    const at = path ?? `${host}:${port}`;
    const options: NetConnectOpts = path
        ? { path }
        : {
              host,
              port,
              noDelay: true,
              keepAlive: true,
              keepAliveInitialDelay: keepAliveDelay,
              // Of several addresses, Node gives each but the last 250 ms unless told otherwise: too little for a far server.
              autoSelectFamilyAttemptTimeout: 2000,
          };
    return new Promise((resolve, reject) => {
        const socket = connect(options);
        const timer = setTimeout(() => {
            socket.destroy(Object.assign(new Error("no answer"), { code: "ETIMEDOUT" }));
        }, connectTimeout);
        const fail = (error: NodeJS.ErrnoException): void => {
            clearTimeout(timer);
            reject(failure(error, host, at));
        };
        socket.once("error", fail);
        socket.once("connect", () => {
            clearTimeout(timer);
            // Until a driver listens, nobody does: the error waits in `errored`.
            socket.off("error", fail).on("error", () => {});
            socket.connect = () => {
                setImmediate(() => socket.emit("connect"));
                return socket;
            };
            resolve(socket);
        });
    });
}
