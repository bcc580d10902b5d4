import type { Channels, Lasting } from "../../desktop/requests.ts";
import type { DiskCopyApproval } from "../copyPolicy.ts";
import type { AzureDiskReference } from "../diskReference.ts";
import type { Disk, Region, Subscription } from "./diskPort.ts";

/** Where a new disk can be. */
export interface DiskPlaces {
    regions: Region[];
    groups: string[];
}

/** What a copy would be, or why there can't be one. */
export type DiskCopyPlan = { refusal: string } | { approval: DiskCopyApproval; lines: string[] };

export interface LocalVhd {
    /** Of the file, in bytes, its footer included. */
    size: number;
}

/** The first argument is the id of a sign-in. */
export interface DiskRequests {
    subscriptions: (signIn: string) => Lasting<never, Subscription[]>;
    /** The disks and snapshots of a subscription, as they are found. */
    list: (signIn: string, subscription: string) => Lasting<Disk[]>;
    places: (signIn: string, subscription: string) => Lasting<never, DiskPlaces>;
    planCopy: (signIn: string, source: AzureDiskReference, region: string) => Lasting<never, DiskCopyPlan>;
    /** Why the disk can't be downloaded, if so. */
    downloadProblem: (signIn: string, source: AzureDiskReference) => Lasting<never, string | undefined>;
    /** Refuses a file that Azure would refuse after hours. */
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
