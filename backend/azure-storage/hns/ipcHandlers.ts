import type { Handlers } from "../../../desktop/requests.ts";
import type { StorageTools } from "../storageAreas.ts";
import { createAclRecursiveHandler } from "./acl/aclStart.ts";
import { runRetry } from "./acl/aclRetryItem.ts";
import { dataLakeOf, isDataLake } from "./dataLakes.ts";
import { createHnsAclOps } from "./hnsAclOps.ts";
import type { LakeRequests } from "./requests.ts";

export { S8_CHANNELS } from "./requests.ts";

export function createS8Handlers({ clients }: Pick<StorageTools, "clients">): Handlers<LakeRequests> {
    const portOf = (account: string) => dataLakeOf(clients, account);
    return {
        isDataLake: (holder) => isDataLake(clients, holder),
        readAccess: async ({ account, name }, path) => createHnsAclOps(await portOf(account)).read(name, path),
        saveAccess: async ({ account, name }, path, read, wanted) => createHnsAclOps(await portOf(account)).save(name, path, read, wanted),
        changeBelow: createAclRecursiveHandler(portOf),
        retryBelow: {
            lasting: async ({ signal, send }, change, failed) =>
                runRetry(await portOf(change.holder.account), change, failed, signal, (progress) => void send(progress)),
        },
    };
}
