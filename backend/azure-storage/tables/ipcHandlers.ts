import type { Handlers } from "../../../desktop/requests.ts";
import type { StorageTools } from "../storageAreas.ts";
import type { TableRequests } from "./requests.ts";
import { createSdkTablePort } from "./sdkTablePort.ts";
import { executeTableWrites } from "./tableWrites.ts";

export { S4_CHANNELS } from "./requests.ts";

export const createS4Handlers = ({ clients }: StorageTools): Handlers<TableRequests> => ({
    create: (account, table) => createSdkTablePort(clients, account).create(table),
    remove: (account, table) => createSdkTablePort(clients, account).remove(table),
    page: {
        lasting: ({ signal }, account, table, filter, from, count) =>
            createSdkTablePort(clients, account).page(table, filter, from, count, signal),
    },
    write: {
        lasting: ({ signal, send }, account, table, writes) =>
            executeTableWrites(createSdkTablePort(clients, account), table, writes, signal, send),
    },
});
