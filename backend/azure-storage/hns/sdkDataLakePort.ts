/*
 * Carries out the operations of the port with two SDK clients. Listings of existing items, lookups
 * and reads go through the client for blobs, while changes, deleted items and access lists go
 * through the one for Data Lake. A slash at the end marks an existing folder in the results, but
 * it is cut off before a path names a single item in a request. Nothing is remembered between
 * calls, so restoring a folder lists the deletions again in each round.
 */
import type { BlobGetPropertiesResponse, BlobItem, BlobServiceClient } from "@azure/storage-blob";
import type {
    AccessControlChanges,
    DataLakeDirectoryClient,
    DataLakeServiceClient,
    PathAccessControlItem,
    RemovePathAccessControlItem,
} from "@azure/storage-file-datalake";
import { each } from "../each.ts";
import { isFolderMark } from "../properties/sdkPropertiesPort.ts";
import { createSdkBlobPort, plainProperties } from "../sdkBlobPort.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { checkPath, folderOf, type StorageItem } from "../storageItems.ts";
import type { AclEntry } from "./accessList.ts";
import type { DataLakePort } from "./dataLakePort.ts";

/**
 * The upper limit for a page, and so for the number of items that a listing yields at once.
 */
const maxPageSize = 1000;
/** The number of lists that the service changes between two reports. A change can only be stopped between them. */
const batchSize = 500;
/** What was deleted from a folder at most this long (in ms) before the folder itself is restored with it. */
const longestDeletion = 24 * 3600_000;

/**
 * The rights always have three places, so reading and executing without writing gives "r-x".
 * controlOf does the reverse.
 */
const entryOf = ({ defaultScope, accessControlType, entityId, permissions }: PathAccessControlItem): AclEntry => ({
    isDefault: defaultScope,
    subject: accessControlType as AclEntry["subject"],
    id: entityId,
    rights: `${permissions.read ? "r" : "-"}${permissions.write ? "w" : "-"}${permissions.execute ? "x" : "-"}`,
});

/**
 * A removal only names whose entry goes, so the rights are left out.
 */
const subjectOf = ({ isDefault, subject, id }: AclEntry): RemovePathAccessControlItem => ({
    defaultScope: isDefault,
    accessControlType: subject,
    entityId: id,
});

/**
 * Letters count wherever they stand and dashes are ignored: "r-x" sets read and execute, but not
 * write.
 */
const controlOf = (entry: AclEntry): PathAccessControlItem => ({
    ...subjectOf(entry),
    entityId: entry.id,
    permissions: { read: entry.rights.includes("r"), write: entry.rights.includes("w"), execute: entry.rights.includes("x") },
});

/**
 * Cuts one slash at most: "a/b/" becomes "a/b", and "a/b" stays as it is.
 */
const withoutSlash = (path: string): string => path.replace(/\/$/, "");

/** Folders are blobs with a mark. */
function itemOf({
    name,
    properties,
    metadata,
}: Pick<BlobItem, "name" | "metadata"> & { properties: BlobItem["properties"] | BlobGetPropertiesResponse }): StorageItem {
    // For a folder, only the time of the change is taken from these. The slash is cut before one
    // is added, so a name that already ends with one doesn't get two.
    const known = plainProperties(properties);
    return isFolderMark({ metadata })
        ? { kind: "folder", path: `${withoutSlash(name)}/`, changed: known.changed }
        : { kind: "file", path: name, ...known };
}

/** The client treats the new name as a part of an address, so it has to be encoded. */
function addressOf(path: string): string {
    // Each part is encoded by itself so that the slashes between them survive: "a b/50%/" becomes
    // "a%20b/50%25".
    checkPath(path);
    return withoutSlash(path).split("/").map(encodeURIComponent).join("/");
}

