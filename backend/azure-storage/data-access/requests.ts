import type { Channels, Lasting } from "../../../desktop/requests.ts";

export interface KeyAccessRequests {
    /** Returns why an account with a sign-in can't be accessed with its key, or nothing if it can. */
    problem: (account: string) => Lasting<never, string | undefined>;
    /** Reads the account's key and uses it from now on. */
    use: (account: string) => Lasting<never, void>;
}

export const KEY_ACCESS_CHANNELS = {
    problem: "storage:key-access:problem",
    use: "storage:key-access:use",
} as const satisfies Channels<KeyAccessRequests>;
