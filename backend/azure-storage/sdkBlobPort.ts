/*
 * Carries out blob operations through the Azure client and turns its answers into the plain
 * objects of the port. Listings are generators that yield page by page, and lists and single
 * lookups share one conversion of properties, so their sizes, times and etags can be compared.
 * Etags from these results come back as conditions when blobs are read, copied or removed, which
 * makes the service refuse if a blob has changed in the meantime. A copy takes several requests:
 * it reads the source, starts the copy, polls until it ends and deletes the target if it fails.
 */
import { setTimeout as wait } from "node:timers/promises";
import type {
    BlobClient,
    BlobGetPropertiesResponse,
    BlobItem,
    BlobServiceClient,
    ContainerListBlobHierarchySegmentResponse,
} from "@azure/storage-blob";
import type { Blob, BlobPort, BlobProperties } from "./blobPort.ts";
import { bytesOf } from "./bytesOf.ts";
import { pathInContainer } from "./pathInContainer.ts";
import { isKept } from "./properties/containerFacts.ts";
import { isFolderMark } from "./properties/sdkPropertiesPort.ts";
import { storageError, StorageRefusal } from "./storageErrors.ts";
import { checkPath } from "./storageItems.ts";

/** Larger pages would block the process for too long. */
const maxPageSize = 1000;
/** The first page is smaller, so that it arrives faster. It is still enough to fill a window. */
const firstPageSize = 200;
/** Between two polls of a copy's progress, in milliseconds. */
const interval = 500;

/** "rehydrate-pending-to-hot" */
const comingTierIn = (archiveStatus: string | undefined): string | undefined =>
    archiveStatus?.replace(/^rehydrate-pending-to-(.)/, (_, letter: string) => letter.toUpperCase());

