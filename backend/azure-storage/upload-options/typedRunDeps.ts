import type { StorageHolder, StorageProvider } from "../storageItems.ts";
import type { BlobType, FileWriter } from "./blobTypesPort.ts";

/** What the upload of files of any type stands on. */
export interface TypedRunDeps {
    providerOf: (holder: StorageHolder) => Promise<StorageProvider>;
    /** `replaces` says that large files will take the place of others: not every way is open for that. */
    writerOf: (holder: StorageHolder, type: BlobType, replaces: boolean) => Promise<FileWriter>;
}
