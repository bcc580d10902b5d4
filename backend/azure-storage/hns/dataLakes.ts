import { endpointOf } from "../accounts/storageAccount.ts";
import { accountFacts } from "../properties/containerFacts.ts";
import type { StorageClients } from "../storageClients.ts";
import type { StorageHolder } from "../storageItems.ts";
import type { DataLakePort } from "./dataLakePort.ts";
import { createSdkDataLakePort } from "./sdkDataLakePort.ts";

export const dataLakeOf = async (clients: StorageClients, account: string): Promise<DataLakePort> =>
    createSdkDataLakePort(await clients.dataLake(account), await clients.blob(account));

/** What accounts have turned out to be, by their addresses. They never change. */
const known = new Map<string, boolean>();

/** Whether the account's folders are items of their own, with access lists. */
export async function isDataLake(clients: StorageClients, { account, name }: Omit<StorageHolder, "kind">): Promise<boolean> {
    const saved = (await clients.access(account)).account;
    const address = endpointOf(saved, "blob");
    let answer = known.get(address) ?? (await accountFacts(await clients.blob(account), name))?.isDataLake;
    if (answer === undefined && saved.endpoints && !saved.endpoints.dfs) {
        return false;
    }
    if (answer === undefined) {
        // Not every sign-in may see what kind of account it is. Only a Data Lake has an access list to read.
        try {
            await (await dataLakeOf(clients, account)).readAccess(name, "");
            answer = true;
        } catch (error) {
            if (((error as { statusCode?: number }).statusCode ?? 0) < 400) {
                throw error;
            }
            answer = false;
        }
    }
    known.set(address, answer);
    return answer;
}
