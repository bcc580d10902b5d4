import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { StorageHolder } from "../storageItems.ts";
import type { ContentName, FileContent } from "./historyPort.ts";
import type { PolicyOutcome } from "./policy/policyWrite.ts";
import type { SoftDeletePolicy } from "./policy/softDeletePolicy.ts";
import type { PromoteRequest } from "./promote/promoteValidation.ts";

export interface HistoryRequests {
    /** Sends all contents that the service has of a file, as they are found. If there are none, the file doesn't exist. */
    list: (holder: StorageHolder, path: string) => Lasting<FileContent[]>;
    /** Sends the share that is done. The current content is preserved as a version or a snapshot. */
    promote: (request: PromoteRequest) => Lasting<number>;
    /** Restores all deleted versions and snapshots of the file. */
    undelete: (holder: StorageHolder, path: string) => void;
    /** Sends the paths of all deleted files in a folder and its subfolders. Not for Data Lakes, which restore a folder with its content. */
    deletedIn: (holder: StorageHolder, folder: string) => Lasting<string[]>;
    /** Restores a deleted file with its last content. */
    bringBack: (holder: StorageHolder, path: string) => Lasting<number>;
    makeSnapshot: (holder: StorageHolder, path: string) => void;
    /** Removes a version or a snapshot. */
    remove: (holder: StorageHolder, path: string, content: ContentName) => void;
    /** Returns the first bytes of a content, at most the given number. */
    read: (holder: StorageHolder, path: string, content: ContentName, most: number) => Lasting<never, Uint8Array>;
    /** Saves a content to a local file, completely or not at all, and sends the number of bytes written. */
    save: (holder: StorageHolder, path: string, content: ContentName, file: string) => Lasting<number>;
    policy: (account: string) => SoftDeletePolicy;
    setPolicy: (account: string, known: SoftDeletePolicy, policy: SoftDeletePolicy) => PolicyOutcome;
}

export const AP_HISTORY_CHANNELS = {
    list: "storage:history:list",
    promote: "storage:history:promote",
    undelete: "storage:history:undelete",
    deletedIn: "storage:history:deleted-in",
    bringBack: "storage:history:bring-back",
    makeSnapshot: "storage:history:make-snapshot",
    remove: "storage:history:remove",
    read: "storage:history:read",
    save: "storage:history:save",
    policy: "storage:history:policy",
    setPolicy: "storage:history:set-policy",
} as const satisfies Channels<HistoryRequests>;
