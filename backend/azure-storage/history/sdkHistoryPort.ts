/*
 * Implements the file history for blobs with the Azure SDK. Listings pass through pagesOf, which
 * finds out how much detail the service allows, and contentOf, which turns each item into a plain
 * content. The other methods address their blob through blobOf, where a version or a snapshot
 * selects an old content and neither selects the current one. Promoting starts a copy on the
 * service and then polls the file until that copy has ended.
 */
import { setTimeout as wait } from "node:timers/promises";
import type {
    BlobClient,
    BlobGetPropertiesResponse,
    BlobItem,
    ContainerClient,
    ContainerListBlobFlatSegmentResponse,
    ContainerListBlobsOptions,
    RestError,
} from "@azure/storage-blob";
import { leaseIn } from "../leases/sdkLeasePort.ts";
import { wasRepeated } from "../lostAnswers.ts";
import { plainProperties, tagsOf } from "../sdkBlobPort.ts";
import type { StorageClients } from "../storageClients.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { checkPath, type StorageHolder } from "../storageItems.ts";
import type { ContentName, FileContent, HistoryPort } from "./historyPort.ts";

const pageSize = 1000;
/** Between two polls of a copy's progress, in milliseconds. */
const interval = 500;
/** How often an interrupted download is continued. */
const maxRetryRequests = 5;

function contentOf({ snapshot, versionId, isCurrentVersion, deleted, properties }: BlobItem): FileContent {
    const { size = 0, changed = 0, etag = "", contentType, tier, comingTier } = plainProperties(properties);
    // Without versions, the service doesn't say which content is current. Then it is the item that
    // is neither a snapshot nor a version nor deleted.
    const isCurrent = isCurrentVersion ?? (!snapshot && !versionId && !deleted);
    // The names of snapshots and versions are the times of their creation, so they can be parsed
    // as dates. An item without such a name has only the time of its last change.
    const madeAt = snapshot || versionId;
    return {
        ...(snapshot ? { snapshot } : versionId && { version: versionId }),
        isCurrent,
        written: madeAt ? Date.parse(madeAt) : changed,
        size,
        etag,
        contentType,
        tier,
        comingTier,
        deleted: deleted ? { daysLeft: properties.remainingRetentionDays } : undefined,
        lease: isCurrent ? leaseIn(properties) : undefined,
    };
}

type Page = Pick<ContainerListBlobFlatSegmentResponse, "segment">;

/** A Data Lake has no versions, and a signed address may not give access to them. In these cases, fewer details are listed. */
const scopes: ContainerListBlobsOptions[] = [
    { includeVersions: true, includeSnapshots: true, includeDeleted: true },
    { includeSnapshots: true },
    {},
];

/**
 * Tries the scopes from the most detailed to the plainest. A refusal shows when the first page is
 * fetched, so that page is requested by hand. Once it has arrived, the scope stays the same, and
 * pages with different details are never mixed.
 */
async function* pagesOf(container: ContainerClient, options: ContainerListBlobsOptions): AsyncGenerator<Page> {
    for (const [at, scope] of scopes.entries()) {
        const pages = container.listBlobsFlat({ ...options, ...scope }).byPage({ maxPageSize: pageSize });
        let first: IteratorResult<Page>;
        try {
            first = await pages.next();
        } catch (error) {
            // These statuses can mean that the requested details aren't available. Other errors,
            // and a refusal of the plainest scope, go to the caller.
            if (at < scopes.length - 1 && [400, 403, 409].includes((error as RestError).statusCode ?? 0)) {
                continue;
            }
            throw error;
        }
        if (!first.done) {
            yield first.value;
            // Continues with the same iterator, which is already past the first page.
            yield* pages;
        }
        // Without this, the next scope would list the same items again.
        return;
    }
}

