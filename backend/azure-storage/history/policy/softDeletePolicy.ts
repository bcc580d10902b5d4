/** For how many days an account keeps deleted files, versions and snapshots: 1 to 365. Missing where it keeps none. */
export interface SoftDeletePolicy {
    days?: number;
}

export const longestKeeping = 365;

/** Tells, in place of an answer, that somebody else has changed the policy since it was read. */
export const POLICY_CHANGED = "policyChanged";

export interface PolicyPort {
    read(account: string): Promise<SoftDeletePolicy>;
    write(account: string, policy: SoftDeletePolicy): Promise<void>;
}