/** Operations that also exist for blobs use the client for blobs, since only that one returns tiers and leases. */
export function createSdkDataLakePort(client: DataLakeServiceClient, blobs: BlobServiceClient): DataLakePort {
    /** Works for files, too: the service treats both as paths. */
    function at(fileSystem: string, path: string): DataLakeDirectoryClient {
        checkPath(path);
        // This only creates a client. No request is sent until one of its methods is called.
        return client.getFileSystemClient(fileSystem).getDirectoryClient(withoutSlash(path));
    }

    /** Returns the last deletion of each path that begins with the prefix. */
    async function deletionsOf(fileSystem: string, prefix: string): Promise<Map<string, { id: string; at: number }>> {
        const found = new Map<string, { id: string; at: number }>();
        // The same path can be listed several times if it was deleted, created again and deleted
        // again.
        for await (const { name, deletionId: id = "", deletedOn } of client.getFileSystemClient(fileSystem).listDeletedPaths({ prefix })) {
            // A missing time counts as 0, which still passes the comparison below for a path that
            // is new to the map.
            const at = deletedOn?.getTime() ?? 0;
            // Times are in whole seconds.
            if (at >= (found.get(withoutSlash(name))?.at ?? 0)) {
                // Deletions at 100, 300 and 200 leave the one at 300. With equal times, the one
                // listed later wins.
                found.set(withoutSlash(name), { id, at });
            }
        }
        return found;
    }

    return {
        async *level(fileSystem, prefix, abortSignal) {
            // The mark of a folder is in the metadata. Without includeMetadata, itemOf would take
            // marked folders for files.
            const list = blobs.getContainerClient(fileSystem).listBlobsByHierarchy("/", { prefix, includeMetadata: true, abortSignal });
            for await (const { segment } of list.byPage({ maxPageSize })) {
                // A prefix brings only its name, which already ends with a slash, so these folders
                // have no time of change.
                const folders = (segment.blobPrefixes ?? []).map(({ name }): StorageItem => ({ kind: "folder", path: name }));
                yield [...segment.blobItems.map(itemOf), ...folders];
            }
        },
        async *deletedIn(fileSystem, prefix, abortSignal) {
            const list = client.getFileSystemClient(fileSystem).listDeletedPaths({ prefix, abortSignal });
            for await (const { pathItems = [] } of list.byPage({ maxPageSize })) {
                // Keeps only direct children: with the prefix "a/", "a/b/" is shortened to "b" and
                // stays, while "a/b/c" leaves "b/c" and is dropped. A page without direct children
                // yields an empty array.
                yield (
                    pathItems
                        .filter(({ name }) => !name.slice(prefix.length).replace(/\/$/, "").includes("/"))
                        // The list doesn't distinguish folders from files.
                        .map(({ name, deletedOn }) => ({
                            kind: "file",
                            path: withoutSlash(name),
                            changed: deletedOn?.getTime(),
                            isDeleted: true,
                        }))
                );
            }
        },
        async *all(fileSystem, prefix, abortSignal) {
            // Without a delimiter the listing covers all levels, so inner folders come as marked
            // blobs instead of prefixes.
            const list = blobs.getContainerClient(fileSystem).listBlobsFlat({ prefix, includeMetadata: true, abortSignal });
            for await (const { segment } of list.byPage({ maxPageSize })) {
                yield segment.blobItems.map(itemOf);
            }
        },
        async look(fileSystem, path, abortSignal) {
            checkPath(path);
            try {
                // The kind of the result depends on what is found, not on the path: a lookup of
                // "a/b/" can return the file "a/b".
                const found = await blobs.getContainerClient(fileSystem).getBlobClient(withoutSlash(path)).getProperties({ abortSignal });
                return itemOf({ name: withoutSlash(path), properties: found, metadata: found.metadata });
            } catch (error) {
                const { statusCode, details } = error as { statusCode?: number; details?: { errorCode?: string } };
                // Only a missing item counts as absent. If the container itself is missing, the
                // error is passed on. A 404 without an error code counts as a missing item.
                if (statusCode === 404 && !/^(?:Container|Filesystem)/.test(details?.errorCode ?? "")) {
                    return undefined;
                }
                throw error;
            }
        },
        async makeFolder(fileSystem, path) {
            // The condition makes the service refuse if anything has this path, instead of
            // replacing it.
            await at(fileSystem, path).create({ conditions: { ifNoneMatch: "*" } });
        },
        async move(fileSystem, from, to, abortSignal) {
            // The service checks the target during the move, so an item created there after a
            // caller's own check isn't overwritten.
            await at(fileSystem, from).move(addressOf(to), { destinationConditions: { ifNoneMatch: "*" }, abortSignal });
        },
        async replace(fileSystem, from, to, ifMatch, abortSignal) {
            // Unlike move, this overwrites the target, but only while its ETag still matches the
            // given one.
            await at(fileSystem, from).move(addressOf(to), { destinationConditions: { ifMatch }, abortSignal });
        },
        read: createSdkBlobPort(blobs).read,
        async remove(fileSystem, path, ifMatch) {
            // The deletion isn't recursive, so the service refuses a folder that still has
            // content.
            await at(fileSystem, path).delete(false, { conditions: { ifMatch } });
        },
        async bringBack(fileSystem, path) {
            const files = client.getFileSystemClient(fileSystem);
            // The prefix "a/b" also finds "a/bc", so the exact path is picked from the map. Its
            // keys have no slash at the end, so the given path can't have one either.
            const last = (await deletionsOf(fileSystem, path)).get(path);
            if (!last) {
                throw new StorageRefusal(storageError("missing", "Nothing is left of it that could be restored."));
            }
            async function restore(name: string, id: string): Promise<void> {
                try {
                    // The id selects one deletion, since a path may have several.
                    await files.undeletePath(name, id);
                } catch (error) {
                    // A request is repeated if its answer gets lost, and then refused because the item is no longer deleted.
                    if ((error as { statusCode?: number }).statusCode !== 404 || !(await at(fileSystem, name).exists())) {
                        throw error;
                    }
                }
            }
            await restore(path, last.id);
            // If a folder's content was deleted piece by piece, as Pelquin does, the service restores only the empty folder.
            const done = new Set<string>();
            // Each round restores the topmost items that are still missing and lists again. It
            // puts at least one new name into the set, and names in there aren't picked again, so
            // the loop ends.
            for (;;) {
                // If the folder was deleted at hour 30, content deleted from hour 6 on is
                // included, but not what was deleted at hour 5. The slash keeps out neighbours
                // such as "a/bc".
                const others = [...(await deletionsOf(fileSystem, `${path}/`))].filter(
                    ([name, { at }]) => at >= last.at - longestDeletion && !done.has(name),
                );
                // If "a/x" and "a/x/f" are both missing, this round takes "a/x" and the next one
                // "a/x/f".
                const missing = new Set(others.map(([name]) => name));
                // The content of an inner folder can only be restored after the folder itself.
                const next = others.filter(([name]) => !missing.has(withoutSlash(folderOf(name))));
                if (next.length === 0) {
                    return;
                }
                await each(next, async ([name, { id }]) => {
                    // Also marks items that turn out to exist. Their old deletions may still be
                    // listed, and would otherwise be picked in every round.
                    done.add(name);
                    // The item may have come back with its folder or been created anew, and is
                    // then left as it is.
                    if (!(await at(fileSystem, name).exists())) {
                        await restore(name, id);
                    }
                });
            }
        },
        async readAccess(fileSystem, path) {
            const { owner = "", group = "", acl } = await at(fileSystem, path).getAccessControl();
            return { owner, group, entries: acl.map(entryOf) };
        },
        async writeAccess(fileSystem, path, { owner, group, entries }) {
            // This replaces the whole list, so the entries have to include those that should stay.
            await at(fileSystem, path).setAccessControl(entries.map(controlOf), { owner, group });
        },
        async changeAccessBelow(fileSystem, path, { mode, entries }, abortSignal, onProgress) {
            const item = at(fileSystem, path);
            // With continueOnFailure, a path that fails is reported and the change goes on with
            // the others.
            const options = {
                batchSize,
                abortSignal,
                continueOnFailure: true,
                // The numbers are those of one batch, so the receiver has to add them up: 500 and
                // then 120 changes are reported as 500 and 120, not as 620.
                onProgress: ({ batchFailures, batchCounters }: AccessControlChanges) =>
                    onProgress({
                        changed: batchCounters.changedDirectoriesCount + batchCounters.changedFilesCount,
                        failures: batchFailures.map(({ name, isDirectory, message }) => ({
                            path: isDirectory ? `${name}/` : name,
                            message,
                        })),
                    }),
            };
            try {
                // Only the function chosen by the mode is called. "set" replaces the lists,
                // "update" adds or changes single entries, and "remove" needs only their subjects.
                await {
                    set: () => item.setAccessControlRecursive(entries.map(controlOf), options),
                    update: () => item.updateAccessControlRecursive(entries.map(controlOf), options),
                    remove: () => item.removeAccessControlRecursive(entries.map(subjectOf), options),
                }[mode]();
            } catch (error) {
                // The client wraps the error from the service.
                throw (error as { innerError?: unknown }).innerError ?? error;
            }
        },
    };
}
