import type { EngineId } from "../../language/engines.ts";

/** How the server is reached through SSH. */
export interface SshTunnel {
    /** "system" leaves everything to the user's own SSH configuration and the system's ssh. */
    sign: "password" | "key" | "agent" | "system";
    host: string;
    port?: number;
    user?: string;
    keyFile?: string;
    /** Whether there is a password, or a passphrase for the key. It is in the keyring, or the user has to type it. */
    hasSecret?: boolean;
    /** Another SSH server, through which this one is reached. */
    through?: SshTunnel;
}

/**
 * An element of the list in `connections.json`. It contains no secrets: those are in the system's keyring, under the connection's id.
 * Missing settings have the engine's default value.
 */
export interface SavedConnection {
    id: string;
    engine: EngineId;
    name: string;
    host?: string;
    port?: number;
    user?: string;
    /** Whether there is a password. It is in the keyring, or the user has to type it. */
    hasPassword?: boolean;
    /** The initial database of a session; for Oracle, the service name. */
    database?: string;
    /** For Oracle: the schema in which sessions start, instead of the login's own. */
    schema?: string;
    /** The path of a SQLite database. */
    file?: string;
    /** "verify", the default, checks the server's identity. "encrypt" accepts any certificate, and "off" sends everything unencrypted. */
    tls?: "verify" | "encrypt" | "off";
    /** The certificate authorities to trust instead of the system's: the path of a file, or their text. */
    authorities?: string;
    /** The name in the server's certificate, if it isn't `host`. */
    serverName?: string;
    tunnel?: SshTunnel;
    /** The time zone for sessions, by name or offset, instead of the server's. Not for SQL Server and SQLite. */
    timeZone?: string;
    /** Whether the connection is highlighted as a production server wherever it is shown. */
    production?: boolean;
    readOnly?: boolean;
    /** For SQL Server: whether a read-only connection may lead to a replica, which has other sessions and may have older rows. */
    usesReplica?: boolean;
    /** What the assistant may do with the connection; nothing by default. */
    assistant?: AssistantAccess;
    /** A read-only login that the assistant uses for reading instead of `user`. */
    assistantUser?: string;
    hasAssistantPassword?: boolean;
}

/** With "ask", it may also request changes, and the user approves each one. */
export type AssistantAccess = "read" | "ask";

/** The secrets of a connection. They are stored separately and never sent to the window. */
export interface ConnectionSecrets {
    password?: string;
    assistantPassword?: string;
    /** For each server of the tunnel, by its `tunnelServerName`: a password, or the passphrase of the key. */
    tunnel?: Record<string, string>;
}

export const tunnelServerName = ({ user = "", host, port }: SshTunnel): string => `${user}@${host}${port ? `:${port}` : ""}`;

/** Returns the tunnel's SSH servers in the order in which they are reached. */
export function tunnelServers(tunnel: SshTunnel | undefined): SshTunnel[] {
    const servers: SshTunnel[] = [];
    for (let server = tunnel; server; server = server.through) {
        servers.unshift(server);
    }
    return servers;
}

/**
 * The setting with the database in which sessions start. An Oracle connection leads to a single database, whose schemas are used like the
 * databases of other servers: wherever a place has a `database`, that is the schema.
 */
export const startSetting = (engine: EngineId): "database" | "schema" => (engine === "oracle" ? "schema" : "database");

/** The database in which the connection's sessions start. Undefined if the server chooses it. */
export const startDatabase = (connection: Pick<SavedConnection, "engine" | "database" | "schema">): string | undefined =>
    connection[startSetting(connection.engine)];

/** The database whose structure includes a table. A foreign key in Oracle may lead from one schema to another. */
export const databaseOfTable = (engine: EngineId, { database, schema }: { database?: string; schema: string }): string | undefined =>
    engine === "oracle" && schema !== "" ? schema : database;

/** Identifies the database that a connection leads to, regardless of the user. */
export const placeOf = ({ engine, host, port, database, schema, file, tunnel }: SavedConnection): string =>
    JSON.stringify([
        engine,
        host,
        port,
        database,
        file,
        tunnelServers(tunnel).map(({ host, port }) => [host, port]),
        ...(schema ? [schema] : []),
    ]);

/** The settings that an open session keeps when its connection is edited: the server, the login and whether it may write. */
export const termsOf = (connection: SavedConnection): string =>
    JSON.stringify([
        placeOf({ ...connection, [startSetting(connection.engine)]: undefined }),
        connection.user,
        connection.readOnly ?? false,
    ]);

/** Throws if the connection has been edited and no longer leads to `place`, where the task was started. */
export function checkPlace(connection: SavedConnection, place: string | undefined, next: string): void {
    if (placeOf(connection) !== place) {
        throw new Error(`The connection ${connection.name} leads elsewhere now. ${next}`);
    }
}

/** A proxy between this computer and the network. It leads to the database, or to the first SSH server. */
export interface Proxy {
    kind: "http" | "socks5";
    host: string;
    port: number;
    user?: string;
    hasPassword?: boolean;
    /**
     * Hosts that are reached directly; ".example.com" means all hosts whose names end like that. This computer is always reached directly.
     */
    direct?: string[];
}

/** Everything that a session's process needs to reach its server. */
export interface Target {
    connection: SavedConnection;
    secrets: ConnectionSecrets;
    proxy?: Proxy & { password?: string };
    /** Refuses all statements except plain queries, as far as the engine can. */
    onlyQueries?: boolean;
    /**
     * A query that sets what a read-only session of PostgreSQL needs, at the start of each of its transactions. A connection pooler may run
     * each one in another session, which other programs use afterwards.
     */
    eachTransaction?: string;
    /**
     * Whether MySQL accepts several statements in one text, which is off by default for safety. Only for sessions that run no text from
     * outside Pelquin.
     */
    takesSeveral?: boolean;
    /** Whether SQLite reads a name in double quotes as a text if there is no such column. Old programs wrote texts that way. */
    takesQuotedTexts?: boolean;
    /**
     * Whether the session runs the user's scripts. It keeps the server's setting for MySQL's autocommit. In all other sessions, each
     * statement commits, so that no read leaves a transaction with locks and old rows behind.
     */
    runsScripts?: boolean;
    /** The fingerprint of an SSH server's key that the user has just approved. It is stored once the server has presented that key. */
    trustedHostKey?: string;
}
