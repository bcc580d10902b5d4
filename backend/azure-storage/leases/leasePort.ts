import type { StorageHolder } from "../storageItems.ts";

/** What a lease can be on. */
export interface LeasableItem {
    holder: StorageHolder;
    /** "" for the container or share itself. */
    path: string;
}

/** The id of a lease is ours to choose. Whoever changes a leased item has to name it. */
export interface LeasePort {
    /** An endless one stands until it is released or broken, any other ends a minute after it was renewed last. */
    acquire(item: LeasableItem, id: string, isEndless: boolean): Promise<void>;
    renew(item: LeasableItem, id: string, signal: AbortSignal): Promise<void>;
    release(item: LeasableItem, id: string): Promise<void>;
    /** Ends the lease of whoever holds it, after so many seconds (60 at most) in which that one can finish. */
    break(item: LeasableItem, seconds: number): Promise<void>;
}
