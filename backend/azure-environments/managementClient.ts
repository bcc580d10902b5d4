import { getClient, type HttpResponse } from "@azure-rest/core-client";
import { createHttpPoller, type OperationResponse, type OperationState, type PollerLike } from "@azure/core-lro";
import type { HttpClient } from "@azure/core-rest-pipeline";
import type { TokenCredential } from "@azure/identity";
import { azureEnvironments, type AzureEnvironmentId } from "./azureEnvironments.ts";

/** Paths begin with "/subscriptions". Each kind of resource has its own API versions. */
export interface ManagementClient {
    /** The elements of a list, a page at a time. */
    list<Item>(path: string, version: string, signal: AbortSignal): AsyncGenerator<Item[]>;
    get<Answer>(path: string, version: string, signal?: AbortSignal): Promise<Answer>;
    post<Answer>(path: string, version: string, signal: AbortSignal): Promise<Answer>;
    /** Starts a long operation of the service. The text from its poller (`serialize`) lets another client follow it. */
    start<Answer>(method: "put" | "post" | "delete", path: string, version: string, body?: object): Operation<Answer>;
    follow<Answer>(text: string): Operation<Answer>;
}

export type Operation<Answer> = PollerLike<OperationState<Answer>, Answer>;

/** In milliseconds. */
const betweenQuestions = 2000;

/** When this service refuses a request, the code and the text are in the body. */
function answerOf({ status, body }: HttpResponse): unknown {
    if (!status.startsWith("2")) {
        const { code, message } = ((body ?? {}) as { error?: { code?: string; message?: string } }).error ?? {};
        throw Object.assign(new Error(message ?? `Azure's management returned the status ${status}.`), {
            code,
            statusCode: Number(status),
        });
    }
    return body;
}

function operationResponse(response: HttpResponse): OperationResponse {
    const body = answerOf(response);
    return { flatResponse: response, rawResponse: { ...response, statusCode: Number(response.status), body } } as OperationResponse;
}

/** `pause` is the time (in ms) between two polls of a long operation. */
export function createManagementClient(
    environment: AzureEnvironmentId,
    credential: TokenCredential,
    httpClient: HttpClient,
    pause = betweenQuestions,
): ManagementClient {
    const { management } = azureEnvironments[environment];
    // Without a scope, the client requests a token for the public cloud.
    const client = getClient(management, credential, { httpClient, credentials: { scopes: [`${management}/.default`] } });

    const poll = <Answer>(sendInitialRequest: () => Promise<OperationResponse>, restoreFrom?: string): Operation<Answer> =>
        createHttpPoller<Answer, OperationState<Answer>>(
            {
                sendInitialRequest,
                sendPollRequest: async (path, options) =>
                    operationResponse(await client.pathUnchecked(path).get({ abortSignal: options?.abortSignal as AbortSignal })),
            },
            {
                restoreFrom,
                intervalInMs: pause,
                processResult: async (response) => (response as { body: Answer }).body,
            },
        );

    return {
        async *list<Item>(path: string, version: string, abortSignal: AbortSignal) {
            let page = client.pathUnchecked(path).get({ abortSignal, queryParameters: { "api-version": version } });
            for (;;) {
                const { value, nextLink } = answerOf(await page) as { value: Item[]; nextLink?: string };
                yield value;
                if (!nextLink) {
                    return;
                }
                page = client.pathUnchecked(nextLink).get({ abortSignal });
            }
        },
        get: async <Answer>(path: string, version: string, abortSignal?: AbortSignal) =>
            answerOf(await client.pathUnchecked(path).get({ abortSignal, queryParameters: { "api-version": version } })) as Answer,
        post: async <Answer>(path: string, version: string, abortSignal: AbortSignal) =>
            answerOf(await client.pathUnchecked(path).post({ abortSignal, queryParameters: { "api-version": version } })) as Answer,
        start: (method, path, version, body) =>
            poll(async () =>
                operationResponse(await client.pathUnchecked(path)[method]({ body, queryParameters: { "api-version": version } })),
            ),
        follow: (text) =>
            poll(async () => {
                throw new Error("This work was never started.");
            }, text),
    };
}
