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

/** A change that the back end makes by itself, whatever becomes of the window. */
export interface AclRun extends AclOutcome {
    id: string;
    change: AclChange;
    /** What it tries again, by the paths. */
    failedBefore?: string[];
    state: "running" | "done" | "cancelled" | "failed";
    why?: string;
}

export interface LakeRequests {
    /** Whether folders and files have access lists there. */
    isDataLake: (holder: StorageHolder) => boolean;
    readAccess: (holder: StorageHolder, path: string) => ItemAccess;
    /** Refuses where the list has changed since it was read. */
    saveAccess: (holder: StorageHolder, path: string, read: ItemAccess, wanted: ItemAccess) => void;
    /** It ends with whoever asks for it. */
    changeBelow: (change: AclChange) => Lasting<AclProgress, AclOutcome>;
    /** Begins one that goes on by itself, or tries again those that failed, by their paths. Answers its id. */
    startBelow: (change: AclChange, failed?: string[]) => string;
    watchBelow: () => Lasting<AclRun[]>;
    cancelBelow: (id: string) => void;
    /** Nobody has to be told of it any more. */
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
