import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { StorageHolder } from "../storageItems.ts";
import type { ItemAccess } from "./accessList.ts";
import type { AclFailure, AclStep } from "./dataLakePort.ts";

/** A change of the access lists of a folder and of all below it. */
export interface AclChange {
    holder: StorageHolder;
    folder: string;
    steps: AclStep[];
}

export interface AclProgress {
    /** Lists that are as they should be. */
    changed: number;
    failed: number;
}

export interface AclOutcome extends AclProgress {
    /** The first of them. */
    failures: AclFailure[];
}

export interface LakeRequests {
    /** Whether folders and files have access lists there. */
    isDataLake: (holder: StorageHolder) => boolean;
    readAccess: (holder: StorageHolder, path: string) => ItemAccess;
    /** Refuses where the list has changed since it was read. */
    saveAccess: (holder: StorageHolder, path: string, read: ItemAccess, wanted: ItemAccess) => void;
    changeBelow: (change: AclChange) => Lasting<AclProgress, AclOutcome>;
    /** The same for those that failed, by their paths. */
    retryBelow: (change: AclChange, failed: string[]) => Lasting<AclProgress, AclOutcome>;
}

export const S8_CHANNELS = {
    isDataLake: "storage:lake:is-data-lake",
    readAccess: "storage:lake:read-access",
    saveAccess: "storage:lake:save-access",
    changeBelow: "storage:lake:change-below",
    retryBelow: "storage:lake:retry-below",
} as const satisfies Channels<LakeRequests>;
