import type { AclEntry, ItemAccess } from "./accessList.ts";
import type { FolderPort } from "./folderPort.ts";

/** A step of a change to many lists. The steps run one after another. `set` replaces complete lists. */
export type AclStep = { mode: "set" | "update" | "remove"; entries: AclEntry[] };

export interface AclFailure {
    path: string;
    message: string;
}

/** The progress of a step since the last report. */
export interface AclStepProgress {
    changed: number;
    failures: AclFailure[];
}

/** The operations on a Data Lake that we need. */
export interface DataLakePort extends FolderPort {
    /** Moves a file over another one, which is replaced if it still has this etag. */
    replace(fileSystem: string, from: string, to: string, etag: string, signal: AbortSignal): Promise<void>;
    /** Restores what was last deleted at this path. A folder is restored with its content. */
    bringBack(fileSystem: string, path: string): Promise<void>;
    readAccess(fileSystem: string, path: string): Promise<ItemAccess>;
    /** An owner that isn't given stays, since few users may change it. */
    writeAccess(fileSystem: string, path: string, access: Pick<ItemAccess, "entries"> & Partial<ItemAccess>): Promise<void>;
    /** Changes the access lists of an item and of everything in it. Continues if single items fail. */
    changeAccessBelow(
        fileSystem: string,
        path: string,
        step: AclStep,
        signal: AbortSignal,
        onProgress: (progress: AclStepProgress) => void,
    ): Promise<void>;
}
