import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { HeldLease, LeasableItem, LeaseState } from "./leasePort.ts";

/** Without the id, which only the service needs. */
export type ShownLease = Omit<HeldLease, "id">;

export interface LeaseRequests {
    /** Sends the leases that Pelquin has or has lost, now and after each change. */
    watch: () => Lasting<ShownLease[]>;
    /** Returns the state of the lease on an item, no matter who has it. */
    look: (item: LeasableItem) => LeaseState | undefined;
    acquire: (item: LeasableItem, isEndless: boolean) => void;
    /** Renews the lease now instead of at the next regular time. */
    renew: (item: LeasableItem) => void;
    /** Also removes a lost lease from the list. */
    release: (item: LeasableItem) => void;
    /** Ends anyone's lease. Its holder has the given number of seconds to finish. */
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
