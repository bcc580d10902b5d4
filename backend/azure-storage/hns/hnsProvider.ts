/*
 * Builds a storage provider from one port, wrapping listing, renaming and folder creation while
 * reads and removals pass straight through.
 */
import type { StorageProvider } from "../storageItems.ts";
import type { FolderPort } from "./folderPort.ts";
import { createHnsListing } from "./hnsListing.ts";
import { createHnsMoveOps } from "./hnsMoveOps.ts";

export const createHnsProvider = (port: FolderPort): StorageProvider => ({
    ...createHnsListing(port),
    ...createHnsMoveOps(port),
    read: port.read,
    remove: port.remove,
});
