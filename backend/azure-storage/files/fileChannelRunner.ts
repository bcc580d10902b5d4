import type { StorageClients } from "../storageClients.ts";
import type { FileSharePort } from "./fileSharePort.ts";
import { createSdkFileSharePort } from "./sdkFileSharePort.ts";

/** Returns the operations on the shares of a saved account. */
export const resolveFileOps = async (clients: Pick<StorageClients, "share">, account: string): Promise<FileSharePort> =>
    createSdkFileSharePort(await clients.share(account));

/** Handles a request whose first argument is the account, with the operations on its shares. */
export const fileChannelHandler =
    <Given extends unknown[], Answer>(
        clients: Pick<StorageClients, "share">,
        answer: (ops: FileSharePort, ...given: Given) => Promise<Answer>,
    ) =>
    async (account: string, ...given: Given): Promise<Answer> =>
        answer(await resolveFileOps(clients, account), ...given);
