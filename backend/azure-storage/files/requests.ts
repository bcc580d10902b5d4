/*
 * Declares the requests about the shares of an account, and the channel that each one uses. The
 * channel table is type-checked against the interface, so a request and its channel must be
 * changed together.
 */
import type { Channels } from "../../../desktop/requests.ts";
import type { ShareFacts } from "./fileSharePort.ts";

export interface FileShareRequests {
    create: (account: string, share: string) => void;
    /** Removes the share with all its files and snapshots. */
    remove: (account: string, share: string) => void;
    facts: (account: string, share: string) => ShareFacts;
    /** In GiB. */
    setQuota: (account: string, share: string, quota: number) => void;
}

export const FILE_SHARE_CHANNELS = {
    create: "storage:shares:create",
    remove: "storage:shares:remove",
    facts: "storage:shares:facts",
    setQuota: "storage:shares:set-quota",
} as const satisfies Channels<FileShareRequests>;
