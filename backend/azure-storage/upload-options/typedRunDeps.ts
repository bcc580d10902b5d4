import type { StorageHolder, StorageProvider } from "../storageItems.ts";
import type { BlobType, FileWriter } from "./blobTypesPort.ts";

/** What the upload of files of any type stands on. */
export interface TypedRunDeps {
    providerOf: (holder: StorageHolder) => Promise<StorageProvider>;
    writerOf: (holder: StorageHolder, type: BlobType) => Promise<FileWriter>;
}
