import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { StorageHolder } from "../storageItems.ts";
import type { ItemAccess } from "./accessList.ts";
import type { AclFailure, AclStep } from "./dataLakePort.ts";

/** A change of the access lists of a folder and of everything in it. */
export interface AclChange {
    holder: StorageHolder;
    folder: string;
    steps: AclStep[];
}

export interface AclProgress {
    /** The number of lists that are done. */
    changed: number;
    failed: number;
}

export interface AclOutcome extends AclProgress {
    /** The first failures. */
    failures: AclFailure[];
}

/** A change that continues in the back end when the window is closed. */
export interface AclRun extends AclOutcome {
    id: string;
    change: AclChange;
    /** The paths that this run retries. */
    failedBefore?: string[];
    state: "running" | "done" | "cancelled" | "failed";
    why?: string;
}

export interface LakeRequests {
    /** Whether folders and files have access lists there. */
    isDataLake: (holder: StorageHolder) => boolean;
    readAccess: (holder: StorageHolder, path: string) => ItemAccess;
    /** Refuses if the list has changed since it was read. */
    saveAccess: (holder: StorageHolder, path: string, read: ItemAccess, wanted: ItemAccess) => void;
    /** Ends when the caller's window is closed. */
    changeBelow: (change: AclChange) => Lasting<AclProgress, AclOutcome>;
    /** Starts a change that continues by itself, or retries the given paths that failed. Returns its id. */
    startBelow: (change: AclChange, failed?: string[]) => string;
    watchBelow: () => Lasting<AclRun[]>;
    cancelBelow: (id: string) => void;
    /** Removes a finished change from the list. */
    forgetBelow: (id: string) => void;
}

export const S8_CHANNELS = {
    isDataLake: "storage:lake:is-data-lake",
    readAccess: "storage:lake:read-access",
    saveAccess: "storage:lake:save-access",
    changeBelow: "storage:lake:change-below",
    startBelow: "storage:lake:start-below",
    watchBelow: "storage:lake:watch-below",
    cancelBelow: "storage:lake:cancel-below",
    forgetBelow: "storage:lake:forget-below",
} as const satisfies Channels<LakeRequests>;
