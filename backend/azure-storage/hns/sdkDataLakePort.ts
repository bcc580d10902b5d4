import type { BlobGetPropertiesResponse, BlobItem, BlobServiceClient } from "@azure/storage-blob";
import type {
    AccessControlChanges,
    DataLakeDirectoryClient,
    DataLakeServiceClient,
    PathAccessControlItem,
    RemovePathAccessControlItem,
} from "@azure/storage-file-datalake";
import { isFolderMark } from "../properties/sdkPropertiesPort.ts";
import { createSdkBlobPort, plainProperties } from "../sdkBlobPort.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { checkPath, type StorageItem } from "../storageItems.ts";
import type { AclEntry } from "./accessList.ts";
import type { DataLakePort } from "./dataLakePort.ts";

const maxPageSize = 1000;
/** The number of lists that the service changes between two reports. A change can only be stopped between them. */
const batchSize = 500;

const entryOf = ({ defaultScope, accessControlType, entityId, permissions }: PathAccessControlItem): AclEntry => ({
    isDefault: defaultScope,
    subject: accessControlType as AclEntry["subject"],
    id: entityId,
    rights: `${permissions.read ? "r" : "-"}${permissions.write ? "w" : "-"}${permissions.execute ? "x" : "-"}`,
});

const subjectOf = ({ isDefault, subject, id }: AclEntry): RemovePathAccessControlItem => ({
    defaultScope: isDefault,
    accessControlType: subject,
    entityId: id,
});

const controlOf = (entry: AclEntry): PathAccessControlItem => ({
    ...subjectOf(entry),
    entityId: entry.id,
    permissions: { read: entry.rights.includes("r"), write: entry.rights.includes("w"), execute: entry.rights.includes("x") },
});

const withoutSlash = (path: string): string => path.replace(/\/$/, "");

/** Folders are blobs with a mark. */
function itemOf({
    name,
    properties,
    metadata,
}: Pick<BlobItem, "name" | "metadata"> & { properties: BlobItem["properties"] | BlobGetPropertiesResponse }): StorageItem {
    const known = plainProperties(properties);
    return isFolderMark({ metadata })
        ? { kind: "folder", path: `${withoutSlash(name)}/`, changed: known.changed }
        : { kind: "file", path: name, ...known };
}

/** The client treats the new name as a part of an address, so it has to be encoded. */
function addressOf(path: string): string {
    checkPath(path);
    return withoutSlash(path).split("/").map(encodeURIComponent).join("/");
}

/** Operations that also exist for blobs use the client for blobs, since only that one returns tiers and leases. */
export function createSdkDataLakePort(client: DataLakeServiceClient, blobs: BlobServiceClient): DataLakePort {
    /** Works for files, too: the service treats both as paths. */
    function at(fileSystem: string, path: string): DataLakeDirectoryClient {
        checkPath(path);
        return client.getFileSystemClient(fileSystem).getDirectoryClient(withoutSlash(path));
    }

    return {
        async *level(fileSystem, prefix, abortSignal) {
            const list = blobs.getContainerClient(fileSystem).listBlobsByHierarchy("/", { prefix, includeMetadata: true, abortSignal });
            for await (const { segment } of list.byPage({ maxPageSize })) {
                const folders = (segment.blobPrefixes ?? []).map(({ name }): StorageItem => ({ kind: "folder", path: name }));
                yield [...segment.blobItems.map(itemOf), ...folders];
            }
        },
        async *deletedIn(fileSystem, prefix, abortSignal) {
            const list = client.getFileSystemClient(fileSystem).listDeletedPaths({ prefix, abortSignal });
            for await (const { pathItems = [] } of list.byPage({ maxPageSize })) {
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
            const list = blobs.getContainerClient(fileSystem).listBlobsFlat({ prefix, includeMetadata: true, abortSignal });
            for await (const { segment } of list.byPage({ maxPageSize })) {
                yield segment.blobItems.map(itemOf);
            }
        },
        async look(fileSystem, path, abortSignal) {
            checkPath(path);
            try {
                const found = await blobs.getContainerClient(fileSystem).getBlobClient(withoutSlash(path)).getProperties({ abortSignal });
                return itemOf({ name: withoutSlash(path), properties: found, metadata: found.metadata });
            } catch (error) {
                const { statusCode, details } = error as { statusCode?: number; details?: { errorCode?: string } };
                if (statusCode === 404 && !/^(?:Container|Filesystem)/.test(details?.errorCode ?? "")) {
                    return undefined;
                }
                throw error;
            }
        },
        async makeFolder(fileSystem, path) {
            await at(fileSystem, path).create({ conditions: { ifNoneMatch: "*" } });
        },
        async move(fileSystem, from, to, abortSignal) {
            await at(fileSystem, from).move(addressOf(to), { destinationConditions: { ifNoneMatch: "*" }, abortSignal });
        },
        async replace(fileSystem, from, to, ifMatch, abortSignal) {
            await at(fileSystem, from).move(addressOf(to), { destinationConditions: { ifMatch }, abortSignal });
        },
        read: createSdkBlobPort(blobs).read,
        async remove(fileSystem, path, ifMatch) {
            await at(fileSystem, path).delete(false, { conditions: { ifMatch } });
        },
        async bringBack(fileSystem, path) {
            const files = client.getFileSystemClient(fileSystem);
            let last = { id: "", at: 0 };
            for await (const { name, deletionId = "", deletedOn } of files.listDeletedPaths({ prefix: path })) {
                const at = deletedOn?.getTime() ?? 0;
                // Times are in whole seconds.
                if (withoutSlash(name) === path && at >= last.at) {
                    last = { id: deletionId, at };
                }
            }
            if (last.id === "") {
                throw new StorageRefusal(storageError("missing", "Nothing is left of it that could be restored."));
            }
            await files.undeletePath(path, last.id);
        },
        async readAccess(fileSystem, path) {
            const { owner = "", group = "", acl } = await at(fileSystem, path).getAccessControl();
            return { owner, group, entries: acl.map(entryOf) };
        },
        async writeAccess(fileSystem, path, { owner, group, entries }) {
            await at(fileSystem, path).setAccessControl(entries.map(controlOf), { owner, group });
        },
        async changeAccessBelow(fileSystem, path, { mode, entries }, abortSignal, onProgress) {
            const item = at(fileSystem, path);
            const options = {
                batchSize,
                abortSignal,
                continueOnFailure: true,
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
