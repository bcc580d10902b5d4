// The leases that Pelquin holds, as reported by the back end.
import { useEffect } from "react";
import { create } from "zustand";
import type { LeasableItem } from "../../../backend/azure-storage/leases/leasePort.ts";
import { LEASE_CHANNELS, type LeaseRequests, type ShownLease } from "../../../backend/azure-storage/leases/requests.ts";
import { isSameHolder, nameOf } from "../../../backend/azure-storage/storageItems.ts";
import { createFollower } from "../../backend/follow.ts";
import { backend } from "../../backend/index.ts";
import { tell } from "../../pieces/toasts.tsx";

export const leaseRequests = backend.client<LeaseRequests>(LEASE_CHANNELS);

const useLeases = create<{ leases?: ShownLease[] }>(() => ({}));

const isSame = (one: LeasableItem, other: LeasableItem): boolean => one.path === other.path && isSameHolder(one.holder, other.holder);

/** The name of a leased item, for use in a sentence. */
export const leasedName = ({ holder, path }: LeasableItem): string => (path === "" ? holder.name : nameOf(path));

function take(leases: ShownLease[]): void {
    const before = useLeases.getState().leases ?? [];
    for (const lease of leases) {
        const known = before.find((one) => isSame(one, lease));
        if (lease.isLost && known && !known.isLost) {
            tell(`The lease of ${leasedName(lease)} is lost. ${lease.problem}`, { failed: true });
        }
    }
    useLeases.setState({ leases });
}

const follow = createFollower(leaseRequests.watch, take);

/** The lease is undefined if Pelquin holds none. `isKnown` is false until the back end has reported its leases. */
export function useHeldLease(item: LeasableItem): { isKnown: boolean; lease?: ShownLease } {
    useEffect(follow, []);
    const leases = useLeases((state) => state.leases);
    return { isKnown: leases !== undefined, lease: leases?.find((one) => isSame(one, item)) };
}
