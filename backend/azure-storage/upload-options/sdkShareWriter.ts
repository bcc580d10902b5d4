/*
 * Uploads files to an Azure file share by the steps of `FileWriter`. `begin` creates a temporary
 * file at its full size, `writePart` fills ranges of it, and `finish` sets the headers and renames
 * it; `write` runs the same steps for a small file. The writer itself remembers nothing between
 * calls: the temporary name is worked out from the path and the job, and `arrived` and
 * `isFinished` ask the service how far an upload got. So all calls for one upload must pass the
 * same path and job.
 */
import type { ShareFileClient, ShareServiceClient } from "@azure/storage-file-share";
import { checkName } from "../files/sdkFileSharePort.ts";
import { growingName } from "../growingName.ts";
import { quoted } from "../properties/sdkPropertiesPort.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { folderOf, foldersTo } from "../storageItems.ts";
import type { FileWriter } from "./blobTypesPort.ts";
import { sumOf } from "./sdkBlobWriter.ts";
import { sentBytes } from "./sentBytes.ts";

/** The largest part that the service accepts. */
const partSize = 4 * 1024 * 1024;

const codeOf = (error: unknown): string | undefined => (error as { details?: { errorCode?: string } }).details?.errorCode;
const isMissing = (error: unknown): boolean => (error as { statusCode?: number }).statusCode === 404;

/** Returns nothing if the file doesn't exist. */
async function factsOf(
    file: ShareFileClient,
    abortSignal: AbortSignal,
): Promise<{ size?: number; etag: string; rights?: string } | undefined> {
    try {
        // `finish` puts the etag it was given through `quoted` as well, so both have the same form
        // when they are compared.
        const { contentLength, etag = "", filePermissionKey: rights } = await file.getProperties({ abortSignal });
        return { size: contentLength, etag: quoted(etag), rights };
    } catch (error) {
        if (isMissing(error)) {
            return undefined;
        }
        throw error;
    }
}

/**
 * Writes files in shares. They are visible while they are being written, so they have a temporary name that says that they are unfinished,
 * and are renamed at the end.
 */
export function createShareWriter(client: ShareServiceClient, share: string): FileWriter {
    const root = client.getShareClient(share).rootDirectoryClient;
    function fileAt(path: string): ShareFileClient {
        checkName(path);
        return root.getFileClient(path);
    }
    const growing = (path: string, job: string): ShareFileClient => fileAt(growingName(path, job));

    const writer: FileWriter = {
        partSizeOf: () => partSize,
        async write(path, job, bytes, properties, known, signal, onSent) {
            await writer.begin!(path, job, bytes.length, signal);
            // An empty file has no range to send. Creating it with size 0 is enough, and `finish`
            // then renames it.
            if (bytes.length > 0) {
                await writer.writePart(path, job, 0, bytes, signal, onSent);
            }
            await writer.finish(path, job, bytes.length, properties, known, signal);
        },
        async begin(path, job, size, abortSignal) {
            try {
                await growing(path, job).create(size, { abortSignal });
            } catch (error) {
                // The code is tested, not the status, so that only a missing folder leads to the
                // second attempt. Other refusals reach the caller.
                if (codeOf(error) !== "ParentNotFound") {
                    throw error;
                }
                for (const folder of foldersTo(folderOf(path)).slice(1)) {
                    // Another upload may create the same folder at the same moment, so an existing
                    // one must not count as an error.
                    await root.getDirectoryClient(folder.replace(/\/$/, "")).createIfNotExists({ abortSignal });
                }
                await growing(path, job).create(size, { abortSignal });
            }
        },
        async arrived(path, job, _size, abortSignal) {
            // Ranges of zeros look like ranges that never arrived, so they are sent again.
            try {
                const { rangeList = [] } = await growing(path, job).getRangeList({ abortSignal });
                const parts = new Set<number>();
                for (const { start, end } of rangeList) {
                    // Counts only parts that lie completely within the range. `end` is inclusive,
                    // hence the `+ 1`. A range from 0 to 6291455 (6 MiB) gives part 0, since part
                    // 1 would have to reach 8 MiB. For the same reason a shorter last part is
                    // never reported, and is sent again.
                    for (let part = Math.ceil(start / partSize); (part + 1) * partSize <= end + 1; part++) {
                        parts.add(part);
                    }
                }
                return parts;
            } catch (error) {
                // Without a temporary file nothing has arrived, which is a normal answer here.
                if (isMissing(error)) {
                    return new Set();
                }
                throw error;
            }
        },
        async writePart(path, job, part, bytes, abortSignal, onSent) {
            const options = { contentMD5: sumOf(bytes), abortSignal };
            // The offset depends only on the part's index, so parts can arrive in any order, and a
            // repeated one overwrites the same range.
            await growing(path, job).uploadRange(sentBytes(bytes, onSent), part * partSize, bytes.length, options);
        },
        async finish(path, job, _, { contentType, headers = {}, metadata }, known, abortSignal) {
            const file = growing(path, job);
            // The headers are set before the rename, so the file already has them when it appears
            // under its final name.
            await file.setHttpHeaders(
                {
                    fileContentType: contentType,
                    fileContentEncoding: headers.contentEncoding,
                    fileContentLanguage: headers.contentLanguage,
                    fileContentDisposition: headers.contentDisposition,
                    fileCacheControl: headers.cacheControl,
                },
                { abortSignal },
            );
            // With null there is nothing to look up, as the rename itself refuses an existing
            // target. With undefined the facts are still needed for the rights, but the etag isn't
            // compared.
            const replaced = known === null ? undefined : await factsOf(fileAt(path), abortSignal);
            // For a rename, the only condition that the service supports is that the target doesn't exist.
            if (typeof known === "string" && replaced?.etag !== quoted(known)) {
                // Also reached if the expected file has been deleted in the meantime, because
                // `replaced` is undefined then.
                throw new StorageRefusal(
                    storageError(
                        "conflict",
                        "The file on the service has changed since this transfer began. Try again to replace it anyway.",
                    ),
                );
            }
            const options = { replaceIfExists: known !== null, metadata, abortSignal };
            try {
                // Otherwise, it would get the rights of its folder instead of those of the replaced file.
                await file.rename(path, { ...options, filePermissionKey: replaced?.rights });
            } catch (error) {
                // Not everyone who may write a file may also set its rights.
                if (replaced?.rights === undefined || (error as { statusCode?: number }).statusCode !== 403) {
                    // A second attempt only helps if the rights were the reason for the refusal,
                    // so there must have been rights to set and the status must be 403.
                    throw error;
                }
                await file.rename(path, options);
            }
        },
        // The rename is the last step, and removes the temporary file.
        async isFinished(path, job, size, known, abortSignal) {
            const [own, unfinished] = await Promise.all([factsOf(fileAt(path), abortSignal), factsOf(growing(path, job), abortSignal)]);
            // While the temporary file exists, the rename hasn't happened, whatever is stored
            // under the final name.
            return own?.size === size && own.etag !== known && unfinished === undefined;
        },
        async discard(path, job) {
            // Takes no signal, so a cancelled upload can still clean up. It also succeeds if the
            // file was never created or has already been renamed.
            await growing(path, job).deleteIfExists();
        },
    };
    return writer;
}
