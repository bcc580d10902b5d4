import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { HeldLease, LeasableItem, LeaseState } from "./leasePort.ts";

/** Without its id, which is for the service only. */
export type ShownLease = Omit<HeldLease, "id">;

export interface LeaseRequests {
    /** The leases that Pelquin holds or has lost, now and after each change. */
    watch: () => Lasting<ShownLease[]>;
    /** How the lease on an item stands, whose ever it is. */
    look: (item: LeasableItem) => LeaseState | undefined;
    acquire: (item: LeasableItem, isEndless: boolean) => void;
    /** Tries at once what else happens by itself. */
    renew: (item: LeasableItem) => void;
    /** Forgets a lost one. */
    release: (item: LeasableItem) => void;
    /** Ends anybody's, after so many seconds in which its holder can finish. */
    break: (item: LeasableItem, seconds: number) => void;
}

export const LEASE_CHANNELS = {
    watch: "storage:leases:watch",
    look: "storage:leases:look",
    acquire: "storage:leases:acquire",
    renew: "storage:leases:renew",
    release: "storage:leases:release",
    break: "storage:leases:break",
} as const satisfies Channels<LeaseRequests>;
