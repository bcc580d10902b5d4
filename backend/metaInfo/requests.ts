import type { Channels, Failure, Lasting } from "../../desktop/requests.ts";
import type { ObjectName, SchemaObject } from "./schemaModel.ts";
import type { IndexState } from "./tableIndexes.ts";

/** Where the data comes from. Of two reads, the one with the higher stamp is newer. */
export interface Provenance {
    stamp: number;
    /** The structure saved at an earlier start, only the names, or the complete structure. */
    source: "last start" | "names" | "catalog";
    /** When the server was read, in milliseconds since 1970. */
    at: number;
}

/** The known structure of a database. */
export interface MetaInfoState {
    /** Undefined until something is known. */
    provenance?: Provenance;
    isReading: boolean;
    /** Why the latest read failed. Older data stays available. */
    failure?: Failure;
    /** Only sent when the names have changed. */
    names?: ObjectName[];
}

export interface MetaInfoRequests {
    /** The databases on the connection's server that its login may open. */
    databases: (connection: string) => Lasting<never, string[]>;
    /**
     * Reports the known structure of a database immediately and after each change, until the window closes. The first request reads the
     * database. If no tab has connected yet, it only reports the structure saved at an earlier start, and `renew` reads the database.
     */
    watch: (connection: string, database: string | undefined, mayConnect: boolean) => Lasting<MetaInfoState>;
    /** Reads the database again. */
    renew: (connection: string, database?: string) => void;
    /** Reads the database again, and returns the names of all its current objects. */
    readAnew: (connection: string, database: string | undefined) => Lasting<never, ObjectName[]>;
    /** The allowed values of a column, if its definition lists them. */
    columnValues: (connection: string, database: string | undefined, table: ObjectName, column: string) => string[] | undefined;
    /** A table's current indexes, with the engine's statistics about them. */
    indexes: (connection: string, database: string | undefined, table: ObjectName) => Lasting<never, IndexState[]>;
    /**
     * The text that a view, routine or trigger has on the server now. Undefined if the server can't return a single one; then only the known
     * definition is left.
     */
    currentText: (connection: string, database: string | undefined, object: ObjectName) => Lasting<never, string | undefined>;
    /** The complete definitions of the objects that are known, in the order of the names. */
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
    currentText: "metaInfo:currentText",
} as const satisfies Channels<MetaInfoRequests>;
