import { createDefaultHttpClient, type HttpClient } from "@azure/core-rest-pipeline";
import type { StorageAccess } from "../azure-storage/accounts/storageAccount.ts";
import { agentFor } from "./agents.ts";

/** Sends requests of the vendor's packages through the network's proxy. */
export function createHttpClient(proxy: () => Promise<StorageAccess["proxy"]>): HttpClient {
    const client = createDefaultHttpClient();
    return {
        async sendRequest(request) {
            request.agent = agentFor(request.url, await proxy());
            return client.sendRequest(request);
        },
    };
}
