import type { BlobClient, BlobServiceClient } from "@azure/storage-blob";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { checkPath } from "../storageItems.ts";
import type { BlobType, FileWriter } from "./blobTypesPort.ts";
import { conditionsOf, settings, sumOf } from "./sdkBlobWriter.ts";

/** The most that the service takes at once. */
const partSize = 4 * 1024 * 1024;
const page = 512;
/** Between two questions how far a copy is (ms). */
const intervalInMs = 250;

const growingName = (path: string, job: string): string => `${path}.unfinished-${job}`;

async function sizeOf(blob: BlobClient, abortSignal: AbortSignal): Promise<number | undefined> {
    try {
        return (await blob.getProperties({ abortSignal })).contentLength;
    } catch (error) {
        if ((error as { statusCode?: number }).statusCode === 404) {
            return undefined;
        }
        throw error;
    }
}

/**
 * Append and page blobs are seen while they grow. So they grow under a name that says that they aren't whole, and the service copies
 * them to their own.
 */
export function createTypedWriter(client: BlobServiceClient, container: string, type: Exclude<BlobType, "block">): FileWriter {
    const inContainer = client.getContainerClient(container);
    const appending = (path: string, job: string) => inContainer.getAppendBlobClient(growingName(path, job));
    const paging = (path: string, job: string) => inContainer.getPageBlobClient(growingName(path, job));

    const writer: FileWriter = {
        partSizeOf: () => partSize,
        isInOrder: type === "append",
        async write(path, job, bytes, properties, known, signal) {
            await writer.begin!(path, job, bytes.length, signal);
            if (bytes.length > 0) {
                await writer.writePart(path, job, 0, bytes, signal);
            }
            await writer.finish(path, job, bytes.length, properties, known, signal);
        },
        async begin(path, job, size, abortSignal) {
            checkPath(path);
            if (type === "append") {
                await appending(path, job).create({ abortSignal });
            } else if (size % page === 0) {
                await paging(path, job).create(size, { abortSignal });
            } else {
                throw new StorageRefusal(
                    storageError(
                        "unsupported",
                        `A page blob has a multiple of ${page} bytes, and this file has ${size}. Upload it as a block blob.`,
                    ),
                );
            }
        },
        async arrived(path, job, signal) {
            if (type === "append") {
                const size = (await sizeOf(appending(path, job), signal)) ?? 0;
                return new Set(Array.from({ length: Math.floor(size / partSize) }, (_, part) => part));
            }
            // Pages of zeros aren't told apart from those that never came, which are sent again.
            const parts = new Set<number>();
            if ((await sizeOf(paging(path, job), signal)) !== undefined) {
                for await (const { start, end } of paging(path, job).listPageRanges(0, undefined, { abortSignal: signal })) {
                    for (let part = Math.ceil(start / partSize); (part + 1) * partSize <= end + 1; part++) {
                        parts.add(part);
                    }
                }
            }
            return parts;
        },
        async writePart(path, job, part, bytes, abortSignal) {
            const options = { transactionalContentMD5: sumOf(bytes), abortSignal };
            if (type === "append") {
                // A part that has arrived although its answer got lost isn't added twice.
                await appending(path, job).appendBlock(bytes, bytes.length, {
                    ...options,
                    conditions: { appendPosition: part * partSize },
                });
            } else {
                await paging(path, job).uploadPages(bytes, part * partSize, bytes.length, options);
            }
        },
        async finish(path, job, _, properties, known, abortSignal) {
            const growing = inContainer.getBlobClient(growingName(path, job));
            const { blobHTTPHeaders, metadata } = settings(properties);
            await growing.setHTTPHeaders(blobHTTPHeaders, { abortSignal });
            const copy = await inContainer
                .getBlobClient(path)
                .beginCopyFromURL(growing.url, { metadata, conditions: conditionsOf(known), intervalInMs, abortSignal });
            await copy.pollUntilDone();
            await growing.delete();
        },
        // The copy is the last thing, and the growing one goes with it.
        async isFinished(path, job, abortSignal) {
            const [copied, growing] = await Promise.all([
                sizeOf(inContainer.getBlobClient(path), abortSignal),
                sizeOf(inContainer.getBlobClient(growingName(path, job)), abortSignal),
            ]);
            return copied !== undefined && growing === undefined;
        },
        discard: async (path, job) => void (await inContainer.getBlobClient(growingName(path, job)).deleteIfExists()),
    };
    return writer;
}
