import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { ContainerFacts } from "./containerFacts.ts";
import type { PropertyChanges } from "./propertyRules.ts";
import type { ReadAcl, ResourceAcl } from "./resourceAclPort.ts";
import type { Summary } from "./summary.ts";
import type { TierChange } from "./tierOps.ts";

/** Files and folders of a container. A folder includes everything in it. */
export interface ChosenItems {
    /** The id of the saved account. */
    account: string;
    container: string;
    paths: string[];
}

export interface WantedChange {
    properties?: PropertyChanges;
    tier?: TierChange;
}

export interface ChangeFailure {
    path: string;
    message: string;
}

/** A change of many files, from its start until the user has seen its end. */
export interface ChangeRun {
    id: string;
    items: ChosenItems;
    change: WantedChange;
    state: "running" | "done" | "cancelled" | "failed";
    /** The number of files, if they were counted before. */
    expected?: number;
    changed: number;
    /** The number of files that needed no change. */
    same: number;
    /** The first failures. */
    failures: ChangeFailure[];
    failed: number;
    /** Why it ended early. */
    why?: string;
}

export interface PropertyRequests {
    /** Sends what the files have in common while they are being counted, and at the end. */
    summarize: (items: ChosenItems) => Lasting<Summary, Summary>;
    /** Starts to change the files and returns the run's id. A file isn't changed if its etag differs from the one in `seen`. */
    change: (items: ChosenItems, change: WantedChange, expected?: number, seen?: Record<string, string>) => string;
    cancel: (run: string) => void;
    /** Tries the failed files again, and also those that an attempt that ended early hasn't tried. */
    retry: (run: string) => void;
    forget: (run: string) => void;
    /** Sends all runs, now and as they continue. */
    watch: () => Lasting<ChangeRun[]>;
    container: (account: string, container: string) => ContainerFacts;
    readAcl: (account: string, container: string) => ReadAcl;
    /** Writes the list unless it has changed since it was read. Returns the new list. */
    writeAcl: (account: string, container: string, read: ReadAcl, wanted: ResourceAcl) => ReadAcl;
}

export const PROPERTY_CHANNELS = {
    summarize: "storage:properties:summarize",
    change: "storage:properties:change",
    cancel: "storage:properties:cancel",
    retry: "storage:properties:retry",
    forget: "storage:properties:forget",
    watch: "storage:properties:watch",
    container: "storage:properties:container",
    readAcl: "storage:properties:read-acl",
    writeAcl: "storage:properties:write-acl",
} as const satisfies Channels<PropertyRequests>;
