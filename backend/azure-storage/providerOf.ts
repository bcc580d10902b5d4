import { createBlobProvider } from "./blobProvider.ts";
import { createFileProvider } from "./files/fileProvider.ts";
import { resolveFileOps } from "./files/fileChannelRunner.ts";
import { dataLakeOf, isDataLake } from "./hns/dataLakes.ts";
import { createHnsProvider } from "./hns/hnsProvider.ts";
import { createSdkBlobPort } from "./sdkBlobPort.ts";
import type { StorageTools } from "./storageAreas.ts";
import type { StorageHolder, StorageProvider } from "./storageItems.ts";

/** What reads and changes the folders and files of a container or a share. */
export async function providerOf({ clients }: Pick<StorageTools, "clients">, holder: StorageHolder): Promise<StorageProvider> {
    if (holder.kind === "share") {
        return createFileProvider(await resolveFileOps(clients, holder.account));
    }
    return (await isDataLake(clients, holder))
        ? createHnsProvider(await dataLakeOf(clients, holder.account))
        : createBlobProvider(createSdkBlobPort(await clients.blob(holder.account)));
}
