import type { AclEntry, ItemAccess } from "./accessList.ts";
import type { FolderPort } from "./folderPort.ts";

/** A change of many lists: the first is done before the second, and `set` replaces whole lists. */
export type AclStep = { mode: "set" | "update" | "remove"; entries: AclEntry[] };

export interface AclFailure {
    path: string;
    message: string;
}

/** What a step has done since it was last told. */
export interface AclStepProgress {
    changed: number;
    failures: AclFailure[];
}

/** The operations on a Data Lake that we need. */
export interface DataLakePort extends FolderPort {
    /** Gives a file the name of another one, which goes, if that is still the one of this etag. */
    replace(fileSystem: string, from: string, to: string, etag: string, signal: AbortSignal): Promise<void>;
    /** What was deleted last under this path, a folder with all that was in it. */
    bringBack(fileSystem: string, path: string): Promise<void>;
    readAccess(fileSystem: string, path: string): Promise<ItemAccess>;
    /** Owners that aren't given stay: few may change them. */
    writeAccess(fileSystem: string, path: string, access: Pick<ItemAccess, "entries"> & Partial<ItemAccess>): Promise<void>;
    /** Changes the lists of an item and of all below it. What fails doesn't stop it. */
    changeAccessBelow(
        fileSystem: string,
        path: string,
        step: AclStep,
        signal: AbortSignal,
        onProgress: (progress: AclStepProgress) => void,
    ): Promise<void>;
}
