import type { Address } from "../connections/readAddress.ts";
import type { ConnectionSecrets } from "../connections/savedConnection.ts";

/** Files of other programs. */
export type ForeignFormat = "pgpass" | "pgService" | "mysqlOptions" | "tnsnames" | "addresses";

/** Besides those, a SQLite database itself and what Pelquin has exported. */
export type ImportFormat = ForeignFormat | "database" | "exported";

/** A connection as another program has it. What that doesn't say isn't there. */
export interface FoundConnection {
    connection: Address["connection"];
    /** Apart from the connection, so that they go to the keyring alone. */
    secrets: ConnectionSecrets;
    /** Where it begins; the first line is 1. Missing where lines say nothing to people. */
    line?: number;
}

/** Something of the file that Pelquin has no place for, or that couldn't be read. */
export interface LeftOut {
    line?: number;
    /** Never holds a value: that could be a password. */
    what: string;
    why: string;
}

export interface ImportedConnections {
    found: FoundConnection[];
    leftOut: LeftOut[];
}

/** Adds a connection, and what of its address is left out. */
export function addFound({ found, leftOut }: ImportedConnections, address: Address, line: number, name?: string): void {
    const { connection, secrets } = address;
    found.push({ connection: name ? { ...connection, name } : connection, secrets, line });
    leftOut.push(...(address.leftOut ?? []).map(({ what, why }) => ({ line, what: name ? `${what} of ${name}` : what, why })));
}

/** Reads the whole text of one kind of file. It fails for none: what it can't read is left out, with the reason. */
export type ConnectionImporter = (text: string) => ImportedConnections;
