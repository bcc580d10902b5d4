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
                "Check its spelling. Names in a company's network may need its VPN.",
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
            return new ConnectError("port", `There is no socket at ${at}.`, "Check the path, and whether the server is running.", options);
        case "ETIMEDOUT":
            return new ConnectError(
                "port",
                `${at} did not answer within ${connectTimeout / 1000} s.`,
                "This is often caused by a firewall or a missing VPN. Check the port, too.",
                options,
            );
        default:
            return new ConnectError("port", `${at} can't be reached: ${error.message}.`, "Check this computer's network.", options);
    }
}

/** For PostgreSQL, users enter the folder of the socket instead of its path. */
function socketPath(host: string, port: number): string {
    const isFolder = statSync(host, { throwIfNoEntry: false })?.isDirectory();
    return isFolder ? join(host, `.s.PGSQL.${port}`) : host;
}

/** Returns a connected socket, on which drivers may still call `connect`. `host` may be the path of a local socket. */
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
              // If a name has several addresses, Node tries each one except the last for only 250 ms by default. That is too short for a
              // distant server.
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
            // Ignores errors until a driver listens for them; they stay in `errored`.
            socket.off("error", fail).on("error", () => {});
            socket.connect = () => {
                setImmediate(() => socket.emit("connect"));
                return socket;
            };
            resolve(socket);
        });
    });
}
