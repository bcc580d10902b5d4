import type { StorageHolder, StorageProvider } from "../storageItems.ts";
import type { BlobType, FileWriter } from "./blobTypesPort.ts";

/** What uploads of all blob types need. */
export interface TypedRunDeps {
    providerOf: (holder: StorageHolder) => Promise<StorageProvider>;
    /** `replaces` means that large files will replace existing ones, which not every writer supports. */
    writerOf: (holder: StorageHolder, type: BlobType, replaces: boolean) => Promise<FileWriter>;
}