/** Converts a blob's properties, which have the same form in lists and in single answers. */
export const plainProperties = ({
    contentLength,
    lastModified,
    etag,
    contentType,
    accessTier,
    archiveStatus,
    leaseState,
}: BlobItem["properties"] | BlobGetPropertiesResponse): BlobProperties => ({
    size: contentLength,
    changed: lastModified?.getTime(),
    // Lists return etags without the quotes that conditions need.
    etag: etag?.replace(/^(?!"|W\/)(.+)$/, '"$1"'),
    contentType,
    tier: accessTier,
    comingTier: comingTierIn(archiveStatus),
    isLeased: leaseState === "leased" || leaseState === "breaking" || undefined,
});

/**
 * Flags that don't apply are left out instead of being set to false, so code that reads them has
 * to treat a missing flag as no.
 */
const blobIn = ({ name, properties, metadata, snapshot, deleted, hasVersionsOnly }: BlobItem, copiedFrom?: string): Blob => ({
    name,
    ...plainProperties(properties),
    ...(isFolderMark({ metadata }) && { isMark: true }),
    ...(copiedFrom !== undefined && { copiedFrom }),
    ...(snapshot !== undefined && { isSnapshot: true }),
    // If the account keeps versions, only those are left of a deleted blob.
    ...((deleted || hasVersionsOnly) && { isDeleted: true }),
});

/** Returns nothing if the blob has none: some accounts and signatures don't support tags at all. */
export async function tagsOf(
    blob: BlobClient,
    { tagCount = 0 }: Pick<BlobGetPropertiesResponse, "tagCount">,
    abortSignal?: AbortSignal,
): Promise<Record<string, string> | undefined> {
    try {
        // The count comes with the blob's properties, so a blob without tags costs no request and
        // can't fail for lack of permission.
        return tagCount > 0 ? (await blob.getTags({ abortSignal })).tags : undefined;
    } catch (error) {
        // Only a refusal for lack of permission gets its own explanation. Other errors, such as an
        // abort, pass through unchanged.
        if ((error as { statusCode?: number }).statusCode !== 403) {
            throw error;
        }
        const why = "It has tags that you aren't allowed to read, so the copy would lose them.";
        const needed = "For tags, a sign-in needs the role Storage Blob Data Owner, and a signed address its own permission.";
        throw new StorageRefusal(storageError("denied", `${why} ${needed}`));
    }
}

export function createSdkBlobPort(client: BlobServiceClient): BlobPort {
    // The methods for single blobs get their clients here, so that a name is checked before it
    // becomes part of a request.
    function blobOf(container: string, name: string): BlobClient {
        checkPath(name);
        return client.getContainerClient(container).getBlobClient(name);
    }

    const port: BlobPort = {
        async createContainer(container) {
            await client.createContainer(container);
        },
        async removeContainer(container) {
            await client.deleteContainer(container);
        },
        async *level(container, prefix, abortSignal, withDeleted) {
            // With the slash as delimiter, the service returns the blobs directly below the
            // prefix, and combines deeper ones into one prefix for each folder.
            const list = client.getContainerClient(container).listBlobsByHierarchy("/", {
                prefix,
                abortSignal,
                includeMetadata: true,
                includeDeleted: withDeleted,
                includeDeletedWithVersions: withDeleted,
            });
            let continuationToken: string | undefined;
            do {
                // The page size is fixed for each call of byPage, so every round makes a new call
                // that continues from the last token. With full pages, 2500 entries arrive as 200,
                // 1000, 1000 and 300.
                const sizes = { maxPageSize: continuationToken === undefined ? firstPageSize : maxPageSize, continuationToken };
                const { value } = await list.byPage(sizes).next();
                const { segment, continuationToken: next } = value as ContainerListBlobHierarchySegmentResponse;
                yield {
                    blobs: segment.blobItems.map((item) => blobIn(item)),
                    prefixes: (segment.blobPrefixes ?? []).map(({ name }) => name),
                };
                // The loop ends on a missing token and on an empty one. A page without entries
                // doesn't end it, since the service may return such a page with a token for more.
                continuationToken = next;
            } while (continuationToken);
        },
        // Lists all depths below the prefix, without grouping by folder. Snapshots and deleted
        // blobs are alternatives, so one walk includes one of them at most.
        async *all(container, prefix, abortSignal, others) {
            const includeSnapshots = others === "snapshots";
            const inContainer = client.getContainerClient(container);
            const list = inContainer.listBlobsFlat({
                prefix,
                abortSignal,
                includeMetadata: true,
                includeSnapshots,
                includeCopy: includeSnapshots,
                includeDeleted: others === "deleted",
                includeDeletedWithVersions: others === "deleted",
            });
            for await (const { segment } of list.byPage({ maxPageSize })) {
                yield segment.blobItems.map((item) => {
                    // The source of a copy is only listed along with snapshots. In other walks it
                    // is missing, and so is copiedFrom in the results.
                    const { copySource = "", copyStatus } = item.properties;
                    return blobIn(item, copyStatus === "success" ? pathInContainer(inContainer.url, copySource) : undefined);
                });
            }
        },
        async look(container, name, abortSignal) {
            try {
                const found = await blobOf(container, name).getProperties({ abortSignal });
                return { name, ...plainProperties(found), ...(isFolderMark(found) && { isMark: true }) };
            } catch (error) {
                const { statusCode, details } = error as { statusCode?: number; details?: { errorCode?: string } };
                // A missing blob is a normal answer, but a missing container is an error.
                // Otherwise, a name in a container that no longer exists would look free.
                if (statusCode === 404 && details?.errorCode !== "ContainerNotFound") {
                    return undefined;
                }
                throw error;
            }
        },
        async makeFolder(container, name) {
            // The folder is an empty blob with a mark in its metadata. The condition makes the
            // upload fail if the name is taken, so that an existing blob isn't replaced by an
            // empty one.
            const marker = blobOf(container, name).getBlockBlobClient();
            // Other programs recognise a folder by this.
            await marker.upload("", 0, { metadata: { hdi_isfolder: "true" }, conditions: { ifNoneMatch: "*" } });
        },
        async read(container, name, from, to, ifMatch, signal, taking) {
            // The end is exclusive: from 100 to 150 means 50 bytes, the last at 149. HTTP ranges
            // can't express zero bytes, so an empty range is answered without a request.
            if (to <= from) {
                return new Uint8Array();
            }
            // The condition ties the bytes to one state of the blob. If it changes between two
            // reads, the second one fails instead of returning a part that doesn't fit the first.
            const { readableStreamBody } = await blobOf(container, name).download(from, to - from, {
                conditions: { ifMatch },
                abortSignal: signal,
            });
            return bytesOf(readableStreamBody!, to - from, { signal, ...taking });
        },
        async copy(container, { name, etag }, target, abortSignal) {
            const source = blobOf(container, name);
            const copy = blobOf(container, target);
            // Read before the copy starts, because the number of tags and the tier decide what the
            // request has to contain.
            const known = await source.getProperties({ abortSignal });
            try {
                // Starting the copy can't be aborted, since it would then be unclear whether it has started.
                await copy.beginCopyFromURL(source.url, {
                    conditions: { ifNoneMatch: "*" },
                    sourceConditions: { ifMatch: etag },
                    tags: await tagsOf(source, known, abortSignal),
                    // Append and page blobs have no tier of their own, and the service refuses to set the usual one.
                    tier: known.accessTierInferred ? undefined : known.accessTier,
                });
            } catch (error) {
                // The request is repeated if its answer gets lost, and then refused because the copy exists.
                const { copySource = "" } = await copy.getProperties().catch(() => ({}) as BlobGetPropertiesResponse);
                // If the target names this blob as its source, the copy counts as started and the
                // polling below goes on. Otherwise, the first error is thrown and the target stays
                // untouched, since it belongs to someone else.
                if (pathInContainer(client.getContainerClient(container).url, copySource) !== name) {
                    throw error;
                }
            }
            // Declared outside the try block, because the cleanup needs it. It stays undefined if
            // the first poll fails.
            let copyId: string | undefined;
            try {
                for (;;) {
                    const now = await copy.getProperties({ abortSignal });
                    copyId = now.copyId;
                    if (now.copyStatus === "success") {
                        return { name: target, ...plainProperties(now) };
                    }
                    // Anything but success or pending is final, for example failed or aborted.
                    // Throwing here leads to the same cleanup as an abort.
                    if (now.copyStatus !== "pending") {
                        throw new StorageRefusal(
                            storageError("unknown", `The service didn't finish the copy of ${name}: ${now.copyStatus}.`),
                        );
                    }
                    // An abort makes this wait reject at once, so the cleanup doesn't have to wait
                    // for the next poll.
                    await wait(interval, undefined, { signal: abortSignal });
                }
            } catch (error) {
                // The incomplete blob is ours. It can't be deleted before the service has stopped copying.
                await (copyId && copy.abortCopyFromURL(copyId).catch(() => {}));
                // Neither this call nor the one before gets the abort signal. It may be what ended
                // the loop, and would then cancel the cleanup too.
                await copy.deleteIfExists();
                throw error;
            }
        },
        // The inner name is the imported function and not this property, so the method doesn't
        // call itself.
        isKept: (container) => isKept(client.getContainerClient(container)),
        async remove(container, name, ifMatch) {
            // With an etag, the service deletes the blob only if it is unchanged. The call doesn't
            // ask for snapshots to be deleted, so the service refuses if the blob has some.
            await blobOf(container, name).delete({ conditions: { ifMatch } });
        },
    };
    return port;
}
