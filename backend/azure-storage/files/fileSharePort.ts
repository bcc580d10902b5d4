import type { FolderPort } from "../hns/folderPort.ts";

/** The properties of a share that the window shows. */
export interface ShareFacts {
    /** The maximum size in GiB. */
    quota: number;
    /** In bytes, as last counted by the service. */
    used: number;
    tier?: string;
    /** In milliseconds since 1970. */
    changed: number;
    metadata: Record<string, string>;
}

/** The operations on file shares that we need. The service can't list everything in a folder at once. */
export interface FileSharePort extends Omit<FolderPort, "all"> {
    createShare(share: string): Promise<void>;
    /** Removes the share with all its files and snapshots. */
    removeShare(share: string): Promise<void>;
    shareFacts(share: string): Promise<ShareFacts>;
    setQuota(share: string, quota: number): Promise<void>;
}
