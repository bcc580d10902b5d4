import type { Address } from "../connections/readAddress.ts";
import type { ConnectionSecrets } from "../connections/savedConnection.ts";

/** The file formats of other programs. */
export type ForeignFormat = "pgpass" | "pgService" | "mysqlOptions" | "tnsnames" | "addresses";

/** The formats of other programs, SQLite databases and files exported by Pelquin. */
export type ImportFormat = ForeignFormat | "database" | "exported";

/** A connection found in a file of another program. Settings that the file doesn't contain are missing. */
export interface FoundConnection {
    connection: Address["connection"];
    /** Separate from the connection, so that they are only stored in the keyring. */
    secrets: ConnectionSecrets;
    /** The first line of the connection, counted from 1. Undefined if line numbers mean nothing to the user. */
    line?: number;
}

/** A part of the file that Pelquin doesn't support or couldn't read. */
export interface LeftOut {
    line?: number;
    /** Never contains a value, which could be a password. */
    what: string;
    why: string;
}

export interface ImportedConnections {
    found: FoundConnection[];
    leftOut: LeftOut[];
}

/** Adds a connection, and the parts of its address that were left out. */
export function addFound({ found, leftOut }: ImportedConnections, address: Address, line: number, name?: string): void {
    const { connection, secrets } = address;
    found.push({ connection: name ? { ...connection, name } : connection, secrets, line });
    leftOut.push(...(address.leftOut ?? []).map(({ what, why }) => ({ line, what: name ? `${what} of ${name}` : what, why })));
}

/** Reads the complete text of a file of one format. Never fails: anything it can't read is left out, with the reason. */
export type ConnectionImporter = (text: string) => ImportedConnections;
