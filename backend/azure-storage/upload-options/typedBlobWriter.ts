/*
 * Uploads append and page blobs to an Azure container by the steps of `FileWriter`. `begin` checks
 * the target and creates an empty temporary blob, `writePart` appends to it or fills its pages,
 * and `finish` has the service copy it to the final name before deleting it. Progress isn't
 * remembered here but read from the temporary blob, whose name is worked out from the path and the
 * job. Append blobs need their parts in order, while page blobs accept them in any order.
 */
import type { BlobServiceClient } from "@azure/storage-blob";
import { copyPhase, readDestination } from "../copy/copyStartPhase.ts";
import { createSdkCopyTarget } from "../copy/sdkCopyPort.ts";
import { discardGrowing, followCopy } from "../copy/followCopy.ts";
import { growingName } from "../growingName.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { checkPath } from "../storageItems.ts";
import type { BlobType, FileWriter } from "./blobTypesPort.ts";
import { conditionsOf, settings, sumOf } from "./sdkBlobWriter.ts";
import { sentBytes } from "./sentBytes.ts";

/** The largest part that the service accepts. */
const partSize = 4 * 1024 * 1024;
/** The largest number of parts in an append blob. */
const mostAppended = 50_000;
const page = 512;
const gigabyte = 1024 ** 3;

const unsupported = (message: string): StorageRefusal => new StorageRefusal(storageError("unsupported", message));

/**
 * Writes append and page blobs. They are visible while they are being written, so they have a temporary name that says that they are
 * unfinished, and the service copies them to their final name.
 */
export function createTypedWriter(client: BlobServiceClient, container: string, type: Exclude<BlobType, "block">): FileWriter {
    const inContainer = client.getContainerClient(container);
    const copies = createSdkCopyTarget(client, container);
    const appending = (path: string, job: string) => inContainer.getAppendBlobClient(growingName(path, job));
    const paging = (path: string, job: string) => inContainer.getPageBlobClient(growingName(path, job));
    const sizeOf = async (path: string, signal: AbortSignal): Promise<number | undefined> => (await copies.look(path, signal))?.size;

    const writer: FileWriter = {
        partSizeOf: () => partSize,
        isInOrder: type === "append",
        async write(path, job, bytes, properties, known, signal, onSent) {
            await writer.begin!(path, job, bytes.length, signal);
            if (bytes.length > 0) {
                await writer.writePart(path, job, 0, bytes, signal, onSent);
            }
            await writer.finish(path, job, bytes.length, properties, known, signal);
        },
        async begin(path, job, size, abortSignal) {
            checkPath(path);
            const there = await copies.look(path, abortSignal);
            // Checked before any bytes are sent, so that a long upload doesn't fail only at the
            // final copy.
            if (there && there.type !== type) {
                throw new StorageRefusal(
                    storageError(
                        "conflict",
                        `There is a blob of the type "${there.type}", which only a blob of the same type can replace. Choose this type, or delete the blob first.`,
                    ),
                );
            }
            if (type === "append") {
                if (size > mostAppended * partSize) {
                    // Only for the message: 50,000 parts of 4 MiB are 195.3 GiB, which is shown as
                    // 195.
                    const most = Math.floor((mostAppended * partSize) / gigabyte);
                    throw unsupported(`An append blob can have up to ${most} GB, and this file is larger. Upload it as a block blob.`);
                }
                await appending(path, job).create({ abortSignal });
            } else if (size % page === 0) {
                // A page blob gets its full size at once, and the parts then fill it. An empty
                // file passes too, since 0 is a multiple of 512.
                await paging(path, job).create(size, { abortSignal });
            } else {
                throw unsupported(
                    `The size of a page blob must be a multiple of ${page} bytes, and this file has ${size}. Upload it as a block blob.`,
                );
            }
        },
        async arrived(path, job, size, signal) {
            const there = await sizeOf(growingName(path, job), signal);
            if (type === "append") {
                // Parts are appended in order, so the length alone tells how many there are. For a
                // file of 10 MiB, a length of 8 MiB means parts 0 and 1. The full 10 MiB means all
                // three, and has to be rounded up because the last part is shorter. A missing blob
                // counts as 0.
                const count = there === size ? Math.ceil(size / partSize) : Math.floor((there ?? 0) / partSize);
                return new Set(Array.from({ length: count }, (_, part) => part));
            }
            // Pages of zeros look like pages that never arrived, so they are sent again.
            const parts = new Set<number>();
            if (there !== undefined) {
                for await (const { start, end } of paging(path, job).listPageRanges(0, undefined, { abortSignal: signal })) {
                    // Counts only parts that are completely within the range. One from 2 MiB up to
                    // 12 MiB gives parts 1 and 2: the half of part 0 is skipped by rounding up,
                    // and part 3 would have to reach 16 MiB. A shorter last part is never counted,
                    // so it is sent again.
                    for (let part = Math.ceil(start / partSize); (part + 1) * partSize <= end + 1; part++) {
                        parts.add(part);
                    }
                }
            }
            return parts;
        },
        async writePart(path, job, part, bytes, abortSignal, onSent) {
            const options = { transactionalContentMD5: sumOf(bytes), abortSignal };
            if (type === "page") {
                // The service only takes whole pages. The last part fulfils this too, because
                // `begin` refuses other sizes and the part size is itself a multiple of 512.
                // Sending a part again overwrites the same pages.
                await paging(path, job).uploadPages(sentBytes(bytes, onSent), part * partSize, bytes.length, options);
                return;
            }
            try {
                // The service appends only if the blob has exactly this length, so a repeated part
                // can't be added twice.
                const conditions = { appendPosition: part * partSize };
                await appending(path, job).appendBlock(sentBytes(bytes, onSent), bytes.length, { ...options, conditions });
            } catch (error) {
                // The part had already arrived, but the answer was lost.
                const isThere = (error as { statusCode?: number }).statusCode === 412;
                // The length shows whether this part was the last one added. For part 2 with 2 MiB
                // it must be 8 + 2 = 10 MiB. With any other length, the parts are out of step and
                // the error stands.
                if (!isThere || (await sizeOf(growingName(path, job), abortSignal)) !== part * partSize + bytes.length) {
                    throw error;
                }
            }
        },
        async finish(path, job, _, properties, known, abortSignal) {
            const growing = inContainer.getBlobClient(growingName(path, job));
            const { blobHTTPHeaders, metadata, tags } = settings(properties);
            // The copy takes its headers from the source, so they must be on the temporary blob
            // first. Metadata and tags are passed with the copy instead.
            await growing.setHTTPHeaders(blobHTTPHeaders, { abortSignal });
            await inContainer
                .getBlobClient(path)
                .beginCopyFromURL(growing.url, { metadata, tags, conditions: conditionsOf(known), abortSignal });
            // The service may still be copying when the call above returns. The temporary blob is
            // the source, so it must not be deleted before this.
            await followCopy(copies, path, abortSignal);
            await growing.delete({ abortSignal });
        },
        async isFinished(path, job, _size, _known, signal) {
            const phase = copyPhase(await readDestination(copies, path, job, signal), path, job);
            const hasName = phase === "settle" || phase === "clear" || phase === "done";
            if (hasName) {
                // `finish` may have stopped between the copy and the deletion, so this check also
                // removes the temporary blob that was left behind.
                await writer.discard(path, job);
            }
            return hasName;
        },
        discard: (path, job) => discardGrowing(copies, path, job),
    };
    return writer;
}
