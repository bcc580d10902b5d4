/** What signed addresses can refer to, so that they can be changed or taken back later. */
export interface AccessPolicy {
    id: string;
    /** Exactly as the service has them, so that writing them back changes nothing. Nothing where there is no such limit. */
    startsOn?: string;
    expiresOn?: string;
    /** A letter for each, in the service's order. */
    permissions?: string;
}

/** Who may read without signing in: nobody, whoever knows a file's address, or everybody, with the list of all files. */
export type PublicAccess = "none" | "blob" | "container";

export interface ResourceAcl {
    publicAccess: PublicAccess;
    policies: AccessPolicy[];
}

/** An access list as it was read. */
export interface ReadAcl extends ResourceAcl {
    /** In milliseconds since 1970, whole seconds. */
    changed: number;
}

/** Access to one container as a whole. */
export interface ResourceAclPort {
    read(signal?: AbortSignal): Promise<ReadAcl>;
    /** Refuses where something has changed since the given moment. */
    write(acl: ResourceAcl, unchangedSince: number): Promise<void>;
}
