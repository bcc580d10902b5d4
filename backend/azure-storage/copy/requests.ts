import type { Channels, Lasting } from "../../../desktop/requests.ts";
import type { StorageHolder } from "../storageItems.ts";
import type { CopiedItem, TablePlace } from "../transfers/transferManagerTypes.ts";

/** What was copied last, and waits to be pasted. */
export type StorageClip = { kind: "items"; from: StorageHolder; paths: string[] } | ({ kind: "table" } & TablePlace);

/** What a copy will be. */
export interface CopyPlan {
    from: StorageHolder;
    /** Nothing that is there already has one of these names, where a file goes beside its original. */
    items: CopiedItem[];
    files: number;
    bytes: number;
    /** Files whose names are taken there, and the first ones of them. */
    there: number;
    firstThere: string[];
    /** They can't be read. */
    archived: number;
    /** Names that the target can't have. */
    unfit: number;
    firstUnfit: string[];
    /** Whether all bytes go through this computer, since the service can't copy by itself. */
    isThroughHere: boolean;
}

export interface CopyRequests {
    copy: (clip: StorageClip) => void;
    copied: () => StorageClip | undefined;
    /** Looks at what was copied and where it shall go, and tells how many files it has found. */
    plan: (to: StorageHolder, folder: string) => Lasting<number, CopyPlan | undefined>;
    isTableThere: (place: TablePlace) => boolean;
}

export const COPY_CHANNELS = {
    copy: "storage:copy:copy",
    copied: "storage:copy:copied",
    plan: "storage:copy:plan",
    isTableThere: "storage:copy:is-table-there",
} as const satisfies Channels<CopyRequests>;
