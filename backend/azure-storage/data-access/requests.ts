import type { Channels, Lasting } from "../../../desktop/requests.ts";

export interface KeyAccessRequests {
    /** Why an account that somebody has signed in to can't be reached by its key; nothing where it can. */
    problem: (account: string) => Lasting<never, string | undefined>;
    /** Reads the account's key and goes in by it from now on. */
    use: (account: string) => Lasting<never, void>;
}

export const KEY_ACCESS_CHANNELS = {
    problem: "storage:key-access:problem",
    use: "storage:key-access:use",
} as const satisfies Channels<KeyAccessRequests>;
