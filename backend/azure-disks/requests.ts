import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { DiskCopyApproval } from "../copyPolicy.ts";
import type { AzureDiskReference } from "../diskReference.ts";
import type { Disk, Region, Subscription } from "./diskPort.ts";

/** Where a new disk can be created. */
export interface DiskPlaces {
    regions: Region[];
    groups: string[];
}

/** What would be copied, or why nothing can be. */
export type DiskCopyPlan = { refusal: string } | { approval: DiskCopyApproval; lines: string[] };

export interface LocalVhd {
    /** The size of the file in bytes, including its footer. */
    size: number;
}

/** The first argument is the id of a sign-in. */
export interface DiskRequests {
    subscriptions: (signIn: string) => Lasting<never, Subscription[]>;
    /** Sends the disks and snapshots of a subscription as they are found. */
    list: (signIn: string, subscription: string) => Lasting<Disk[]>;
    places: (signIn: string, subscription: string) => Lasting<never, DiskPlaces>;
    planCopy: (signIn: string, source: AzureDiskReference, region: string) => Lasting<never, DiskCopyPlan>;
    /** Returns why the disk can't be downloaded, or nothing. */
    downloadProblem: (signIn: string, source: AzureDiskReference) => Lasting<never, string | undefined>;
    /** Refuses a file that Azure would only refuse after hours. */
    checkVhd: (path: string) => LocalVhd;
}

export const DISK_CHANNELS = {
    subscriptions: "storage:disks:subscriptions",
    list: "storage:disks:list",
    places: "storage:disks:places",
    planCopy: "storage:disks:plan-copy",
    downloadProblem: "storage:disks:download-problem",
    checkVhd: "storage:disks:check-vhd",
} as const satisfies Channels<DiskRequests>;
