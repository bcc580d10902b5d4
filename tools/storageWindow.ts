import type { StorageAccess } from "../backend/azure-storage/accounts/storageAccount.ts";
import { STORAGE_ACCOUNT_CHANNELS, type StorageAccountRequests } from "../backend/azure-storage/accounts/requests.ts";
import { connectToApp } from "./backendTest.ts";
import type { WindowUnderTest } from "./windowTest.ts";

/** Saves an account in the running app, which is the only one to know its secrets, and reopens the window. */
export async function openWithAccount(window: WindowUnderTest, { account, secrets }: StorageAccess): Promise<void> {
    await window.page.close();
    const connection = await connectToApp(await window.app.newAddress());
    await connection.client<StorageAccountRequests>(STORAGE_ACCOUNT_CHANNELS).save(account, secrets);
    await window.open();
}
