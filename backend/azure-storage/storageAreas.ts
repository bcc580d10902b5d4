import type { HttpClient } from "@azure/core-rest-pipeline";
import type { Credentials } from "../azure-environments/credentials.ts";
import type { HandlerTable } from "../../desktop/handlers.ts";
import { SIGN_IN_CHANNELS, type SignInRequests } from "../azure-environments/requests.ts";
import { createSignInHandlers } from "../azure-environments/signInHandlers.ts";
import { createKeyAccessHandlers } from "./data-access/keyAccessIpc.ts";
import { KEY_ACCESS_CHANNELS, type KeyAccessRequests } from "./data-access/requests.ts";
import { createStorageContentHandlers } from "./accounts/accountContents.ts";
import { STORAGE_CONTENT_CHANNELS, type StorageContentRequests } from "./accounts/requests.ts";
import type { StorageAccess, StorageAccount, StorageSecrets } from "./accounts/storageAccount.ts";
import { createApCopyHandlers } from "./copy/ipcHandlers.ts";
import { COPY_CHANNELS, type CopyRequests } from "./copy/requests.ts";
import { createDiskHandlers } from "../azure-disks/ipcHandlers.ts";
import { DISK_CHANNELS, type DiskRequests } from "../azure-disks/requests.ts";
import { createPropertiesHandlers } from "./properties/ipcHandlers.ts";
import { PROPERTY_CHANNELS, type PropertyRequests } from "./properties/requests.ts";
import { createSasHandlers } from "./sas/ipcHandlers.ts";
import { SAS_CHANNELS, type SasRequests } from "./sas/requests.ts";
import { createStorageFolderHandlers } from "./folders/ipcHandlers.ts";
import { STORAGE_FOLDER_CHANNELS, type StorageFolderRequests } from "./folders/requests.ts";
import { createApHistoryHandlers } from "./history/ipcHandlers.ts";
import { AP_HISTORY_CHANNELS, type HistoryRequests } from "./history/requests.ts";
import { createLeasesHandlers } from "./leases/ipcHandlers.ts";
import type { LeaseStore } from "./leases/leaseStore.ts";
import { createS5Handlers } from "./queues/ipcHandlers.ts";
import { S5_CHANNELS, type QueueRequests } from "./queues/requests.ts";
import { createFileShareHandlers } from "./files/ipcHandlers.ts";
import { FILE_SHARE_CHANNELS, type FileShareRequests } from "./files/requests.ts";
import { createS8Handlers, S8_CHANNELS } from "./hns/ipcHandlers.ts";
import type { LakeRequests } from "./hns/requests.ts";
import { createSearchHandlers } from "./search/ipcHandlers.ts";
import { STORAGE_SEARCH_CHANNELS, type StorageSearchRequests } from "./search/requests.ts";
import { LEASE_CHANNELS, type LeaseRequests } from "./leases/requests.ts";
import type { StorageClients } from "./storageClients.ts";
import { createS4Handlers, S4_CHANNELS } from "./tables/ipcHandlers.ts";
import type { TableRequests } from "./tables/requests.ts";
import { createUploadsOpenHandlers } from "./upload-options/ipcHandlers.ts";
import { UPLOAD_CHANNELS, type UploadRequests } from "./upload-options/requests.ts";

/** What the handlers of each area need. */
export interface StorageTools {
    clients: StorageClients;
    /** For work that is repeated without the user. It asks for a missing key only once after each start. */
    backgroundClients: StorageClients;
    /** Returns the access for an account that isn't saved, or has unsaved changes. Secrets that aren't given are taken from the keyring. */
    accessOf(account: StorageAccount, given: StorageSecrets): Promise<StorageAccess>;
    saveAccount(account: StorageAccount, secrets: StorageSecrets): Promise<StorageAccount>;
    credentials: Credentials;
    /** For requests to other services of Azure. */
    httpClient: HttpClient;
    /** Returns the proxy of the network settings. */
    proxy(): Promise<StorageAccess["proxy"]>;
    /** The folder in the user data in which areas can store files. */
    folder: string;
    /** Pelquin's leases. The clients add them to requests that change something. */
    leases: LeaseStore;
}

/** Registers all handlers of the storage process. The channels of an area begin with "storage:". */
export function registerStorageAreas({ handle }: Pick<HandlerTable, "handle">, tools: StorageTools): void {
    handle<StorageContentRequests>(STORAGE_CONTENT_CHANNELS, createStorageContentHandlers(tools));
    handle<SignInRequests>(SIGN_IN_CHANNELS, createSignInHandlers(tools));
    handle<KeyAccessRequests>(KEY_ACCESS_CHANNELS, createKeyAccessHandlers(tools));
    handle<PropertyRequests>(PROPERTY_CHANNELS, createPropertiesHandlers(tools));
    handle<SasRequests>(SAS_CHANNELS, createSasHandlers(tools));
    handle<StorageFolderRequests>(STORAGE_FOLDER_CHANNELS, createStorageFolderHandlers(tools));
    handle<CopyRequests>(COPY_CHANNELS, createApCopyHandlers(tools));
    handle<UploadRequests>(UPLOAD_CHANNELS, createUploadsOpenHandlers(tools));
    handle<LeaseRequests>(LEASE_CHANNELS, createLeasesHandlers(tools));
    handle<HistoryRequests>(AP_HISTORY_CHANNELS, createApHistoryHandlers(tools));
    handle<StorageSearchRequests>(STORAGE_SEARCH_CHANNELS, createSearchHandlers(tools));
    handle<FileShareRequests>(FILE_SHARE_CHANNELS, createFileShareHandlers(tools));
    handle<LakeRequests>(S8_CHANNELS, createS8Handlers(tools));
    handle<TableRequests>(S4_CHANNELS, createS4Handlers(tools));
    handle<DiskRequests>(DISK_CHANNELS, createDiskHandlers(tools));
    handle<QueueRequests>(S5_CHANNELS, createS5Handlers(tools));
}
