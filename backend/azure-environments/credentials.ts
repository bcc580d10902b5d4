import { AsyncLocalStorage } from "node:async_hooks";
import { randomUUID } from "node:crypto";
import type { AccessToken, GetTokenOptions, TokenCredential } from "@azure/identity";
import type { HttpClient } from "@azure/core-rest-pipeline";
import { withTimeLimit } from "../../desktop/timeLimit.ts";
import { azureEnvironments, type AzureEnvironmentId } from "./azureEnvironments.ts";
import { SIGN_IN_NEEDED } from "./requests.ts";
import type { DeviceCode, SignIn, SignInOrder } from "./signIn.ts";
import { signInUnreachable } from "./signInErrors.ts";
import { storageError, StorageRefusal } from "./storageErrors.ts";
import { createTokenCache, type TokenKeeper } from "./tokenCache.ts";

export interface SignInKeeper extends TokenKeeper {
    signIn(id: string): Promise<SignIn>;
    saveSignIn(signIn: SignIn): Promise<void>;
}

export interface SignedIn {
    environment: AzureEnvironmentId;
    credential: TokenCredential;
}

export interface Credentials {
    /** The credential of a saved sign-in. It never opens a page by itself: if the sign-in has ended, it refuses. */
    of(signIn: string): Promise<SignedIn>;
    /** Asks the user to sign in, and saves the sign-in. */
    begin(order: SignInOrder, signal: AbortSignal, onCode: (code: DeviceCode) => void): Promise<SignIn>;
}

type VendorPackage = typeof import("@azure/identity");

/** In milliseconds. Nobody needs longer for a sign-in page. */
const longestSignIn = 15 * 60_000;
/** The time before its end (in ms) at which a token is renewed. */
const renewedBefore = 5 * 60_000;

const commandLine = { additionallyAllowedTenants: ["*"], processTimeoutInMs: 60_000 };

/** Caches tokens, so that the clients share them: the command-line tool takes half a second for each. */
function remember(credential: TokenCredential): TokenCredential {
    const known = new Map<string, AccessToken>();
    return {
        async getToken(scopes, options: GetTokenOptions = {}) {
            const key = `${[scopes].flat().join(" ")} ${options.tenantId ?? ""}`;
            const token = options.claims ? undefined : known.get(key);
            if (token && token.expiresOnTimestamp - renewedBefore > Date.now()) {
                return token;
            }
            const fresh = await credential.getToken(scopes, options);
            if (fresh) {
                known.set(key, fresh);
            }
            return fresh;
        },
    };
}

/** Whether the latest request for a token got no proper answer. */
const asking = new AsyncLocalStorage<{ isUnanswered: boolean }>();

const notingOutages = (httpClient: HttpClient): HttpClient => ({
    async sendRequest(request) {
        const call = asking.getStore() ?? { isUnanswered: false };
        call.isUnanswered = true;
        const response = await httpClient.sendRequest(request);
        call.isUnanswered = response.status >= 500 || response.status === 429;
        return response;
    },
});

/** The sign-in package reports that the sign-in has ended even if only the network has failed. */
const tellingOutages = (credential: TokenCredential): TokenCredential => ({
    async getToken(scopes, options) {
        const call = { isUnanswered: false };
        try {
            return await asking.run(call, () => credential.getToken(scopes, options));
        } catch (error) {
            const isOutage = call.isUnanswered && !options?.abortSignal?.aborted && (error as Error).name === "AuthenticationRequiredError";
            throw isOutage ? new StorageRefusal(signInUnreachable) : error;
        }
    },
});

/** The command-line tool returns only a token, which contains the user's name. */
function userOf(token: string): string {
    const { upn, unique_name, preferred_username, appid } = JSON.parse(
        Buffer.from(token.split(".")[1] ?? "", "base64url").toString() || "{}",
    ) as Record<string, string | undefined>;
    return upn ?? unique_name ?? preferred_username ?? appid ?? "Azure's command-line tool";
}

/** The command-line tool may be signed in as someone else by this time. That person's rights are never used. */
const onlyAs = (user: string, credential: TokenCredential): TokenCredential => ({
    async getToken(scopes, options) {
        const token = await credential.getToken(scopes, options);
        const present = token && userOf(token.token);
        if (present && present !== user) {
            throw new StorageRefusal(
                storageError(
                    "denied",
                    `Azure's command-line tool is now signed in as ${present}, no longer as ${user}. Run "az login" as ${user}, or edit the account and sign in as ${present}.`,
                    { code: SIGN_IN_NEEDED },
                ),
            );
        }
        return token;
    },
});

