import { createBlobProvider } from "./blobProvider.ts";
import { createSdkBlobPort } from "./sdkBlobPort.ts";
import type { StorageTools } from "./storageAreas.ts";
import { storageError, StorageRefusal } from "./storageErrors.ts";
import type { StorageHolder, StorageProvider } from "./storageItems.ts";

/** What reads and changes the folders and files of a container or a share. */
export async function providerOf({ clients }: Pick<StorageTools, "clients">, { account, kind }: StorageHolder): Promise<StorageProvider> {
    if (kind === "share") {
        throw new StorageRefusal(storageError("unsupported", "File shares can't be opened yet."));
    }
    return createBlobProvider(createSdkBlobPort(await clients.blob(account)));
}
