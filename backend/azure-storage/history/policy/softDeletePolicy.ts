/** How many days an account keeps deleted files, versions and snapshots: 1 to 365. Missing if it doesn't keep them. */
export interface SoftDeletePolicy {
    days?: number;
}

export const longestKeeping = 365;

/** Returned if someone else has changed the policy since it was read. */
export const POLICY_CHANGED = "policyChanged";

export interface PolicyPort {
    read(account: string): Promise<SoftDeletePolicy>;
    write(account: string, policy: SoftDeletePolicy): Promise<void>;
}
