import type { Channels, Failure, Lasting } from "../../desktop/requests.ts";
import type { ObjectName, SchemaObject } from "./schemaModel.ts";
import type { IndexState } from "./tableIndexes.ts";

/** Where knowledge comes from. Of two readings the one with the higher stamp is newer. */
export interface Provenance {
    stamp: number;
    /** What an earlier start left, the names alone, or everything. */
    source: "last start" | "names" | "catalog";
    /** When the server said so, in milliseconds since 1970. */
    at: number;
}

/** What is known of a database. */
export interface MetaInfoState {
    /** Absent before anything is known. */
    provenance?: Provenance;
    isReading: boolean;
    /** Why the last reading failed. What was known stays. */
    failure?: Failure;
    /** Only sent when they have changed. */
    names?: ObjectName[];
}

export interface MetaInfoRequests {
    /** The databases on the connection's server that its login may open. */
    databases: (connection: string) => Lasting<never, string[]>;
    /**
     * Tells what is known of a database, first as it is, then as it changes, until the window ends. The first who watches has
     * the database read, unless nobody has asked for a connection yet: then what the last start left is told, and `renew` reads.
     */
    watch: (connection: string, database: string | undefined, mayConnect: boolean) => Lasting<MetaInfoState>;
    /** Has it read anew. */
    renew: (connection: string, database?: string) => void;
    /** Reads it anew, and answers the names of all that is there by then. */
    readAnew: (connection: string, database: string | undefined) => Lasting<never, ObjectName[]>;
    /** The values that a column may hold, where its definition lists them. */
    columnValues: (connection: string, database: string | undefined, table: ObjectName, column: string) => string[] | undefined;
    /** A table's indexes as they are just now, with what the engine tells of them. */
    indexes: (connection: string, database: string | undefined, table: ObjectName) => Lasting<never, IndexState[]>;
    /** Objects whole, as far as they are known, in the order of the names. */
    objects: (connection: string, database: string | undefined, names: ObjectName[]) => SchemaObject[];
}

export const META_INFO_CHANNELS = {
    databases: "metaInfo:databases",
    watch: "metaInfo:watch",
    renew: "metaInfo:renew",
    readAnew: "metaInfo:readAnew",
    objects: "metaInfo:objects",
    columnValues: "metaInfo:columnValues",
    indexes: "metaInfo:indexes",
} as const satisfies Channels<MetaInfoRequests>;
