import type { Handlers } from "../../../desktop/requests.ts";
import type { StorageTools } from "../storageAreas.ts";
import type { StorageClients } from "../storageClients.ts";
import type { StorageContent, StorageContentRequests } from "./requests.ts";

const pageSize = 1000;

const lists: Record<StorageContent, (clients: StorageClients, account: string, signal: AbortSignal) => AsyncGenerator<string[]>> = {
    async *containers(clients, account, abortSignal) {
        const client = await clients.blob(account);
        for await (const page of client.listContainers({ abortSignal }).byPage({ maxPageSize: pageSize })) {
            yield page.containerItems.map(({ name }) => name);
        }
    },
    async *shares(clients, account, abortSignal) {
        const client = await clients.share(account);
        for await (const page of client.listShares({ abortSignal }).byPage({ maxPageSize: pageSize })) {
            yield (page.shareItems ?? []).map(({ name }) => name);
        }
    },
    async *queues(clients, account, abortSignal) {
        const client = await clients.queue(account);
        for await (const page of client.listQueues({ abortSignal }).byPage({ maxPageSize: pageSize })) {
            yield (page.queueItems ?? []).map(({ name }) => name);
        }
    },
    async *tables(clients, account, abortSignal) {
        const client = await clients.tables(account);
        for await (const page of client.listTables({ abortSignal }).byPage({ maxPageSize: pageSize })) {
            yield page.map(({ name }) => name!);
        }
    },
};

export const createStorageContentHandlers = ({ clients }: StorageTools): Handlers<StorageContentRequests> => ({
    list: {
        async lasting({ signal, send }, account, content) {
            for await (const names of lists[content](clients, account, signal)) {
                await send(names);
            }
        },
    },
});
