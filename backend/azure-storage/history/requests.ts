import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { StorageHolder } from "../storageItems.ts";
import type { ContentName, FileContent } from "./historyPort.ts";
import type { PolicyOutcome } from "./policy/policyWrite.ts";
import type { SoftDeletePolicy } from "./policy/softDeletePolicy.ts";
import type { PromoteRequest } from "./promote/promoteValidation.ts";

export interface HistoryRequests {
    /** All contents that the service has of a file, as they come. None means that there is no such file. */
    list: (holder: StorageHolder, path: string) => Lasting<FileContent[]>;
    /** Tells the share that is done. What the file holds until then stays as a version or a snapshot. */
    promote: (request: PromoteRequest) => Lasting<number>;
    /** Brings back all versions and snapshots that are deleted of the file. */
    undelete: (holder: StorageHolder, path: string) => void;
    /** Brings back a file that is deleted, with what it held last. */
    bringBack: (holder: StorageHolder, path: string) => Lasting<number>;
    makeSnapshot: (holder: StorageHolder, path: string) => void;
    /** A version or a snapshot. */
    remove: (holder: StorageHolder, path: string, content: ContentName) => void;
    /** From the beginning, as many bytes as are asked for. */
    read: (holder: StorageHolder, path: string, content: ContentName, most: number) => Lasting<never, Uint8Array>;
    /** Writes a content into a file of the user's, whole or not at all, and tells how many bytes are written. */
    save: (holder: StorageHolder, path: string, content: ContentName, file: string) => Lasting<number>;
    policy: (account: string) => SoftDeletePolicy;
    setPolicy: (account: string, known: SoftDeletePolicy, policy: SoftDeletePolicy) => PolicyOutcome;
}

export const AP_HISTORY_CHANNELS = {
    list: "storage:history:list",
    promote: "storage:history:promote",
    undelete: "storage:history:undelete",
    bringBack: "storage:history:bring-back",
    makeSnapshot: "storage:history:make-snapshot",
    remove: "storage:history:remove",
    read: "storage:history:read",
    save: "storage:history:save",
    policy: "storage:history:policy",
    setPolicy: "storage:history:set-policy",
} as const satisfies Channels<HistoryRequests>;
