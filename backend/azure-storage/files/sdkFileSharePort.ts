/*
 * Implements the file share port with the Azure client. Paths are checked before they reach the
 * client, and a trailing slash, which marks a folder here, is cut off for it. Answers become
 * storage items whose folder paths end with a slash again. Looking at a path tries both kinds, and
 * removing a file with an etag looks first to compare it.
 */
import type { ShareClient, ShareDirectoryClient, ShareFileClient, ShareServiceClient } from "@azure/storage-file-share";
import { quoted } from "../properties/sdkPropertiesPort.ts";
import { bytesOf } from "../bytesOf.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { checkPath, foldersTo, isFolder, type StorageItem } from "../storageItems.ts";
import type { FileSharePort } from "./fileSharePort.ts";

const maxPageSize = 1000;

// eslint-disable-next-line no-control-regex
const impossible = /["\\:|<>*?\u0000-\u001f]/;

/** The client would treat a "?" as the end of the name. The service allows none of these characters. */
export function checkName(path: string): void {
    checkPath(path);
    // Without a match exec returns null, so the empty array leaves the sign undefined. For "a?b"
    // it is "?".
    const [sign] = impossible.exec(path) ?? [];
    if (sign !== undefined) {
        throw new StorageRefusal(
            storageError(
                "unsupported",
                `Names in file shares can't contain ${sign < " " ? "a control character" : sign}. Choose another one.`,
            ),
        );
    }
}

interface KnownProperties {
    contentLength?: number;
    contentType?: string;
    lastModified?: Date;
    etag?: string;
    leaseState?: string;
}

/**
 * A lease that is still breaking counts as a lease. Without one the value is undefined, not false.
 */
const factsOf = ({ contentLength, contentType, lastModified, etag, leaseState }: KnownProperties): Omit<StorageItem, "kind" | "path"> => ({
    size: contentLength,
    changed: lastModified?.getTime(),
    etag: etag && quoted(etag),
    contentType,
    isLeased: leaseState === "leased" || leaseState === "breaking" || undefined,
});

/**
 * A missing share is also a 404 but must stay an error, or it would look like an empty place. A
 * type mismatch means that the other kind has this path.
 */
const isMissing = (error: unknown): boolean => {
    const { statusCode, details } = error as { statusCode?: number; details?: { errorCode?: string } };
    return (statusCode === 404 && details?.errorCode !== "ShareNotFound") || details?.errorCode === "ResourceTypeMismatch";
};

const changedSince = (): StorageRefusal =>
    new StorageRefusal(
        storageError("conflict", "It has changed on the service since it was read. Refresh it, then decide again.", {
            code: "ConditionNotMet",
        }),
    );

export function createSdkFileSharePort(client: ShareServiceClient): FileSharePort {
    const shareOf = (share: string): ShareClient => client.getShareClient(share);
    function folderAt(share: string, path: string): ShareDirectoryClient {
        checkName(path);
        return shareOf(share).getDirectoryClient(path.replace(/\/$/, ""));
    }
    function fileAt(share: string, path: string): ShareFileClient {
        checkName(path);
        return shareOf(share).rootDirectoryClient.getFileClient(path);
    }

    // The keys are the kinds of items, so that look can choose the function by kind.
    const lookAt = {
        async folder(share: string, path: string, abortSignal: AbortSignal): Promise<StorageItem> {
            const { lastModified } = await folderAt(share, path).getProperties({ abortSignal });
            return { kind: "folder", path: `${path.replace(/\/$/, "")}/`, changed: lastModified?.getTime() };
        },
        async file(share: string, path: string, abortSignal: AbortSignal): Promise<StorageItem> {
            // A path with a slash gets here when no folder was found, so "a/b/" is tried as the
            // file "a/b".
            const name = path.replace(/\/$/, "");
            return { kind: "file", path: name, ...factsOf(await fileAt(share, name).getProperties({ abortSignal })) };
        },
    };

    const port: FileSharePort = {
        // Names are appended directly, so the folder must be empty or end with a slash: "tree/"
        // and "a.txt" give "tree/a.txt". Folders come before files within a page.
        async *level(share, folder, abortSignal) {
            const list = folderAt(share, folder).listFilesAndDirectories({ includeTimestamps: true, includeEtag: true, abortSignal });
            for await (const { segment } of list.byPage({ maxPageSize })) {
                yield [
                    ...segment.directoryItems.map(({ name, properties }): StorageItem => ({
                        kind: "folder",
                        path: `${folder}${name}/`,
                        changed: properties?.lastModified?.getTime(),
                    })),
                    ...segment.fileItems.map(({ name, properties }): StorageItem => ({
                        kind: "file",
                        path: folder + name,
                        ...factsOf(properties),
                    })),
                ];
            }
        },
        async look(share, path, signal) {
            // The slash decides which kind is tried first, which saves a request when it is right.
            for (const kind of isFolder(path) ? (["folder", "file"] as const) : (["file", "folder"] as const)) {
                try {
                    return await lookAt[kind](share, path, signal);
                } catch (error) {
                    // Other failures, such as a denied access, must not pass for a free path.
                    if (!isMissing(error)) {
                        throw error;
                    }
                }
            }
            return undefined;
        },
        async makeFolder(share, path) {
            // The service needs the parent to exist before the child, so this can't be done in
            // parallel. Existing folders are kept.
            for (const folder of foldersTo(path).slice(1)) {
                await folderAt(share, folder).createIfNotExists();
            }
        },
        async move(share, from, to, abortSignal) {
            checkName(to);
            // The service itself refuses a taken target, so there is no gap between a check and
            // the move.
            const options = { abortSignal, replaceIfExists: false };
            await (isFolder(from) ? folderAt(share, from).rename(to.replace(/\/$/, ""), options) : fileAt(share, from).rename(to, options));
        },
        async read(share, path, from, to, etag, signal, taking) {
            // The end is exclusive: 7 to 10 reads three bytes. An empty range needs no request.
            if (to <= from) {
                return new Uint8Array();
            }
            const answer = await fileAt(share, path).download(from, to - from, { abortSignal: signal });
            // The etag comes with the content, so both belong to the same version.
            if (etag !== undefined && answer.etag !== etag) {
                // The unread body is drained, since it would otherwise keep its connection busy.
                answer.readableStreamBody?.resume();
                throw changedSince();
            }
            return bytesOf(answer.readableStreamBody!, to - from, { signal, ...taking });
        },
        async remove(share, path, etag) {
            // An etag is ignored for folders.
            if (isFolder(path)) {
                await folderAt(share, path).delete();
                return;
            }
            // The service has no condition for this. It reports missing files by itself.
            const there = etag === undefined ? undefined : await port.look(share, path, new AbortController().signal);
            // A folder that took the file's place has no etag here, so it counts as a change too.
            if (there && there.etag !== etag) {
                throw changedSince();
            }
            await fileAt(share, path).delete();
        },
        async createShare(share) {
            await shareOf(share).create();
        },
        async removeShare(share) {
            // The service refuses to delete a share with snapshots unless they are included.
            await shareOf(share).delete({ deleteSnapshots: "include" });
        },
        async shareFacts(share) {
            // The used size is only in the statistics, so two requests are needed. They run at the
            // same time.
            const [properties, { shareUsageBytes }] = await Promise.all([shareOf(share).getProperties(), shareOf(share).getStatistics()]);
            return {
                quota: properties.quota ?? 0,
                used: shareUsageBytes ?? 0,
                tier: properties.accessTier,
                changed: properties.lastModified!.getTime(),
                metadata: properties.metadata ?? {},
            };
        },
        async setQuota(share, quota) {
            await shareOf(share).setQuota(quota);
        },
    };
    return port;
}
