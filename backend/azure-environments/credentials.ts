import { randomUUID } from "node:crypto";
import type { AccessToken, GetTokenOptions, TokenCredential } from "@azure/identity";
import type { HttpClient } from "@azure/core-rest-pipeline";
import { azureEnvironments, type AzureEnvironmentId } from "./azureEnvironments.ts";
import type { DeviceCode, SignIn, SignInOrder } from "./signIn.ts";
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
    /** What a saved sign-in shows to the services. It never opens a page by itself: one that has ended refuses. */
    of(signIn: string): Promise<SignedIn>;
    /** Has somebody sign in, and keeps it. */
    begin(order: SignInOrder, signal: AbortSignal, onCode: (code: DeviceCode) => void): Promise<SignIn>;
}

type VendorPackage = typeof import("@azure/identity");

/** In milliseconds. Nobody sits before a sign-in page for longer. */
const longestSignIn = 15 * 60_000;
/** A token is renewed so long (in milliseconds) before its end. */
const renewedBefore = 5 * 60_000;

const commandLine = { additionallyAllowedTenants: ["*"], processTimeoutInMs: 60_000 };

/** Asks for a token once, and not anew for each client: the command-line tool takes half a second for each. */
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

/** The command-line tool gives nothing but a token, which names the person. */
function userOf(token: string): string {
    const { upn, unique_name, preferred_username, appid } = JSON.parse(
        Buffer.from(token.split(".")[1] ?? "", "base64url").toString() || "{}",
    ) as Record<string, string | undefined>;
    return upn ?? unique_name ?? preferred_username ?? appid ?? "Azure's command-line tool";
}

/** `httpClient` leads to the services. */
export function createCredentials(keeper: SignInKeeper, httpClient: HttpClient): Credentials {
    const known = new Map<string, Promise<SignedIn>>();
    const cache = createTokenCache(keeper);

    async function load(): Promise<VendorPackage> {
        const vendor = await import("@azure/identity");
        cache.use(vendor);
        return vendor;
    }

    const optionsOf = (vendor: VendorPackage, { id, environment, app, record }: Omit<SignIn, "user">) => ({
        authorityHost: azureEnvironments[environment].authority,
        httpClient,
        clientId: app?.client,
        tenantId: app?.tenant || "organizations",
        // Accounts may belong to other companies, which have invited the person.
        additionallyAllowedTenants: ["*"],
        tokenCachePersistenceOptions: { enabled: true, name: id },
        disableAutomaticAuthentication: true,
        ...(record !== undefined && { authenticationRecord: vendor.deserializeAuthenticationRecord(record) }),
    });

    async function make(signIn: SignIn): Promise<TokenCredential> {
        const vendor = await load();
        switch (signIn.way) {
            case "browser":
                return new vendor.InteractiveBrowserCredential({ ...optionsOf(vendor, signIn), redirectUri: "http://localhost" });
            case "deviceCode":
                return new vendor.DeviceCodeCredential(optionsOf(vendor, signIn));
            case "commandLine":
                return remember(new vendor.AzureCliCredential(commandLine));
        }
    }

    async function ask(order: SignInOrder & { id: string }, abortSignal: AbortSignal, onCode: (code: DeviceCode) => void): Promise<SignIn> {
        const vendor = await load();
        // Whoever agrees to one of the registered app's rights on the page agrees to all of them.
        const scope = azureEnvironments[order.environment].storageScope;
        if (order.way === "commandLine") {
            const { token } = await new vendor.AzureCliCredential(commandLine).getToken(scope, { abortSignal });
            return { ...order, user: userOf(token) };
        }
        const credential =
            order.way === "browser"
                ? new vendor.InteractiveBrowserCredential({ ...optionsOf(vendor, order), redirectUri: "http://localhost" })
                : new vendor.DeviceCodeCredential({
                      ...optionsOf(vendor, order),
                      userPromptCallback: ({ userCode, verificationUri }) => onCode({ code: userCode, address: verificationUri }),
                  });
        const record = await credential.authenticate(scope, { abortSignal });
        return { ...order, user: record!.username, record: vendor.serializeAuthenticationRecord(record!) };
    }

    return {
        of(id) {
            const signedIn =
                known.get(id)
                ?? keeper.signIn(id).then(async (signIn) => ({ environment: signIn.environment, credential: await make(signIn) }));
            known.set(id, signedIn);
            signedIn.catch(() => known.delete(id));
            return signedIn;
        },
        async begin({ id = randomUUID(), ...order }, signal, onCode) {
            const end = AbortSignal.any([signal, AbortSignal.timeout(longestSignIn)]);
            const given = await new Promise<SignIn>((resolve, reject) => {
                // The page in the browser can't be closed from here, and whoever signs in there later has done it for nothing.
                end.addEventListener("abort", () => reject(end.reason as Error));
                ask({ ...order, id }, end, onCode).then(resolve, reject);
            });
            await keeper.saveSignIn(given);
            await cache.keep(id);
            known.delete(id);
            return given;
        },
    };
}
