import { endpointOf } from "../accounts/storageAccount.ts";
import { accountFacts } from "../properties/containerFacts.ts";
import type { StorageClients } from "../storageClients.ts";
import type { StorageHolder } from "../storageItems.ts";
import type { DataLakePort } from "./dataLakePort.ts";
import { createSdkDataLakePort } from "./sdkDataLakePort.ts";

export const dataLakeOf = async (clients: StorageClients, account: string): Promise<DataLakePort> =>
    createSdkDataLakePort(await clients.dataLake(account), await clients.blob(account));

/** What containers' accounts have turned out to be, for each way in: some don't show it. An account never changes. */
const known = new Map<string, boolean>();

/** Whether the account's folders are items of their own, with access lists. */
export async function isDataLake(clients: StorageClients, { account, name }: Omit<StorageHolder, "kind">): Promise<boolean> {
    const saved = (await clients.access(account)).account;
    const key = JSON.stringify([endpointOf(saved, "blob"), name, saved.access, saved.signIn]);
    let answer = known.get(key) ?? (await accountFacts(await clients.blob(account), name))?.isDataLake;
    if (answer === undefined && saved.endpoints && !saved.endpoints.dfs) {
        return false;
    }
    if (answer === undefined) {
        // Not every sign-in may see what kind of account it is. Only a Data Lake has an access list to read.
        try {
            await (await dataLakeOf(clients, account)).readAccess(name, "");
            answer = true;
        } catch (error) {
            const { statusCode = 0 } = error as { statusCode?: number };
            if (statusCode < 400 || statusCode >= 500) {
                throw error;
            }
            answer = false;
        }
    }
    known.set(key, answer);
    return answer;
}
