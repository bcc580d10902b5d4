import { createHash } from "node:crypto";
import type { BlobHTTPHeaders, BlobServiceClient, BlockBlobClient } from "@azure/storage-blob";
import { checkPath } from "../storageItems.ts";
import type { FileProperties, FileWriter, Known } from "./blobTypesPort.ts";
import { sentBytes } from "./sentBytes.ts";

/** In bytes. Larger files have larger parts, since the service limits their number. */
const usualPart = 4 * 1024 * 1024;
const mostParts = 50_000;

function partSizeOf(size: number): number {
    let partSize = usualPart;
    while (size / partSize > mostParts) {
        partSize *= 2;
    }
    return partSize;
}

/** Must have the same length for all parts of a blob, and be different for each upload. */
const blockId = (job: string, part: number): string => Buffer.from(`${job}-${String(part).padStart(6, "0")}`).toString("base64");

export const conditionsOf = (known: Known): { ifMatch?: string; ifNoneMatch?: string } =>
    known === null ? { ifNoneMatch: "*" } : { ifMatch: known };

/** The service uses this checksum to refuse data that was damaged on the way. */
export const sumOf = (bytes: Uint8Array): Uint8Array => createHash("md5").update(bytes).digest();

export const settings = ({ contentType, headers = {}, metadata, tags, tier }: FileProperties) => ({
    blobHTTPHeaders: {
        blobContentType: contentType,
        blobContentEncoding: headers.contentEncoding,
        blobContentLanguage: headers.contentLanguage,
        blobContentDisposition: headers.contentDisposition,
        blobCacheControl: headers.cacheControl,
    } satisfies BlobHTTPHeaders,
    metadata,
    tags,
    ...(tier !== undefined && { tier }),
});

/** Writes block blobs. Their parts stay invisible on the service until they are combined to a blob, and expire after a week. */
export function createBlockWriter(client: BlobServiceClient, container: string): FileWriter {
    function blobOf(path: string): BlockBlobClient {
        checkPath(path);
        return client.getContainerClient(container).getBlockBlobClient(path);
    }

    /** Returns the parts of the blob that belong to this upload. */
    async function partsOf(path: string, job: string, kind: "committed" | "all", abortSignal: AbortSignal): Promise<Set<number>> {
        try {
            const { uncommittedBlocks = [], committedBlocks = [] } = await blobOf(path).getBlockList(kind, { abortSignal });
            const ids = [...uncommittedBlocks, ...committedBlocks].map(({ name }) => Buffer.from(name, "base64").toString());
            return new Set(ids.filter((id) => id.startsWith(`${job}-`)).map((id) => Number(id.slice(job.length + 1))));
        } catch (error) {
            if ((error as { statusCode?: number }).statusCode === 404) {
                return new Set();
            }
            throw error;
        }
    }

    return {
        partSizeOf,
        async write(path, _, bytes, properties, known, abortSignal, onSent) {
            const { blobHTTPHeaders, ...others } = settings(properties);
            await blobOf(path).upload(sentBytes(bytes, onSent), bytes.length, {
                ...others,
                // The service compares this with the data that has arrived.
                blobHTTPHeaders: { ...blobHTTPHeaders, blobContentMD5: sumOf(bytes) },
                conditions: conditionsOf(known),
                abortSignal,
            });
        },
        arrived: (path, job, _size, signal) => partsOf(path, job, "all", signal),
        isFinished: async (path, job, _size, _known, signal) => (await partsOf(path, job, "committed", signal)).size > 0,
        async writePart(path, job, part, bytes, abortSignal, onSent) {
            const options = { transactionalContentMD5: sumOf(bytes), abortSignal };
            await blobOf(path).stageBlock(blockId(job, part), sentBytes(bytes, onSent), bytes.length, options);
        },
        async finish(path, job, size, properties, known, abortSignal) {
            const blocks = Array.from({ length: Math.ceil(size / partSizeOf(size)) }, (_, part) => blockId(job, part));
            await blobOf(path).commitBlockList(blocks, { ...settings(properties), conditions: conditionsOf(known), abortSignal });
        },
        // Parts of block blobs can't be removed. They expire by themselves.
        discard: async () => {},
    };
}