/** `httpClient` sends the requests to the services. */
export function createCredentials(keeper: SignInKeeper, httpClient: HttpClient): Credentials {
    const known = new Map<string, { begun?: number; credential: Promise<TokenCredential> }>();
    const cache = createTokenCache(keeper);

    async function load(): Promise<VendorPackage> {
        const vendor = await import("@azure/identity");
        cache.use(vendor);
        return vendor;
    }

    /** `cacheName` is the sign-in's id, or a temporary name while the user isn't known yet. */
    const optionsOf = (vendor: VendorPackage, cacheName: string, { environment, app, record }: SignInOrder & Pick<SignIn, "record">) => ({
        authorityHost: azureEnvironments[environment].authority,
        httpClient: notingOutages(httpClient),
        clientId: app?.client,
        tenantId: app?.tenant || "organizations",
        // Accounts may belong to other companies that have invited the user.
        additionallyAllowedTenants: ["*"],
        tokenCachePersistenceOptions: { enabled: true, name: cacheName },
        disableAutomaticAuthentication: true,
        ...(record !== undefined && { authenticationRecord: vendor.deserializeAuthenticationRecord(record) }),
    });

    async function make(signIn: SignIn): Promise<TokenCredential> {
        const vendor = await load();
        switch (signIn.way) {
            case "browser":
                return tellingOutages(
                    new vendor.InteractiveBrowserCredential({
                        ...optionsOf(vendor, signIn.id, signIn),
                        redirectUri: "http://localhost",
                    }),
                );
            case "deviceCode":
                return tellingOutages(new vendor.DeviceCodeCredential(optionsOf(vendor, signIn.id, signIn)));
            case "commandLine":
                return remember(onlyAs(signIn.user, new vendor.AzureCliCredential(commandLine)));
        }
    }

    async function ask(
        order: SignInOrder,
        cacheName: string,
        abortSignal: AbortSignal,
        onCode: (code: DeviceCode) => void,
    ): Promise<Omit<SignIn, "id">> {
        const vendor = await load();
        // Users who agree to one of the registered app's rights on the page agree to all of them.
        const scope = azureEnvironments[order.environment].storageScope;
        if (order.way === "commandLine") {
            const { token } = await new vendor.AzureCliCredential(commandLine).getToken(scope, { abortSignal });
            return { ...order, user: userOf(token) };
        }
        const credential =
            order.way === "browser"
                ? new vendor.InteractiveBrowserCredential({ ...optionsOf(vendor, cacheName, order), redirectUri: "http://localhost" })
                : new vendor.DeviceCodeCredential({
                      ...optionsOf(vendor, cacheName, order),
                      userPromptCallback: ({ userCode, verificationUri }) => onCode({ code: userCode, address: verificationUri }),
                  });
        const record = await credential.authenticate(scope, { abortSignal });
        return { ...order, user: record!.username, record: vendor.serializeAuthenticationRecord(record!) };
    }

    return {
        async of(id) {
            // The user may have signed out in the meantime, or signed in again.
            const signIn = await keeper.signIn(id).catch((error: Error) => {
                known.delete(id);
                cache.forget(id);
                throw error;
            });
            let one = known.get(id);
            if (!one || one.begun !== signIn.begun) {
                // The user may have signed in again in another process, so the tokens cached here are no longer valid.
                cache.forget(id);
                one = { begun: signIn.begun, credential: make(signIn) };
                known.set(id, one);
            }
            return { environment: signIn.environment, credential: await one.credential };
        },
        async begin({ environment, way, app }, signal, onCode) {
            const end = withTimeLimit(signal, longestSignIn);
            const cacheName = randomUUID();
            const given = await new Promise<Omit<SignIn, "id">>((resolve, reject) => {
                // The page in the browser can't be closed from here. A sign-in there after this has no effect.
                end.addEventListener("abort", () => reject(end.reason as Error));
                ask({ environment, way, app }, cacheName, end, onCode).then(resolve, reject);
            });
            const signIn = { id: `${environment} ${given.user}`, ...given, begun: Date.now() };
            await cache.keepAs(signIn.id, cacheName);
            await keeper.saveSignIn(signIn);
            known.set(signIn.id, { begun: signIn.begun, credential: make(signIn) });
            return signIn;
        },
    };
}
