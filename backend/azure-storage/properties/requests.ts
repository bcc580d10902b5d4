import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { ContainerFacts } from "./containerFacts.ts";
import type { PropertyChanges } from "./propertyRules.ts";
import type { ReadAcl, ResourceAcl } from "./resourceAclPort.ts";
import type { Summary } from "./summary.ts";
import type { TierChange } from "./tierOps.ts";

/** Files and folders of a container; a folder stands for all that lies in it. */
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
    /** How many files were counted before, if they were. */
    expected?: number;
    changed: number;
    /** They were so already. */
    same: number;
    /** The first of them. */
    failures: ChangeFailure[];
    failed: number;
    /** Why it ended before its time. */
    why?: string;
}

export interface PropertyRequests {
    /** What the files have in common, while they are counted and at the end. */
    summarize: (items: ChosenItems) => Lasting<Summary, Summary>;
    /**
     * Begins to change them and answers the run's id. A file that was read before with another etag than its present one isn't
     * changed.
     */
    change: (items: ChosenItems, change: WantedChange, expected?: number, seen?: Record<string, string>) => string;
    cancel: (run: string) => void;
    /** Tries those that failed once more. */
    retry: (run: string) => void;
    forget: (run: string) => void;
    /** All runs, now and as they go on. */
    watch: () => Lasting<ChangeRun[]>;
    container: (account: string, container: string) => ContainerFacts;
    readAcl: (account: string, container: string) => ReadAcl;
    /** Writes it unless the list has changed since it was read. Answers the list as it is then. */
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
