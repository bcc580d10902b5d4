/** A stored policy that signed addresses can refer to, so that they can be changed or revoked later. */
export interface AccessPolicy {
    id: string;
    /** Exactly as the service stores it, so that writing it back changes nothing. Missing if there is no such limit. */
    startsOn?: string;
    expiresOn?: string;
    /** A letter for each permission, in the order of the service. */
    permissions?: string;
}

/** Who may read without signing in: nobody, anyone who knows a file's address, or everyone, including the list of all files. */
export type PublicAccess = "none" | "blob" | "container";

export interface ResourceAcl {
    publicAccess: PublicAccess;
    policies: AccessPolicy[];
}

/** An access list as it was read. */
export interface ReadAcl extends ResourceAcl {
    /** In milliseconds since 1970, rounded to a second by the service. */
    changed: number;
}

/** The access settings of a complete container. */
export interface ResourceAclPort {
    read(signal?: AbortSignal): Promise<ReadAcl>;
    /** Refuses if something has changed since the given time. */
    write(acl: ResourceAcl, unchangedSince: number): Promise<void>;
}
