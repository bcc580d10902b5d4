import type { Agent } from "node:https";
import type { TableClient, TableServiceClient } from "@azure/data-tables";
import type { BlobServiceClient, PipelineLike } from "@azure/storage-blob";
import type { DataLakeServiceClient } from "@azure/storage-file-datalake";
import type { ShareServiceClient } from "@azure/storage-file-share";
import type { QueueServiceClient } from "@azure/storage-queue";
import { endpointOf, type StorageAccess, type StorageService } from "./accounts/storageAccount.ts";
import { nameLeases, type NamedLeases } from "./leases/leaseNaming.ts";
import { withTexts } from "./queues/messageTexts.ts";
import { proxyAgentOf } from "../azure-environments/proxyAgent.ts";
import { exactEntities } from "./tables/exactEntities.ts";

/** The vendor's clients for a saved account. Each is made anew: the account may have changed. */
export interface StorageClients {
    access(account: string): Promise<StorageAccess>;
    blob(account: string): Promise<BlobServiceClient>;
    dataLake(account: string): Promise<DataLakeServiceClient>;
    share(account: string): Promise<ShareServiceClient>;
    queue(account: string): Promise<QueueServiceClient>;
    tables(account: string): Promise<TableServiceClient>;
    table(account: string, name: string): Promise<TableClient>;
}

/** Somebody waits for most answers: what fails is tried again, but not for minutes. */
export const retryOptions = { maxTries: 3, retryDelayInMs: 500, maxRetryDelayInMs: 4000 };

/** The service's address, with the signature where the account is reached by one. */
function urlOf({ account, secrets }: StorageAccess, service: StorageService): string {
    const endpoint = endpointOf(account, service);
    return account.access === "address" ? `${endpoint}?${secrets.signature ?? ""}` : endpoint;
}

/** Leads the requests through the network's proxy, if there is one. */
export function withAgent<Pipeline extends PipelineLike>(pipeline: Pipeline, agent: Agent | undefined): Pipeline {
    if (agent) {
        pipeline.factories.unshift({
            create: (next) => ({
                sendRequest(request) {
                    request.agent = agent;
                    return next.sendRequest(request);
                },
            }),
        });
    }
    return pipeline;
}

interface ClientPackage<Client> {
    newPipeline: (credential: never, options: { retryOptions: typeof retryOptions }) => PipelineLike;
    StorageSharedKeyCredential: new (account: string, key: string) => unknown;
    AnonymousCredential: new () => unknown;
    Client: new (url: string, pipeline: never, options?: never) => Client;
}

const holderKinds = { blob: "container", dfs: "container", file: "share" } as const;

function connect<Client>(
    access: StorageAccess,
    service: keyof typeof holderKinds | "queue",
    vendor: ClientPackage<Client>,
    leases?: NamedLeases,
): Client {
    const { account, secrets } = access;
    const credential = {
        key: () => new vendor.StorageSharedKeyCredential(account.account, secrets.key ?? ""),
        address: () => new vendor.AnonymousCredential(),
        signIn: () => access.credential,
    }[account.access]();
    const pipeline = withAgent(vendor.newPipeline(credential as never, { retryOptions }), proxyAgentOf(access, service));
    if (leases && service !== "queue") {
        nameLeases(pipeline, endpointOf(account, service), holderKinds[service], account.id, leases);
    }
    const shareOptions = {
        // File shares take a token only from programs that say that they read past the access lists, as the role allows.
        fileRequestIntent: "backup",
        // Without these "a." would be "a", which may be another file.
        allowTrailingDot: true,
        allowSourceTrailingDot: true,
    };
    return new vendor.Client(urlOf(access, service), pipeline as never, shareOptions as never);
}

async function tableOptions(access: StorageAccess) {
    const { AzureNamedKeyCredential, AzureSASCredential } = await import("@azure/data-tables");
    const { account, secrets } = access;
    const url = endpointOf(account, "table");
    const agent = proxyAgentOf(access, "table");
    return {
        url,
        credential: {
            key: () => new AzureNamedKeyCredential(account.account, secrets.key ?? ""),
            address: () => new AzureSASCredential(secrets.signature ?? ""),
            signIn: () => access.credential,
        }[account.access](),
        options: {
            allowInsecureConnection: url.startsWith("http:"),
            retryOptions: { maxRetries: 2, retryDelayInMs: 500, maxRetryDelayInMs: 4000 },
            additionalPolicies: [exactEntities],
            ...(agent && { agent }),
        },
    };
}

/** The clients name the leases that Pelquin holds wherever they change something. */
export function createStorageClients(access: StorageClients["access"], leases?: NamedLeases): StorageClients {
    return {
        access,
        async blob(account) {
            const vendor = await import("@azure/storage-blob");
            return connect(await access(account), "blob", { ...vendor, Client: vendor.BlobServiceClient }, leases);
        },
        async dataLake(account) {
            const vendor = await import("@azure/storage-file-datalake");
            return connect(await access(account), "dfs", { ...vendor, Client: vendor.DataLakeServiceClient }, leases);
        },
        async share(account) {
            const vendor = await import("@azure/storage-file-share");
            return connect(await access(account), "file", { ...vendor, Client: vendor.ShareServiceClient }, leases);
        },
        async queue(account) {
            const vendor = await import("@azure/storage-queue");
            const newPipeline = (...given: Parameters<typeof vendor.newPipeline>): PipelineLike => {
                const pipeline = vendor.newPipeline(...given);
                pipeline.factories.unshift({
                    create: (next) => ({
                        sendRequest(request) {
                            if (typeof request.body === "string") {
                                request.body = withTexts(request.body);
                            }
                            return next.sendRequest(request);
                        },
                    }),
                });
                return pipeline;
            };
            return connect(await access(account), "queue", { ...vendor, newPipeline, Client: vendor.QueueServiceClient });
        },
        async tables(account) {
            const { TableServiceClient } = await import("@azure/data-tables");
            const { url, credential, options } = await tableOptions(await access(account));
            return new TableServiceClient(url, credential as never, options);
        },
        async table(account, name) {
            const { TableClient } = await import("@azure/data-tables");
            const { url, credential, options } = await tableOptions(await access(account));
            return new TableClient(url, name, credential as never, options);
        },
    };
}

/** How long a client serves (ms). */
const keptFor = 1000;

/** For whoever needs one for each of thousands of files: the account is asked for once a second, and not for each of them. */
export function keepClients(clients: StorageClients): StorageClients {
    const kept = new Map<string, { client: Promise<unknown>; until: number }>();
    const keep =
        <Given extends string[], Client>(name: string, make: (...given: Given) => Promise<Client>) =>
        (...given: Given): Promise<Client> => {
            const key = JSON.stringify([name, ...given]);
            const known = kept.get(key);
            if (known && performance.now() < known.until) {
                return known.client as Promise<Client>;
            }
            const client = make(...given);
            kept.set(key, { client, until: performance.now() + keptFor });
            client.catch(() => kept.delete(key));
            return client;
        };
    return {
        // Those of tables take no second user.
        ...clients,
        access: keep("access", clients.access),
        blob: keep("blob", clients.blob),
        dataLake: keep("dataLake", clients.dataLake),
        share: keep("share", clients.share),
    };
}
