import { setTimeout as wait } from "node:timers/promises";
import type { TableClient, TableServiceClient } from "@azure/data-tables";
import type { BlobServiceClient, PipelineLike } from "@azure/storage-blob";
import type { DataLakeServiceClient } from "@azure/storage-file-datalake";
import type { ShareServiceClient } from "@azure/storage-file-share";
import type { QueueServiceClient } from "@azure/storage-queue";
import { endpointOf, type StorageAccess, type StorageService } from "./accounts/storageAccount.ts";
import { noteServiceTime } from "./serviceClock.ts";
import { noteRepeated, wasRejected } from "./lostAnswers.ts";
import { nameLeases, type NamedLeases } from "./leases/leaseNaming.ts";
import { withTexts } from "./queues/messageTexts.ts";
import { agentFor } from "../azure-environments/agents.ts";
import { exactEntities } from "./tables/exactEntities.ts";

/** The vendor's clients for a saved account. Each call creates a new client, since the account may have changed. */
export interface StorageClients {
    access(account: string): Promise<StorageAccess>;
    blob(account: string): Promise<BlobServiceClient>;
    dataLake(account: string): Promise<DataLakeServiceClient>;
    share(account: string): Promise<ShareServiceClient>;
    queue(account: string): Promise<QueueServiceClient>;
    tables(account: string): Promise<TableServiceClient>;
    table(account: string, name: string): Promise<TableClient>;
}

/** The user waits for most answers, so failed requests are retried, but not for minutes. */
export const retryOptions = { maxTries: 3, retryDelayInMs: 500, maxRetryDelayInMs: 4000 };

/** Returns the service's address, including the signature if the account uses one. */
function urlOf({ account, secrets }: StorageAccess, service: StorageService): string {
    const endpoint = endpointOf(account, service);
    return account.access === "address" ? `${endpoint}?${secrets.signature ?? ""}` : endpoint;
}

/** Sends requests over our own connections, which use the proxy, if any, and have a time limit. */
export function withAgents<Pipeline extends PipelineLike>(pipeline: Pipeline, proxy: StorageAccess["proxy"], silence?: number): Pipeline {
    pipeline.factories.unshift({
        create: (next) => ({
            async sendRequest(request) {
                request.agent = agentFor(request.url, proxy, Number(request.headers.get("content-length") ?? 0), silence);
                const response = await next.sendRequest(request);
                noteServiceTime(response.headers.get("date"));
                return response;
            },
        }),
    });
    return pipeline;
}

/** How clients handle failures of the network or the service. */
export interface ClientHabits {
    /**
     * Sends requests that change something only once. If the answer is lost, it is unclear whether the change was made, and the service
     * would refuse to make it a second time. So the caller has to check.
     */
    changesOnce?: boolean;
    /** How long a connection may be silent, in milliseconds. */
    silence?: number;
}

/** Whether the network or the service failed, and not the request itself. A silent service is reported immediately. */
function isWorthRepeating(error: unknown): boolean {
    const { name, code, statusCode = 500 } = error as { name?: string; code?: string; statusCode?: number };
    return name === "RestError" && code !== "ETIMEDOUT" && (statusCode >= 500 || statusCode === 429 || statusCode === 408);
}

/** Repeats read-only requests, and all others for which this is safe. */
function repeat({ factories }: PipelineLike, isSafe: (url: string) => boolean): void {
    factories.unshift({
        create: (next) => ({
            async sendRequest(request) {
                const isRepeated = request.method === "GET" || request.method === "HEAD" || isSafe(request.url);
                let mayBeDone = false;
                for (let tries = 1; ; tries++) {
                    try {
                        return await next.sendRequest(request);
                    } catch (error) {
                        if (!isRepeated || tries === retryOptions.maxTries || request.abortSignal?.aborted || !isWorthRepeating(error)) {
                            throw mayBeDone ? noteRepeated(error, request.method) : error;
                        }
                        mayBeDone ||= !wasRejected(error);
                        await wait(retryOptions.retryDelayInMs * tries);
                    }
                }
            },
        }),
    });
}

interface ClientPackage<Client> {
    newPipeline: (credential: never, options: { retryOptions: { maxTries: number } }) => PipelineLike;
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
    { changesOnce, silence }: ClientHabits = {},
): Client {
    const { account, secrets } = access;
    const credential = {
        key: () => new vendor.StorageSharedKeyCredential(account.account, secrets.key ?? ""),
        address: () => new vendor.AnonymousCredential(),
        signIn: () => access.credential,
    }[account.access]();
    const pipeline = withAgents(vendor.newPipeline(credential as never, { retryOptions: { maxTries: 1 } }), access.proxy, silence);
    // A message that is sent twice is in the queue twice, so its receiver would do the work twice.
    repeat(pipeline, (url) => !changesOnce && !(service === "queue" && url.includes("/messages")));
    if (leases && service !== "queue") {
        nameLeases(pipeline, endpointOf(account, service), holderKinds[service], account.id, leases);
    }
    const shareOptions = {
        // File shares only accept a token if the program declares that it ignores access lists, as the role allows.
        fileRequestIntent: "backup",
        // Without these options "a." would become "a", which may be another file.
        allowTrailingDot: true,
        allowSourceTrailingDot: true,
    };
    return new vendor.Client(urlOf(access, service), pipeline as never, shareOptions as never);
}

async function tableOptions(access: StorageAccess, silence?: number) {
    const { AzureNamedKeyCredential, AzureSASCredential } = await import("@azure/data-tables");
    const { account, secrets } = access;
    const url = endpointOf(account, "table");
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
            agent: agentFor(url, access.proxy, 0, silence),
        },
    };
}

/** Creates clients that add Pelquin's leases to requests that change something. */
export function createStorageClients(access: StorageClients["access"], leases?: NamedLeases, habits?: ClientHabits): StorageClients {
    return {
        access,
        async blob(account) {
            const vendor = await import("@azure/storage-blob");
            return connect(await access(account), "blob", { ...vendor, Client: vendor.BlobServiceClient }, leases, habits);
        },
        async dataLake(account) {
            const vendor = await import("@azure/storage-file-datalake");
            return connect(await access(account), "dfs", { ...vendor, Client: vendor.DataLakeServiceClient }, leases, habits);
        },
        async share(account) {
            const vendor = await import("@azure/storage-file-share");
            return connect(await access(account), "file", { ...vendor, Client: vendor.ShareServiceClient }, leases, habits);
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
            return connect(
                await access(account),
                "queue",
                { ...vendor, newPipeline, Client: vendor.QueueServiceClient },
                undefined,
                habits,
            );
        },
        async tables(account) {
            const { TableServiceClient } = await import("@azure/data-tables");
            const { url, credential, options } = await tableOptions(await access(account), habits?.silence);
            return new TableServiceClient(url, credential as never, options);
        },
        async table(account, name) {
            const { TableClient } = await import("@azure/data-tables");
            const { url, credential, options } = await tableOptions(await access(account), habits?.silence);
            return new TableClient(url, name, credential as never, options);
        },
    };
}

/** How long a client is reused, in milliseconds. */
const keptFor = 1000;

/** For callers that need a client for each of thousands of files: reads the account at most once a second. */
export function keepClients(...[access, leases, habits]: Parameters<typeof createStorageClients>): StorageClients {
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
    const clients = createStorageClients(keep("access", access), leases, habits);
    return {
        // Clients for tables can't be shared.
        ...clients,
        blob: keep("blob", clients.blob),
        dataLake: keep("dataLake", clients.dataLake),
        share: keep("share", clients.share),
    };
}
