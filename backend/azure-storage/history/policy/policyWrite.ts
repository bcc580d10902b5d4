import { storageError, StorageRefusal } from "../../storageErrors.ts";
import { longestKeeping, POLICY_CHANGED, type PolicyPort, type SoftDeletePolicy } from "./softDeletePolicy.ts";

export { POLICY_CHANGED } from "./softDeletePolicy.ts";

/** The result of a write. If the policy had changed, nothing was written. */
export type PolicyOutcome = { is: "written" } | { is: typeof POLICY_CHANGED; now: SoftDeletePolicy };

/** The service would overwrite anything, so the current policy is first compared with the one that the user saw. */
export async function writeSoftDeletePolicy(
    port: PolicyPort,
    account: string,
    known: SoftDeletePolicy,
    { days }: SoftDeletePolicy,
): Promise<PolicyOutcome> {
    if (days !== undefined && !(Number.isInteger(days) && days >= 1 && days <= longestKeeping)) {
        throw new StorageRefusal(
            storageError("unsupported", `Deleted items can be kept for 1 to ${longestKeeping} whole days, not for ${days}.`),
        );
    }
    const now = await port.read(account);
    if (now.days !== known.days) {
        return { is: POLICY_CHANGED, now };
    }
    await port.write(account, { days });
    return { is: "written" };
}
