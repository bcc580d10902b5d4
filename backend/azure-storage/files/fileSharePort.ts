import type { FolderPort } from "../hns/folderPort.ts";

/** What is worth knowing of a share. */
export interface ShareFacts {
    /** The most that it may hold, in GiB. */
    quota: number;
    /** In bytes, as the service has last counted. */
    used: number;
    tier?: string;
    /** In milliseconds since 1970. */
    changed: number;
    metadata: Record<string, string>;
}

/** The operations on file shares that we need. There is no list of all below a folder. */
export interface FileSharePort extends Omit<FolderPort, "all"> {
    createShare(share: string): Promise<void>;
    /** With all that is in it, and its snapshots. */
    removeShare(share: string): Promise<void>;
    shareFacts(share: string): Promise<ShareFacts>;
    setQuota(share: string, quota: number): Promise<void>;
}
