import type { BlobServiceClient } from "@azure/storage-blob";
import type { PublicAccess } from "./resourceAclPort.ts";

/** What is worth knowing of a container, and of the account around it. */
export interface ContainerFacts {
    /** In milliseconds since 1970. */
    changed: number;
    publicAccess: PublicAccess;
    isLeased: boolean;
    /** Nothing in it can be deleted before its time. */
    isKept: boolean;
    metadata: Record<string, string>;
    account?: AccountFacts;
}

/** Missing where a signed address doesn't show them. */
export interface AccountFacts {
    /** As the service calls them: "StorageV2", "Standard_RAGRS". */
    kind?: string;
    replication?: string;
    isDataLake: boolean;
}

/** Asked for at a container, where a signed address of the container alone is enough. */
export async function accountFacts(client: BlobServiceClient, container: string): Promise<AccountFacts | undefined> {
    try {
        const { accountKind, skuName, isHierarchicalNamespaceEnabled } = await client.getContainerClient(container).getAccountInfo();
        return { kind: accountKind, replication: skuName, isDataLake: isHierarchicalNamespaceEnabled === true };
    } catch {
        return undefined;
    }
}

export async function containerFacts(client: BlobServiceClient, container: string): Promise<ContainerFacts> {
    const [properties, account] = await Promise.all([
        client.getContainerClient(container).getProperties(),
        accountFacts(client, container),
    ]);
    return {
        changed: properties.lastModified!.getTime(),
        publicAccess: properties.blobPublicAccess ?? "none",
        isLeased: properties.leaseStatus === "locked",
        isKept: properties.hasImmutabilityPolicy === true || properties.hasLegalHold === true,
        metadata: properties.metadata ?? {},
        account,
    };
}
