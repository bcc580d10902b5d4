import type { StorageHolder } from "../storageItems.ts";

/** What a signed address gives access to: a file, a folder, a complete container or share, or the complete account. */
export interface SasTarget {
    /** The id of the saved account. */
    account: string;
    holder?: Pick<StorageHolder, "kind" | "name">;
    /** As elsewhere, the path of a folder ends with a slash. */
    path?: string;
}

export interface SasTerms {
    /** The service's letters. Missing if the stored policy contains them. */
    permissions?: string;
    /** In milliseconds since 1970. Missing if the stored policy contains it. */
    expiresOn?: number;
    /** The id of a stored policy of the container. */
    policy?: string;
}

export interface SasPort {
    /** Returns the full address. It is as good as a password. */
    sign(target: SasTarget, terms: SasTerms): Promise<string>;
}
