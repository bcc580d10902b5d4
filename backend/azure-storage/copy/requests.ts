import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { StorageHolder } from "../storageItems.ts";
import type { CopiedItem, TablePlace } from "../transfers/transferManagerTypes.ts";

/** What was copied last and can be pasted. */
export type StorageClip = { kind: "items"; from: StorageHolder; paths: string[] } | ({ kind: "table" } & TablePlace);

/** What a copy would do. */
export interface CopyPlan {
    from: StorageHolder;
    /** Files that are copied next to their originals have new names, which aren't in use yet. */
    items: CopiedItem[];
    files: number;
    bytes: number;
    /** The number of files whose names already exist there, and the first of them. */
    there: number;
    firstThere: string[];
    /** The number of files that are archived and can't be read. */
    archived: number;
    /** The number of files whose names aren't allowed in the target. */
    unfit: number;
    firstUnfit: string[];
    /** Whether all files go through this computer, since the service can't copy them by itself. */
    isThroughHere: boolean;
}

export interface CopyRequests {
    copy: (clip: StorageClip) => void;
    copied: () => StorageClip | undefined;
    /** Checks what would be copied to this place, and sends the number of files found so far. */
    plan: (to: StorageHolder, folder: string) => Lasting<number, CopyPlan | undefined>;
    isTableThere: (place: TablePlace) => boolean;
}

export const COPY_CHANNELS = {
    copy: "storage:copy:copy",
    copied: "storage:copy:copied",
    plan: "storage:copy:plan",
    isTableThere: "storage:copy:is-table-there",
} as const satisfies Channels<CopyRequests>;