export function createSdkHistoryPort(clients: StorageClients): HistoryPort {
    // Checks the path before a client is requested. If both names are given, the snapshot wins.
    async function blobOf({ account, name }: StorageHolder, path: string, { version, snapshot }: ContentName = {}): Promise<BlobClient> {
        checkPath(path);
        const blob = (await clients.blob(account)).getContainerClient(name).getBlobClient(path);
        return snapshot !== undefined ? blob.withSnapshot(snapshot) : version !== undefined ? blob.withVersion(version) : blob;
    }

    return {
        async *list({ account, name }, path, abortSignal) {
            const container = (await clients.blob(account)).getContainerClient(name);
            for await (const { segment } of pagesOf(container, { prefix: path, abortSignal })) {
                // The prefix "a.csv" also finds "a.csv.old", so names are compared as a whole.
                const own = segment.blobItems.filter((item) => item.name === path);
                yield own.map(contentOf);
                // Longer names with the same beginning follow.
                if (own.length < segment.blobItems.length) {
                    return;
                }
            }
        },
        async look(holder, path, content, abortSignal) {
            try {
                const properties = await (await blobOf(holder, path, content)).getProperties({ abortSignal });
                const { etag = "", size = 0, tier } = plainProperties(properties);
                // A tier that merely follows from the account's default is left out. Otherwise
                // promoting would set it on the file explicitly.
                return {
                    etag,
                    size,
                    tier: properties.accessTierInferred ? undefined : tier,
                    isVersion: properties.versionId !== undefined,
                };
            } catch (error) {
                // A missing content is an answer here, not a failure. Callers decide what it
                // means.
                if ((error as { statusCode?: number }).statusCode === 404) {
                    return undefined;
                }
                throw error;
            }
        },
        async makeSnapshot(holder, path) {
            const { snapshot } = await (await blobOf(holder, path)).createSnapshot();
            return snapshot!;
        },
        async promote(holder, path, content, present, onProgress) {
            // The address of the source includes its version or snapshot, so the service copies
            // from the old content to the same path without it.
            const source = await blobOf(holder, path, content);
            const target = await blobOf(holder, path);
            try {
                // The conditions close the gap between the check and the copy: the etag must still
                // match, or, if there was no file, none may exist by now. The file keeps its tier,
                // except that the new content isn't sent to the archive.
                await target.beginCopyFromURL(source.url, {
                    conditions: present ? { ifMatch: present.etag } : { ifNoneMatch: "*" },
                    // The service doesn't copy tags by itself.
                    tags: await tagsOf(source, await source.getProperties()),
                    tier: present?.tier === "Archive" ? undefined : present?.tier,
                });
            } catch (error) {
                // If its answer was lost, the copy has already begun, and the repeated request is refused because the file has changed.
                const { etag, copyId } = await target.getProperties().catch(() => ({}) as BlobGetPropertiesResponse);
                // Going on requires all three signs: the error fits a repeated request, the file
                // has a copy, and its etag differs from the one before. If the properties can't be
                // read either, there is no copy id, and the first error is thrown.
                if (!wasRepeated(error) || copyId === undefined || etag === present?.etag) {
                    throw error;
                }
            }
            // Takes no signal, so this waits until the copy ends or a request fails. A copy that
            // is complete at the first look reports no progress.
            for (;;) {
                const { copyStatus, copyProgress = "" } = await target.getProperties();
                if (copyStatus === "success") {
                    return;
                }
                if (copyStatus !== "pending") {
                    throw new StorageRefusal(storageError("unknown", `The service didn't finish the copy: ${copyStatus}.`));
                }
                // The progress looks like "512/2048", which gives 0.25. An empty text becomes 0
                // with a total of 0, and the share is then 0 instead of a division by zero.
                const [done = 0, all = 0] = copyProgress.split("/").map(Number);
                onProgress(all > 0 ? done / all : 0);
                await wait(interval);
            }
        },
        async undelete(holder, path) {
            await (await blobOf(holder, path)).undelete();
        },
        async remove(holder, path, content) {
            await (await blobOf(holder, path, content)).delete();
        },
        async read(holder, path, content, abortSignal, count) {
            const blob = await blobOf(holder, path, content);
            try {
                // Without a count, this reads to the end. The retries apply to a stream that
                // breaks off after it has begun.
                const { readableStreamBody } = await blob.download(0, count, { abortSignal, maxRetryRequests });
                // In Node, the body is a readable stream and can be iterated. The SDK's type
                // leaves it optional because browsers get a blob instead.
                return readableStreamBody as AsyncIterable<Buffer>;
            } catch (error) {
                // An empty file has no first byte.
                if ((error as { statusCode?: number }).statusCode === 416) {
                    // A generator without parts lets callers loop as usual and end up with zero
                    // bytes.
                    return (async function* () {})();
                }
                throw error;
            }
        },
    };
}
