import type { BlobItem } from "@azure/storage-blob";
import type { StorageClients } from "../storageClients.ts";
import type { FileContent, HistoryPort } from "./historyPort.ts";

const pageSize = 1000;

/** What the service says of an archived file that is being read back: "rehydrate-pending-to-hot". */
const comingTierOf = (status: string): string => status.replace(/^rehydrate-pending-to-(.)/, (_, letter: string) => letter.toUpperCase());

function leaseOf({ leaseState, leaseDuration }: BlobItem["properties"]): FileContent["lease"] {
    return leaseState === "leased" || leaseState === "breaking"
        ? { state: leaseState, isEndless: leaseDuration === "infinite" }
        : undefined;
}

function contentOf({ snapshot, versionId, isCurrentVersion, deleted, properties }: BlobItem): FileContent {
    const { lastModified, contentLength = 0, etag, contentType, accessTier, archiveStatus, remainingRetentionDays } = properties;
    const isCurrent = isCurrentVersion ?? (!snapshot && !versionId && !deleted);
    const lease = isCurrent ? leaseOf(properties) : undefined;
    return {
        ...(snapshot ? { snapshot } : versionId && { version: versionId }),
        isCurrent,
        written: snapshot || versionId ? Date.parse(snapshot || versionId!) : lastModified.getTime(),
        size: contentLength,
        etag,
        ...(contentType && { contentType }),
        ...(accessTier && { tier: accessTier }),
        ...(archiveStatus && { comingTier: comingTierOf(archiveStatus) }),
        ...(deleted && { deleted: { ...(remainingRetentionDays !== undefined && { daysLeft: remainingRetentionDays }) } }),
        ...(lease && { lease }),
    };
}

export const createSdkHistoryPort = (clients: StorageClients): HistoryPort => ({
    async *list({ account, name }, path, abortSignal) {
        const container = (await clients.blob(account)).getContainerClient(name);
        const pages = container
            .listBlobsFlat({ prefix: path, includeVersions: true, includeSnapshots: true, includeDeleted: true, abortSignal })
            .byPage({ maxPageSize: pageSize });
        for await (const { segment } of pages) {
            const own = segment.blobItems.filter((item) => item.name === path);
            yield own.map(contentOf);
            // Longer names with the same beginning come behind.
            if (own.length < segment.blobItems.length) {
                return;
            }
        }
    },
});
