import type { DiskCopyOrder, DiskDownloadOrder, DiskUploadOrder } from "../../azure-disks/diskOrders.ts";
import type { UploadOptions } from "../upload-options/blobTypesPort.ts";
import type { StorageHolder, StorageItem } from "../storageItems.ts";

/** Everything that a transfer needs to continue after a restart. Contains no secrets. */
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
    /** The full local paths of files and folders. */
    from: string[];
    to: StorageHolder;
    /** The target folder. */
    folder: string;
    options: UploadOptions;
}

export interface DownloadOrder {
    kind: "download";
    from: StorageHolder;
    items: Pick<StorageItem, "kind" | "path">[];
    /** The full local path of the target folder. */
    to: string;
    ifThere: IfThere;
    looked?: number;
}

export interface DeleteOrder {
    kind: "delete";
    from: StorageHolder;
    items: Pick<StorageItem, "kind" | "path" | "etag">[];
    /**
     * The time at which the files were counted, before the user was asked. In milliseconds since 1970. Files that were created later aren't
     * deleted at first.
     */
    looked?: number;
}

export interface CopyOrder {
    kind: "copy";
    from: StorageHolder;
    to: StorageHolder;
    items: CopiedItem[];
    ifThere: IfThere;
    /**
     * The time at which existing files were looked for, before the user was asked. In milliseconds since 1970. Files that were created
     * later aren't replaced without asking.
     */
    looked?: number;
}

/** Full paths. The paths of folders end with a slash. */
export interface CopiedItem {
    path: string;
    to: string;
}

export interface TableCopyOrder {
    kind: "copyTable";
    from: TablePlace;
    to: TablePlace;
    /** What happens to existing entities with the same keys. */
    ifThere: Exclude<IfThere, "ask">;
}

export interface TablePlace {
    /** The id of the saved account. */
    account: string;
    table: string;
}

/** What happens if a file already exists. With "ask", the user is asked about all of them together at the end. */
export type IfThere = "ask" | "replace" | "skip";

/**
 * "counting" finds the items. "asks" has done everything that was possible without the user. "stopping" removes unfinished files, after
 * which the transfer leaves the list. "stuck" can't continue after a restart and can only be removed from the list.
 */
export type TransferState = "counting" | "running" | "paused" | "asks" | "done" | "failed" | "stopping" | "stuck";

/** The state of a transfer for the window. */
export interface Transfer {
    id: string;
    kind: TransferOrder["kind"];
    /** "scans", "price list.xlsx", "3 items". */
    title: string;
    /** The target: a local folder, or a container and a folder. */
    target: string;
    /** The place where it deletes items. */
    deletesFrom?: StorageHolder;
    state: TransferState;
    files: Record<"all" | "done" | "failed" | "skipped" | "there", number>;
    /** For a table, the number of entities. */
    bytes: Record<"all" | "done", number>;
    /** In bytes per second, or files per second if bytes don't matter. */
    speed: number;
    /** Why it isn't making progress. */
    why?: string;
    /** In milliseconds since 1970. */
    began: number;
}

/** The failure of a single item. */
export interface FailedItem {
    path: string;
    why: string;
}
