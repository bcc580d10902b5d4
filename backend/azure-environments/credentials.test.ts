/*
 * Tests how users sign in and how tokens are later obtained from a stored sign-in, with a double
 * in place of the sign-in service. Each test has its own folder and store. Calling
 * `createCredentials` again on the same store plays a restarted program, or a second process,
 * because the two then share nothing but what was stored. Where the code starts other programs,
 * shell scripts in that folder take their place.
 */
import { chmodSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { RestError, type HttpClient } from "@azure/core-rest-pipeline";
import { afterEach, beforeEach, expect, test } from "vitest";
import { entraDouble, madeUpToken } from "../../tools/entraDouble.ts";
import { onWindows } from "../../tools/systems.ts";
import { createSecretStore } from "../connections/secretStore.ts";
import { serviceError } from "../azure-storage/serviceErrors.ts";
import { azureEnvironments } from "./azureEnvironments.ts";
import { createCredentials } from "./credentials.ts";
import { createAzureSettingsStore, type AzureSettingsStore } from "./settingsStore.ts";
import type { DeviceCode } from "./signIn.ts";

const user = "anna@shop.example";
const app = { client: "pelquin" };
/**
 * Read once at loading, so that `program` always extends the original value and `afterEach` can
 * restore it, however often a test changes it.
 */
const { PATH } = process.env;
/**
 * Nothing keeps the controller, so this signal can't be aborted.
 */
const never = new AbortController().signal;
let folder: string;
let store: AzureSettingsStore;

beforeEach(() => {
    folder = mkdtempSync(join(tmpdir(), "pelquin-sign-in-"));
    store = createAzureSettingsStore(
        folder,
        createSecretStore(async () => []),
    );
});
afterEach(() => {
    process.env.PATH = PATH;
    // Deleted rather than set to undefined, which `process.env` would turn into the text
    // "undefined".
    delete process.env.BROWSER;
    rmSync(folder, { recursive: true });
});

const scriptsOnly = "the programs that it starts are shell scripts here";
/**
 * Puts the folder in front of the search path, so the script is found before an installed program
 * of the same name. A second call with that name replaces the script, which lets a test change the
 * answer midway.
 */
function program(name: string, text: string): void {
    writeFileSync(join(folder, name), `#!/bin/sh\n${text}\n`);
    chmodSync(join(folder, name), 0o755);
    process.env.PATH = `${folder}${delimiter}${PATH}`;
}

test("a sign-in with a code lasts after a restart, for each service of the environment", async () => {
    const first = entraDouble(user);
    const codes: DeviceCode[] = [];
    const signIn = await createCredentials(store, first).begin({ environment: "china", way: "deviceCode", app }, never, (code) =>
        codes.push(code),
    );
    expect(codes).toEqual([{ code: "SHOP2027", address: "https://login.shop.example/device" }]);
    expect(signIn.user).toBe(user);

    const second = entraDouble(user);
    const { environment, credential } = await createCredentials(store, second).of(signIn.id);
    expect(environment).toBe("china");
    const scope = `${azureEnvironments.china.management}/.default`;
    // Two calls but a single request: the first token is obtained with what the earlier sign-in
    // stored, without a new code, and the second call reuses it.
    await credential.getToken(scope);
    await credential.getToken(scope);
    expect(second.asked).toEqual([`refresh_token ${scope}`]);
});

test("a sign-in on the browser's page returns the user", async ({ skip }) => {
    skip(onWindows, scriptsOnly);
    // Calls the redirect address with a code, as the sign-in page would.
    writeFileSync(
        join(folder, "answer.mjs"),
        `const page = new URL(process.argv[2]).searchParams;
        await fetch(page.get("redirect_uri") + "?code=given&state=" + encodeURIComponent(page.get("state")));`,
    );
    // The script receives the address of the sign-in page as `$1`. In answer.mjs that is
    // `process.argv[2]`, after node and the file itself.
    program("browser", `exec node ${folder}/answer.mjs "$1"`);
    process.env.BROWSER = join(folder, "browser");
    const service = entraDouble(user);
    const signIn = await createCredentials(store, service).begin({ environment: "public", way: "browser", app }, never, () => {});
    expect(signIn.user).toBe(user);
    expect(service.asked).toEqual([`authorization_code ${azureEnvironments.public.storageScope}`]);
    // The store must hold exactly the sign-in that was returned, and no second one.
    expect((await store.read()).signIns).toEqual([signIn]);
});

test("the tokens of Azure's command-line tool are used, and a missing sign-in is reported", async ({ skip }) => {
    skip(onWindows, scriptsOnly);
    const credentials = createCredentials(store, entraDouble(user));
    const order = { environment: "public", way: "commandLine" } as const;
    // Translates the error first, because the text expected below is the one meant for the user,
    // not the raw output of the tool.
    const begin = () => credentials.begin(order, never, () => {}).catch((error: unknown) => Promise.reject(serviceError(error)));

    program("az", "echo \"ERROR: Please run 'az login' to setup account.\" >&2; exit 1");
    await expect(begin()).rejects.toThrow('Run "az login" in a terminal');

    // `expires_on` counts seconds, while `Date.now()` counts milliseconds. The token is thus valid
    // for another hour.
    const answer = { accessToken: madeUpToken("storage", user), expires_on: Math.floor(Date.now() / 1000) + 3600, tokenType: "Bearer" };
    program("az", `echo "$@" >> ${folder}/asked; echo '${JSON.stringify(answer)}'`);
    const signIn = await begin();
    expect(signIn.user).toBe(user);
    const { credential } = await credentials.of(signIn.id);
    expect((await credential.getToken("https://storage.azure.com/.default"))?.token).toBe(answer.accessToken);

    // Someone else has signed in to the tool since. Their rights aren't used.
    const other = { ...answer, accessToken: madeUpToken("storage", "ben@other.example") };
    program("az", `echo '${JSON.stringify(other)}'`);
    // New credentials have no token in memory, so the tool is really asked again and its changed
    // user is noticed.
    const later = await createCredentials(store, entraDouble(user)).of(signIn.id);
    await expect(later.credential.getToken("https://storage.azure.com/.default")).rejects.toThrow("now signed in as ben@other.example");
});

test("signing out ends all access, and the next sign-in of the same user has the same id", async () => {
    const credentials = createCredentials(store, entraDouble(user));
    const begin = () => credentials.begin({ environment: "public", way: "deviceCode", app }, never, () => {});
    const { id } = await begin();
    await credentials.of(id);
    await store.signOut(id);
    // The same `credentials` have already opened this id once, so this also shows that they don't
    // go on using what they remember.
    await expect(credentials.of(id)).rejects.toThrow("sign in again");
    expect(await store.tokens(id)).toBeUndefined();
    // With a stable id, whatever refers to the sign-in works again once the user has returned.
    expect((await begin()).id).toBe(id);
    await credentials.of(id);
});

test("a sign-in that has ended doesn't open a page by itself, and isn't ended by an outage", async () => {
    const signIn = await createCredentials(store, entraDouble(user)).begin(
        { environment: "public", way: "deviceCode", app },
        never,
        () => {},
    );
    const offline: HttpClient = {
        async sendRequest(request) {
            throw new RestError("No route", { code: "EHOSTUNREACH", request });
        },
    };
    const { credential } = await createCredentials(store, offline).of(signIn.id);
    // `catch` turns the rejection into a value. If a token arrived instead, it would fail the
    // match below.
    const outage = await credential.getToken("https://storage.azure.com/.default").catch(serviceError);
    expect(outage).toMatchObject({ category: "unreachable" });

    // The sign-in stays listed, but nothing is left from which a token could be obtained.
    await store.keepTokens(signIn.id, "{}");
    const others = createCredentials(store, entraDouble(user));
    const getToken = async () => (await others.of(signIn.id)).credential.getToken("https://storage.azure.com/.default");
    const refusal = await getToken().catch(serviceError);
    expect(refusal).toMatchObject({ category: "denied", code: "SignInNeeded", message: expect.stringContaining("sign in again") });

    // Transfers don't run in the process in which the user signs in again.
    await createCredentials(store, entraDouble(user)).begin({ environment: "public", way: "deviceCode", app }, never, () => {});
    // `others` is the object that refused before. It must notice the tokens that other credentials
    // have stored since, rather than hold on to its refusal.
    expect((await getToken())?.token).toBeTruthy();
});

test("long tokens are stored in full, and removed completely", async () => {
    // The lengths go down on purpose: if a shorter text left part of a longer one behind, reading
    // it back would show the remains.
    for (const length of [20_000, 9_600, 100]) {
        const tokens = "x".repeat(length);
        await store.keepTokens("anna", tokens);
        expect(await store.tokens("anna")).toBe(tokens);
    }
    // Storing an empty text amounts to removal, so reading gives undefined and not "".
    await store.keepTokens("anna", "");
    expect(await store.tokens("anna")).toBeUndefined();
});
