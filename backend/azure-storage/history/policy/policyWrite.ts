import { storageError, StorageRefusal } from "../../storageErrors.ts";
import { longestKeeping, POLICY_CHANGED, type PolicyPort, type SoftDeletePolicy } from "./softDeletePolicy.ts";

export { POLICY_CHANGED } from "./softDeletePolicy.ts";

/** How a write ended; with the marker nothing was written. */
export type PolicyOutcome = { is: "written" } | { is: typeof POLICY_CHANGED; now: SoftDeletePolicy };

/** The service would write over anything, so what it has is compared with what the user knew. */
export async function writeSoftDeletePolicy(
    port: PolicyPort,
    account: string,
    known: SoftDeletePolicy,
    { days }: SoftDeletePolicy,
): Promise<PolicyOutcome> {
    if (days !== undefined && !(Number.isInteger(days) && days >= 1 && days <= longestKeeping)) {
        throw new StorageRefusal(
            storageError("unsupported", `Deleted items can be kept for 1 to ${longestKeeping} whole days, and not for ${days}.`),
        );
    }
    const now = await port.read(account);
    if (now.days !== known.days) {
        return { is: POLICY_CHANGED, now };
    }
    await port.write(account, { days });
    return { is: "written" };
}
