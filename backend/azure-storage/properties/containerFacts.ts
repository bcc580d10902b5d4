import type { BlobServiceClient, ContainerClient, ContainerGetPropertiesResponse } from "@azure/storage-blob";
import type { PublicAccess } from "./resourceAclPort.ts";

/** The properties of a container and its account that the window shows. */
export interface ContainerFacts {
    /** In milliseconds since 1970. */
    changed: number;
    publicAccess: PublicAccess;
    isLeased: boolean;
    /** Whether a policy or a legal hold prevents deletions. */
    isKept: boolean;
    metadata: Record<string, string>;
    account?: AccountFacts;
}

/** Missing if a signed address doesn't give access to them. */
export interface AccountFacts {
    /** The names that the service uses: "StorageV2", "Standard_RAGRS". */
    kind?: string;
    replication?: string;
    isDataLake: boolean;
}

/** Reads them through a container, since this also works with a signed address for the container only. */
export async function accountFacts(client: BlobServiceClient, container: string): Promise<AccountFacts | undefined> {
    try {
        const { accountKind, skuName, isHierarchicalNamespaceEnabled } = await client.getContainerClient(container).getAccountInfo();
        return { kind: accountKind, replication: skuName, isDataLake: isHierarchicalNamespaceEnabled === true };
    } catch (error) {
        if ((error as { statusCode?: number }).statusCode === undefined) {
            // The service wasn't reached.
            throw error;
        }
        return undefined;
    }
}

const isKeptBy = ({ hasImmutabilityPolicy, hasLegalHold }: ContainerGetPropertiesResponse): boolean =>
    hasImmutabilityPolicy === true || hasLegalHold === true;

/** Whether a policy or a legal hold prevents deletions in a container. Some signatures can't see that. */
export const isKept = (container: ContainerClient): Promise<boolean> => container.getProperties().then(isKeptBy, () => false);

export async function containerFacts(client: BlobServiceClient, container: string): Promise<ContainerFacts> {
    const [properties, account] = await Promise.all([
        client.getContainerClient(container).getProperties(),
        accountFacts(client, container),
    ]);
    return {
        changed: properties.lastModified!.getTime(),
        publicAccess: properties.blobPublicAccess ?? "none",
        isLeased: properties.leaseStatus === "locked",
        isKept: isKeptBy(properties),
        metadata: properties.metadata ?? {},
        account,
    };
}
