import type { EngineId } from "../../language/engines.ts";

/** How a server's name is led to the server itself. */
export interface SshTunnel {
    /** "system" leaves everything to the user's own SSH configuration and the system's ssh. */
    sign: "password" | "key" | "agent" | "system";
    host: string;
    port?: number;
    user?: string;
    keyFile?: string;
    /** There is a password, or a passphrase of the key, which the keyring has or the user knows. */
    hasSecret?: boolean;
    /** Another SSH server on the way to this one. */
    through?: SshTunnel;
}

/**
 * One element of the list in `connections.json`. It holds no secret: those lie in the keyring of the system, under the
 * connection's id. What is absent has the engine's usual value.
 */
export interface SavedConnection {
    id: string;
    engine: EngineId;
    name: string;
    host?: string;
    port?: number;
    user?: string;
    /** There is a password, which the keyring has or the user knows. */
    hasPassword?: boolean;
    /** The database that a session begins in; the service's name for Oracle. */
    database?: string;
    /** The file of a SQLite database. */
    file?: string;
    /** "verify" unless given: the server proves who it is. "encrypt" believes any certificate, "off" sends all in the clear. */
    tls?: "verify" | "encrypt" | "off";
    /** Certificates that the server's may come from, in place of the system's: the path of a file, or their text. */
    authorities?: string;
    /** The name that the server's certificate has, where it is not `host`. */
    serverName?: string;
    tunnel?: SshTunnel;
    /** The sessions' own time zone in place of the server's, by its name or offset. SQL Server and SQLite have none. */
    timeZone?: string;
    /** Marked wherever the connection is shown. */
    production?: boolean;
    readOnly?: boolean;
    /** What the assistant may do there; nothing unless given. */
    assistant?: AssistantAccess;
    /** A login that may only read, with which the assistant reads in place of `user`. */
    assistantUser?: string;
    hasAssistantPassword?: boolean;
}

/** "ask" lets it ask the user for changes, one by one. */
export type AssistantAccess = "read" | "ask";

/** What of a connection is secret. Kept apart from the connection, and never sent to the window. */
export interface ConnectionSecrets {
    password?: string;
    assistantPassword?: string;
    /** For each server of the tunnel, by its `tunnelServerName`: a password, or the passphrase of the key. */
    tunnel?: Record<string, string>;
}

export const tunnelServerName = ({ user = "", host, port }: SshTunnel): string => `${user}@${host}${port ? `:${port}` : ""}`;

/** The tunnel's servers in the order in which they are reached. */
export function tunnelServers(tunnel: SshTunnel | undefined): SshTunnel[] {
    const servers: SshTunnel[] = [];
    for (let server = tunnel; server; server = server.through) {
        servers.unshift(server);
    }
    return servers;
}

/** Tells whether two connections lead to the same database, whoever signs in there. */
export const placeOf = ({ engine, host, port, database, file, tunnel }: SavedConnection): string =>
    JSON.stringify([engine, host, port, database, file, tunnelServers(tunnel).map(({ host, port }) => [host, port])]);

/**
 * What an open session keeps of its connection when that is edited: the server, the login and whether it may write. Of the databases only
 * Oracle's count, since a session there has a single one.
 */
export const termsOf = (connection: SavedConnection): string =>
    JSON.stringify([
        placeOf(connection.engine === "oracle" ? connection : { ...connection, database: undefined }),
        connection.user,
        connection.readOnly ?? false,
    ]);

/** Refuses to go on with what was begun at `place` when the connection has been edited and leads to another one by now. */
export function checkPlace(connection: SavedConnection, place: string | undefined, next: string): void {
    if (placeOf(connection) !== place) {
        throw new Error(`The connection ${connection.name} leads elsewhere now. ${next}`);
    }
}

/** What stands between this computer and all others. It leads to the database, or to the first SSH server. */
export interface Proxy {
    kind: "http" | "socks5";
    host: string;
    port: number;
    user?: string;
    hasPassword?: boolean;
    /** Hosts that are reached without it; ".example.com" means all whose names end so. This computer always is. */
    direct?: string[];
}

/** All that a session's process needs to reach its server. */
export interface Target {
    connection: SavedConnection;
    secrets: ConnectionSecrets;
    proxy?: Proxy & { password?: string };
    /** Refuses whatever isn't a mere query, as far as the engine can. */
    onlyQueries?: boolean;
    /** Whether MySQL takes several statements in one text, which it otherwise refuses for safety. Only for sessions that run nobody else's texts. */
    takesSeveral?: boolean;
    /** The fingerprint of an SSH server's key that the user has just approved: it is remembered when that server shows it. */
    trustedHostKey?: string;
}
