import type { EntityValue } from "./entityValues.ts";

export interface EntityKey {
    partition: string;
    row: string;
}

export interface Entity extends EntityKey {
    etag: string;
    /** When it was written last, in UTC. */
    changed: string;
    values: Record<string, EntityValue>;
}

export interface EntityPage {
    entities: Entity[];
    /** Where the next page begins; nothing behind the last one. A page may be empty and yet not the last. */
    next?: string;
    /** The address of the tables that it comes from. An account can be edited to lead to others. */
    address: string;
}

/** Those with an etag happen only if the entity is still that one. */
export type EntityWrite = EntityKey
    & (
        | { does: "add"; values: Entity["values"] }
        /** Leaves the other values as they are. */
        | { does: "change"; etag: string; values: Entity["values"] }
        /** Nothing but the given values remains. */
        | { does: "replace"; etag: string; values: Entity["values"] }
        /** Whether it's there or not. */
        | { does: "put"; values: Entity["values"] }
        | { does: "delete"; etag: string }
    );

/** What is asked of the table service, by the names of tables. */
export interface TablePort {
    /** Their names, from where the page before ended. */
    list(from: string | undefined, signal: AbortSignal): Promise<{ names: string[]; next?: string }>;
    create(table: string): Promise<void>;
    remove(table: string): Promise<void>;
    /** In the order of their keys. The filter is in the service's own words. */
    page(table: string, filter: string, from: string | undefined, count: number, signal: AbortSignal): Promise<EntityPage>;
    look(table: string, key: EntityKey, signal: AbortSignal): Promise<Entity | undefined>;
    /** At most a hundred of one partition, all or none. Answers their new etags, "" for what was deleted; refuses with a `WriteRefusal`. */
    write(table: string, writes: readonly EntityWrite[], signal: AbortSignal): Promise<string[]>;
}
