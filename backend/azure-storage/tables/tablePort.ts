import type { EntityValue } from "./entityValues.ts";

export interface EntityKey {
    partition: string;
    row: string;
}

export interface Entity extends EntityKey {
    etag: string;
    /** The time of the last change, in UTC. */
    changed: string;
    values: Record<string, EntityValue>;
}

export interface EntityPage {
    entities: Entity[];
    /** Where the next page begins. Missing on the last page. A page may be empty without being the last. */
    next?: string;
}

/** Writes with an etag fail if the entity no longer has it. */
export type EntityWrite = EntityKey
    & (
        | { does: "add"; values: Entity["values"] }
        /** Leaves all other values unchanged. */
        | { does: "change"; etag: string; values: Entity["values"] }
        /** Removes all other values. */
        | { does: "replace"; etag: string; values: Entity["values"] }
        /** Creates or replaces the entity. */
        | { does: "put"; values: Entity["values"] }
        | { does: "delete"; etag: string }
    );

/** The operations on an account's tables that we need. */
export interface TablePort {
    /** Returns the names of tables, continuing after the previous page. */
    list(from: string | undefined, signal: AbortSignal): Promise<{ names: string[]; next?: string }>;
    create(table: string): Promise<void>;
    remove(table: string): Promise<void>;
    /** Returns entities in the order of their keys. The filter uses the service's own syntax. */
    page(table: string, filter: string, from: string | undefined, count: number, signal: AbortSignal): Promise<EntityPage>;
    look(table: string, key: EntityKey, signal: AbortSignal): Promise<Entity | undefined>;
    /**
     * Writes at most a hundred entities of one partition, either all or none. Returns their new etags, with "" for deleted ones. Throws a
     * `WriteRefusal` if the service refuses.
     */
    write(table: string, writes: readonly EntityWrite[], signal: AbortSignal): Promise<string[]>;
}
