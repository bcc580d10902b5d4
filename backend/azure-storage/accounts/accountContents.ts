/*
 * Answers requests for what an account contains, for the accounts behind a sign-in, and for
 * whether an account works as entered. Names and offered accounts are sent on page by page as the
 * service returns them, so nothing is collected here. A test builds its own clients from the
 * access it is given and reads as little as possible per kind of content: the first page of the
 * normal list, or a look into the single item that the account is limited to.
 */
import { failureOf } from "../../../desktop/handlers.ts";
import type { Handlers } from "../../../desktop/requests.ts";
import { createManagementClient } from "../../azure-environments/managementClient.ts";
import { serviceError } from "../serviceErrors.ts";
import type { StorageTools } from "../storageAreas.ts";
import { createStorageClients, type StorageClients } from "../storageClients.ts";
import { createSdkTablePort } from "../tables/sdkTablePort.ts";
import { handleTableList } from "../tables/tableListHandler.ts";
import type { StorageContent, StorageContentRequests } from "./requests.ts";
import { findAccounts } from "./offeredAccounts.ts";
import { contentsOf } from "./storageAccount.ts";

/**
 * The most names in one page. 2500 containers therefore need at least three requests, and each
 * page is sent to the user as it comes.
 */
const pageSize = 1000;

const lists: Record<StorageContent, (clients: StorageClients, account: string, signal: AbortSignal) => AsyncGenerator<string[]>> = {
    async *containers(clients, account, abortSignal) {
        const client = await clients.blob(account);
        for await (const page of client.listContainers({ abortSignal }).byPage({ maxPageSize: pageSize })) {
            yield page.containerItems.map(({ name }) => name);
        }
    },
    // A page without `shareItems` counts as an empty one, and so does a page of queues without
    // `queueItems`.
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
    tables: (clients, account, signal) => handleTableList(createSdkTablePort(clients, account), signal),
};

/** Reads a little from the single item that a signed address gives access to. */
const looks: Record<StorageContent, (clients: StorageClients, account: string, name: string, signal: AbortSignal) => Promise<unknown>> = {
    async containers(clients, account, name, abortSignal) {
        const client = (await clients.blob(account)).getContainerClient(name);
        return client.listBlobsFlat({ abortSignal }).byPage({ maxPageSize: 1 }).next();
    },
    async shares(clients, account, name, abortSignal) {
        const client = (await clients.share(account)).getShareClient(name).rootDirectoryClient;
        return client.listFilesAndDirectories({ abortSignal }).byPage({ maxPageSize: 1 }).next();
    },
    // Peeking leaves the messages visible to other readers and doesn't raise their dequeue count,
    // so a test changes nothing in the queue.
    queues: async (clients, account, name, abortSignal) =>
        (await clients.queue(account)).getQueueClient(name).peekMessages({ abortSignal }),
    async tables(clients, account, name, abortSignal) {
        const client = await clients.table(account, name);
        return client.listEntities({ abortSignal }).byPage({ maxPageSize: 1 }).next();
    },
};

export const createStorageContentHandlers = ({
    clients,
    accessOf,
    credentials,
    httpClient,
}: StorageTools): Handlers<StorageContentRequests> => ({
    list: {
        async lasting({ signal, send }, account, content) {
            for await (const names of lists[content](clients, account, signal)) {
                await send(names);
            }
        },
    },
    offered: {
        async lasting({ signal, send }, signIn) {
            const { credential, environment } = await credentials.of(signIn);
            for await (const accounts of findAccounts(createManagementClient(environment, credential, httpClient), environment, signal)) {
                await send(accounts);
            }
        },
    },
    test: {
        async lasting({ signal }, account, given) {
            // Combines the given secrets with saved ones, so a form with unsaved changes can be
            // tested.
            const access = await accessOf(account, given);
            // These clients get the same access for whatever id they ask for, so the account
            // needn't be saved first.
            const tried = createStorageClients(async () => access);
            const { id, only } = account;
            return Promise.all(
                contentsOf(account).map(async (content) => {
                    try {
                        // Only the first step of the generator runs, and its result is dropped. An
                        // empty account passes too, because only an error counts as a failure.
                        await (only ? looks[content](tried, id, only.name, signal) : lists[content](tried, id, signal).next());
                        return { content };
                    } catch (error) {
                        // A cancelled request rejects as a whole. Any other error becomes the
                        // result of its own content, so if only the queues fail, the other kinds
                        // are still reported as reachable.
                        signal.throwIfAborted();
                        return { content, failure: failureOf(serviceError(error)) };
                    }
                }),
            );
        },
    },
});
