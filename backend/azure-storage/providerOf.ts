/*
 * Chooses how a container or a share is read and changed. A share gets a file provider at once.
 * For a container, `seeDataLake` decides between the Data Lake provider and the blob provider, and
 * if it gives no answer, the blob provider is wrapped so that folders can't be renamed.
 */
import { createBlobProvider } from "./blobProvider.ts";
import { createFileProvider } from "./files/fileProvider.ts";
import { resolveFileOps } from "./files/fileChannelRunner.ts";
import { dataLakeOf, seeDataLake } from "./hns/dataLakes.ts";
import { createHnsProvider } from "./hns/hnsProvider.ts";
import { createSdkBlobPort } from "./sdkBlobPort.ts";
import type { StorageTools } from "./storageAreas.ts";
import { storageError, StorageRefusal } from "./storageErrors.ts";
import { isFolder, type StorageHolder, type StorageProvider } from "./storageItems.ts";

/** Folders of a Data Lake would lose their access lists if their files were copied to a new folder. */
const withoutFolderMoves = (provider: StorageProvider): StorageProvider => ({
    ...provider,
    rename: {
        ...provider.rename,
        // Only the source decides: a folder is refused before any request of the rename is sent,
        // while a file goes on to the original `run` with the same arguments.
        async run(holder, from, ...rest) {
            if (isFolder(from)) {
                throw new StorageRefusal(
                    storageError(
                        "denied",
                        "The service doesn't show whether this account is a Data Lake, so its folders can't be renamed safely. Ask its administrator for the right to read the access lists, or to allow this computer in the firewall of its Data Lake address.",
                    ),
                );
            }
            await provider.rename.run(holder, from, ...rest);
        },
    },
});

/** Returns the provider that reads and changes the folders and files of a container or a share. */
export async function providerOf({ clients }: Pick<StorageTools, "clients">, holder: StorageHolder): Promise<StorageProvider> {
    if (holder.kind === "share") {
        return createFileProvider(await resolveFileOps(clients, holder.account));
    }
    // There are three answers: true, false and undefined. Treating undefined like false would
    // allow folder renames that lose access lists.
    const isLake = await seeDataLake(clients, holder);
    if (isLake) {
        return createHnsProvider(await dataLakeOf(clients, holder.account));
    }
    const provider = createBlobProvider(createSdkBlobPort(await clients.blob(holder.account)));
    return isLake === undefined ? withoutFolderMoves(provider) : provider;
}
