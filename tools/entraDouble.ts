/*
 * Takes the place of the HTTP client beneath the sign-in package, so its requests are answered in
 * memory. The end of each request's path selects the answer: service metadata, a device code or a
 * set of tokens. Token requests are logged in `asked`, and their access tokens come from
 * `madeUpToken`, which tests can also call directly. A test can set `hasTypedCode` to false to
 * keep a device-code sign-in waiting, and to true to let its next poll succeed.
 */
import { createHttpHeaders, type HttpClient } from "@azure/core-rest-pipeline";

/**
 * The form of a token's parts: JSON in the URL variant of Base64, without padding.
 */
const encoded = (value: object): string => Buffer.from(JSON.stringify(value)).toString("base64url");

/** An unsigned token with the parts that the app reads. */
export function madeUpToken(audience: string, user: string): string {
    // Token times are in seconds, while `Date.now` counts milliseconds. The token has been valid
    // for a minute and expires in an hour.
    const now = Math.floor(Date.now() / 1000);
    const claims = {
        aud: audience,
        iss: "https://sts.windows.net/ab1f708d-50f6-404c-a006-d71b2ac7a606/",
        iat: now - 60,
        nbf: now - 60,
        exp: now + 3600,
        scp: "user_impersonation",
        oid: "23657296-5cd5-45b0-a809-d972a7f4dfe1",
        tid: "dd0d0df1-06c3-436c-8034-4b9a153097ce",
        upn: user,
    };
    // The third part is a plain word where a signature would be, so the token has the usual three
    // parts but can't pass a signature check.
    return `${encoded({ alg: "none", typ: "JWT" })}.${encoded(claims)}.unsigned`;
}

export interface EntraDouble extends HttpClient {
    /** The grant type and scope of each request, such as "device_code https://storage.azure.com/.default". */
    asked: string[];
    /** False until the user has typed the code. */
    hasTypedCode: boolean;
}

/** Answers the sign-in package's requests to Microsoft Entra, for one user who agrees to everything. */
export function entraDouble(user: string): EntraDouble {
    const asked: string[] = [];
    const double: EntraDouble = {
        asked,
        hasTypedCode: true,
        // A body that isn't a string is treated as an empty form.
        async sendRequest(request) {
            const { host, origin, pathname } = new URL(request.url);
            const form = new URLSearchParams(typeof request.body === "string" ? request.body : "");
            // For "/organizations/oauth2/v2.0/token" this is "organizations". The metadata repeats
            // it, so later requests go to the same tenant's paths.
            const tenant = pathname.split("/")[1]!;
            const place = `${origin}/${tenant}/oauth2/v2.0`;
            // The first matching pattern wins. The answers are functions so that only the chosen
            // one runs, since the one for tokens also writes to `asked`.
            const answers: [RegExp, () => object][] = [
                [
                    /openid-configuration$/,
                    () => ({
                        issuer: `${origin}/{tenantid}/v2.0`,
                        authorization_endpoint: `${place}/authorize`,
                        token_endpoint: `${place}/token`,
                        end_session_endpoint: `${place}/logout`,
                        jwks_uri: `${place}/keys`,
                    }),
                ],
                [
                    /discovery\/instance$/,
                    () => ({
                        tenant_discovery_endpoint: `${origin}/organizations/v2.0/.well-known/openid-configuration`,
                        metadata: [{ preferred_network: host, preferred_cache: host, aliases: [host] }],
                    }),
                ],
                [
                    /devicecode$/,
                    () => ({
                        user_code: "SHOP2027",
                        device_code: "device",
                        verification_uri: "https://login.shop.example/device",
                        expires_in: 900,
                        interval: 1,
                        message: "",
                    }),
                ],
                [
                    /token$/,
                    () => {
                        const scope = form.get("scope")!;
                        asked.push(`${form.get("grant_type")} ${scope.split(" ")[0]}`);
                        const now = Math.floor(Date.now() / 1000);
                        const person = {
                            iss: `${origin}/shop/v2.0`,
                            aud: "pelquin",
                            sub: "s",
                            oid: "anna",
                            tid: "shop",
                            preferred_username: user,
                        };
                        // `client_info` names the same user and tenant as `oid` and `tid` in the
                        // ID token.
                        return {
                            token_type: "Bearer",
                            scope,
                            expires_in: 3600,
                            access_token: madeUpToken(new URL(scope.split(" ")[0]!).origin, user),
                            refresh_token: "lasts long",
                            client_info: encoded({ uid: "anna", utid: "shop" }),
                            id_token: `${encoded({ alg: "none" })}.${encoded({ ...person, iat: now, nbf: now, exp: now + 3600 })}.unsigned`,
                        };
                    },
                ],
            ];
            const headers = createHttpHeaders({ "content-type": "application/json" });
            // The standard answer that tells a client to keep polling. The request for the code
            // itself has no `device_code` field and passes. Returning here also keeps unsuccessful
            // polls out of `asked`.
            if (!double.hasTypedCode && form.has("device_code")) {
                return { request, status: 400, headers, bodyAsText: JSON.stringify({ error: "authorization_pending" }) };
            }
            // A path without a pattern gets status 404 and an empty object.
            const answer = answers.find(([path]) => path.test(pathname));
            return { request, status: answer ? 200 : 404, headers, bodyAsText: JSON.stringify(answer?.[1]() ?? {}) };
        },
    };
    return double;
}
