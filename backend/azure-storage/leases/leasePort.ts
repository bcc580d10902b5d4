import type { StorageHolder } from "../storageItems.ts";

/** An item that can have a lease. */
export interface LeasableItem {
    holder: StorageHolder;
    /** "" for the container or share itself. */
    path: string;
}

/** The state of the lease on an item, no matter who has it. */
export interface LeaseState {
    state: "leased" | "breaking";
    isEndless: boolean;
}

/** A lease that Pelquin has. */
export interface HeldLease extends LeasableItem {
    id: string;
    isEndless: boolean;
    /** In milliseconds since 1970. Missing until the service has granted it. */
    since?: number;
    /** Why the last renewal failed. It is tried again unless the lease is lost. */
    problem?: string;
    isLost?: boolean;
}

/** We choose the id of a lease. Requests that change a leased item have to name it. */
export interface LeasePort {
    /** Returns nothing if there is no lease. */
    look(item: LeasableItem): Promise<LeaseState | undefined>;
    /** An endless lease lasts until it is released or broken. Any other ends a minute after the last renewal. */
    acquire(item: LeasableItem, id: string, isEndless: boolean): Promise<void>;
    renew(item: LeasableItem, id: string, signal: AbortSignal): Promise<void>;
    release(item: LeasableItem, id: string): Promise<void>;
    /** Ends the lease, no matter who has it. Its holder has the given number of seconds (at most 60) to finish. */
    break(item: LeasableItem, seconds: number): Promise<void>;
}
