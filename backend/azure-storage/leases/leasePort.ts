import type { StorageHolder } from "../storageItems.ts";

/** What a lease can be on. */
export interface LeasableItem {
    holder: StorageHolder;
    /** "" for the container or share itself. */
    path: string;
}

/** How the lease on an item stands, whose ever it is. */
export interface LeaseState {
    state: "leased" | "breaking";
    isEndless: boolean;
}

/** A lease of Pelquin's. */
export interface HeldLease extends LeasableItem {
    id: string;
    isEndless: boolean;
    /** Where the account led when it was taken. */
    places?: string;
    /** In milliseconds since 1970. Missing until the service has agreed. */
    since?: number;
    /** Why it couldn't be renewed. It is tried again unless the lease is lost. */
    problem?: string;
    isLost?: boolean;
}

/** The id of a lease is ours to choose. Whoever changes a leased item has to name it. */
export interface LeasePort {
    /** Where the item's account leads. */
    placesOf(item: LeasableItem): Promise<string>;
    /** Nothing where there is no lease. */
    look(item: LeasableItem): Promise<LeaseState | undefined>;
    /** An endless one stands until it is released or broken, any other ends a minute after it was renewed last. */
    acquire(item: LeasableItem, id: string, isEndless: boolean): Promise<void>;
    renew(item: LeasableItem, id: string, signal: AbortSignal): Promise<void>;
    release(item: LeasableItem, id: string): Promise<void>;
    /** Ends the lease of whoever holds it, after so many seconds (60 at most) in which that one can finish. */
    break(item: LeasableItem, seconds: number): Promise<void>;
}
