import type { DiskCopyOrder, DiskDownloadOrder, DiskUploadOrder } from "../../azure-disks/diskOrders.ts";
import type { UploadOptions } from "../upload-options/blobTypesPort.ts";
import type { StorageHolder, StorageItem } from "../storageItems.ts";

/** What is wanted: all that a transfer needs to go on after a restart. It holds no secret. */
export type TransferOrder =
    | UploadOrder
    | DownloadOrder
    | DeleteOrder
    | CopyOrder
    | TableCopyOrder
    | DiskCopyOrder
    | DiskDownloadOrder
    | DiskUploadOrder;

export interface UploadOrder {
    kind: "upload";
    /** Whole local paths of files and folders. */
    from: string[];
    to: StorageHolder;
    /** The folder that they go into. */
    folder: string;
    options: UploadOptions;
}

export interface DownloadOrder {
    kind: "download";
    from: StorageHolder;
    items: Pick<StorageItem, "kind" | "path">[];
    /** The whole local path of the folder that they go into. */
    to: string;
    ifThere: IfThere;
    looked?: number;
}

export interface DeleteOrder {
    kind: "delete";
    from: StorageHolder;
    items: Pick<StorageItem, "kind" | "path" | "etag">[];
    /** When it was looked how much there is, before the user was asked (in milliseconds since 1970). What came later stays at first. */
    looked?: number;
}

export interface CopyOrder {
    kind: "copy";
    from: StorageHolder;
    to: StorageHolder;
    items: CopiedItem[];
    ifThere: IfThere;
    /** When it was looked which names are taken, before the user was asked (in milliseconds since 1970). What came later isn't replaced unasked. */
    looked?: number;
}

/** Whole paths. Those of folders end with a slash. */
export interface CopiedItem {
    path: string;
    to: string;
}

export interface TableCopyOrder {
    kind: "copyTable";
    from: TablePlace;
    to: TablePlace;
    /** What happens to entities whose keys are taken. */
    ifThere: Exclude<IfThere, "ask">;
}

export interface TablePlace {
    /** The id of the saved account. */
    account: string;
    table: string;
}

/** What happens where a file of the name is already. "ask" leaves it for the end, when the user is asked about all of them at once. */
export type IfThere = "ask" | "replace" | "skip";

/**
 * "counting" looks for what there is to do. "asks" has done all that could be done without the user. "stopping" removes what isn't
 * whole, and then leaves the list. "stuck" can't go on after a restart; it can only be taken out of the list.
 */
export type TransferState = "counting" | "running" | "paused" | "asks" | "done" | "failed" | "stopping" | "stuck";

/** How a transfer stands, as the window shows it. */
export interface Transfer {
    id: string;
    kind: TransferOrder["kind"];
    /** "scans", "price list.xlsx", "3 items". */
    title: string;
    /** What it leads to: a folder here, or a container and its folder. */
    target: string;
    state: TransferState;
    files: Record<"all" | "done" | "failed" | "skipped" | "there", number>;
    /** Of a table its entities. */
    bytes: Record<"all" | "done", number>;
    /** Bytes in a second, or files where bytes don't count. */
    speed: number;
    /** Why it stands still. */
    why?: string;
    /** In milliseconds since 1970. */
    began: number;
}

/** What went wrong with a single item. */
export interface FailedItem {
    path: string;
    why: string;
}
