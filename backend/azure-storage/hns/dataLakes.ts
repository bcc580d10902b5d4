import { endpointOf } from "../accounts/storageAccount.ts";
import { accountFacts } from "../properties/containerFacts.ts";
import type { StorageClients } from "../storageClients.ts";
import type { StorageHolder } from "../storageItems.ts";
import type { DataLakePort } from "./dataLakePort.ts";
import { createSdkDataLakePort } from "./sdkDataLakePort.ts";

export const dataLakeOf = async (clients: StorageClients, account: string): Promise<DataLakePort> =>
    createSdkDataLakePort(await clients.dataLake(account), await clients.blob(account));

/**
 * Whether each container is in a Data Lake, by container and sign-in, since some sign-ins can't see it. This never changes for an account.
 */
const known = new Map<string, boolean>();

/**
 * Whether the service refused this sign-in or this computer, which says nothing about the account. A private network may only know the
 * account's address for blobs.
 */
function isClosed(error: unknown): boolean {
    const { statusCode, code, details } = error as { statusCode?: number; code?: string; details?: { errorCode?: string } };
    return statusCode === 401 || /^(?:Authorization(?:Failure|PermissionMismatch)|ENOTFOUND)$/.test(code ?? details?.errorCode ?? "");
}

/** Whether the request itself failed: the service is busy, or the container doesn't exist. */
function isNoAnswer(error: unknown): boolean {
    const { statusCode = 0, code, details } = error as { statusCode?: number; code?: string; details?: { errorCode?: string } };
    const isHolderMissing = /^(?:Container|Filesystem)(?:NotFound|BeingDeleted)$/i.test(code ?? details?.errorCode ?? "");
    return statusCode < 400 || statusCode >= 500 || statusCode === 408 || statusCode === 429 || isHolderMissing;
}

/** Whether the account has real folders with access lists. Returns undefined if this can't be determined now. */
export async function seeDataLake(clients: StorageClients, { account, name }: Omit<StorageHolder, "kind">): Promise<boolean | undefined> {
    const saved = (await clients.access(account)).account;
    const key = JSON.stringify([endpointOf(saved, "blob"), name, saved.access, saved.signIn]);
    let answer = known.get(key) ?? (await accountFacts(await clients.blob(account), name))?.isDataLake;
    if (answer === undefined && saved.endpoints && !saved.endpoints.dfs) {
        return false;
    }
    if (answer === undefined) {
        // Not every sign-in may see the kind of account. Only in a Data Lake can an access list be read.
        try {
            await (await dataLakeOf(clients, account)).readAccess(name, "");
            answer = true;
        } catch (error) {
            if (isClosed(error)) {
                return undefined;
            }
            if (isNoAnswer(error)) {
                throw error;
            }
            answer = false;
        }
    }
    known.set(key, answer);
    return answer;
}

export const isDataLake = async (clients: StorageClients, holder: Omit<StorageHolder, "kind">): Promise<boolean> =>
    (await seeDataLake(clients, holder)) ?? false;
