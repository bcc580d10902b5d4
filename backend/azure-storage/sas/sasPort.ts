import type { StorageHolder } from "../storageItems.ts";

/** What a signed address leads to: a file, a folder, all of a container or a share, or the whole account. */
export interface SasTarget {
    /** The id of the saved account. */
    account: string;
    holder?: Pick<StorageHolder, "kind" | "name">;
    /** As everywhere: that of a folder ends with a slash. */
    path?: string;
}

export interface SasTerms {
    /** The service's letters. Missing where the stored policy says it. */
    permissions?: string;
    /** In milliseconds since 1970. Missing where the stored policy says it. */
    expiresOn?: number;
    /** The id of a stored policy of the container. */
    policy?: string;
}

export interface SasPort {
    /** The whole address. It is as good as a password. */
    sign(target: SasTarget, terms: SasTerms): Promise<string>;
}
