/*
 * Checks signing from several sides: signed addresses are fetched from a storage emulator without
 * other credentials, others are compared with what the vendor's clients generate, and the rules
 * for terms are run on plain values. The first two tests share one emulator, one account and one
 * port that signs with the account's key, so each of them creates a container with its own name.
 * The test for sign-ins starts a second emulator that takes tokens, and wraps the shared clients
 * so that the port gets a signed-in account.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { AnonymousCredential, BlobClient, BlobServiceClient } from "@azure/storage-blob";
import { DirectorySASPermissions } from "@azure/storage-file-datalake";
import { FileSASPermissions } from "@azure/storage-file-share";
import { expect, test } from "vitest";
import { makeCertificate } from "../../../tools/certificate.ts";
import { databaseServer } from "../../../tools/databaseServers.ts";
import { madeUpToken } from "../../../tools/entraDouble.ts";
import { emulatorAccess, emulatorClients, startEmulatorForTokens } from "../../../tools/storageEmulator.ts";
import type { StorageAccount } from "../accounts/storageAccount.ts";
import { createStorageClients } from "../storageClients.ts";
import { accessPolicies } from "../properties/sdkPropertiesPort.ts";
import type { SasTarget, SasTerms } from "./sasPort.ts";
import { longestBySignIn, termsProblem } from "./sasRules.ts";
import { createSdkSasPort } from "./sdkSasPort.ts";

const emulator = (await databaseServer("storage"))!;
const clients = emulatorClients(emulator);
const account = "shopfiles";
const port = createSdkSasPort(clients);
/**
 * A function, so that each call counts its hour from that moment and not from the start of the
 * test run.
 */
const soon = (): number => Date.now() + 3600_000;

/** Requests a signed address without any other credentials. */
async function answerOf(target: Omit<SasTarget, "account">, terms: SasTerms, more = "", options?: RequestInit): Promise<string | number> {
    // The signed address already has a query, so any addition has to start with an ampersand.
    const address = await port.sign({ account, ...target }, terms);
    const answer = await fetch(address + more, options);
    // A success gives the body and a refusal gives the status, so an empty text means an accepted
    // request without content, while the number 403 means a refusal.
    return answer.ok ? answer.text() : answer.status;
}

/** Addresses may differ in which characters they escape. */
const unescapedAddress = (address: string): { place: string; terms: object } => {
    // The signature is one of the query's values, so two addresses are equal only if their signed
    // terms agree too. As an object, the query compares without regard to order.
    const { origin, pathname, searchParams } = new URL(address);
    return { place: origin + decodeURIComponent(pathname), terms: Object.fromEntries(searchParams) };
};

test("a signed address gives access only to its target and with its permissions", async () => {
    const container = (await clients.blob(account)).getContainerClient("sas-one");
    await container.create();
    const holder = { kind: "container", name: "sas-one" } as const;
    const terms = { permissions: "r", expiresOn: soon() };
    const writing = { method: "PUT", body: "new", headers: { "x-ms-blob-type": "BlockBlob" } };
    // These names show mistakes in escaping: a bare # or ? would cut the path short, and a bare
    // %41 would be read as the letter A. The slash has to remain a separator.
    for (const path of ["plain.txt", "a b/ü%41?#+&=.txt", "漢字/x"]) {
        // The content is the blob's own path, so a matching answer proves that the address led to
        // the right blob. The length counts bytes, and ü takes two of them in UTF-8.
        await container.getBlockBlobClient(path).upload(path, Buffer.byteLength(path));
        expect(await answerOf({ holder, path }, terms)).toBe(path);
        expect(await answerOf({ holder, path }, terms, "", writing)).toBe(403);
        // This has to come last in the loop, because it replaces the content that the first
        // request compares.
        expect(await answerOf({ holder, path }, { ...terms, permissions: "rw" }, "", writing)).toBe("");
    }
    const list = "&restype=container&comp=list";
    expect(await answerOf({ holder }, { ...terms, permissions: "rl" }, list)).toContain("plain.txt");
    expect(await answerOf({ holder }, terms, list)).toBe(403);
    // Without a holder, the port signs for the complete account, and the request lists containers
    // instead of blobs.
    expect(await answerOf({}, { ...terms, permissions: "rl" }, "&comp=list")).toContain("sas-one");
});

test("removing a stored policy revokes the addresses that refer to it", async () => {
    const container = (await clients.blob(account)).getContainerClient("sas-policy");
    await container.create();
    await container.getBlockBlobClient("x").upload("1", 1);
    const acl = accessPolicies(container);
    // Reads again before each write, so that the second write passes on the state that the first
    // one left behind.
    const write = async (policies: { id: string; permissions: string; expiresOn: string }[]): Promise<void> =>
        acl.write({ publicAccess: "none", policies }, (await acl.read()).changed);
    // The policy has both the permissions and the expiry time, so the terms below need only its
    // id.
    await write([{ id: "readers", permissions: "r", expiresOn: new Date(soon()).toISOString() }]);
    const target = { holder: { kind: "container", name: "sas-policy" }, path: "x" } as const;
    expect(await answerOf(target, { policy: "readers" })).toBe("1");
    await write([]);
    // Signing still works, since the port doesn't look the policy up. It is the service that
    // refuses the address.
    expect(await answerOf(target, { policy: "readers" })).toBe(403);
});

test("a signed-in user can sign addresses without the account's key", async () => {
    const folder = mkdtempSync(join(tmpdir(), "pelquin-sas-"));
    const files = makeCertificate(folder);
    const tokens = await startEmulatorForTokens(files);
    try {
        const endpoint = `https://127.0.0.1:${tokens.blob}/${account}`;
        // The clients pass this option on to their requests, although their types don't include it.
        const options: object = { tlsOptions: { ca: readFileSync(files.certificate, "utf8") } };
        const token = { token: madeUpToken("https://storage.azure.com", "anna@shop.example"), expiresOnTimestamp: soon() };
        const client = new BlobServiceClient(endpoint, { getToken: async () => token }, options);
        const container = client.getContainerClient("signed");
        await container.create();
        await container.getBlockBlobClient("a b/ü#").upload("1", 1);
        // This access value makes the port request a user delegation key instead of signing with
        // the account's key.
        const signedIn: StorageAccount = { ...emulatorAccess(emulator).account, access: "signIn", endpoints: { blob: endpoint } };
        const byToken = createSdkSasPort({
            ...clients,
            access: async () => ({ account: signedIn, secrets: {} }),
            blob: async () => client,
        });
        const target: SasTarget = { account, holder: { kind: "container", name: "signed" }, path: "a b/ü#" };
        const address = await byToken.sign(target, { permissions: "r", expiresOn: soon() });
        // The anonymous credential adds nothing to the request, so only the signature in the
        // address can open the blob.
        expect(String(await new BlobClient(address, new AnonymousCredential(), options).downloadToBuffer())).toBe("1");
        // Without a holder, the target is the complete account, which a delegation key can't sign
        // for. The port refuses before it requests such a key.
        await expect(byToken.sign({ account }, { permissions: "r", expiresOn: soon() })).rejects.toMatchObject({ category: "unsupported" });
    } finally {
        // Runs after a failed expectation too, so that no emulator process is left behind.
        tokens.process.kill("SIGKILL");
        rmSync(folder, { recursive: true });
    }
});

test("addresses of folders in a Data Lake and files in a share match those of the vendor's clients", async () => {
    const expiresOn = new Date(Math.floor(soon() / 1000) * 1000);
    const atHome: StorageAccount = { ...emulatorAccess(emulator).account, endpoints: undefined };
    const real = createStorageClients(async () => ({ ...emulatorAccess(emulator), account: atHome }));
    const sign = (kind: "container" | "share", path: string): Promise<string> =>
        createSdkSasPort(real).sign({ account, holder: { kind, name: "one" }, path }, { permissions: "r", expiresOn: expiresOn.getTime() });
    // The version and the protocol are signed as well, so they have to equal those that the port
    // sets, or the signatures would differ.
    const terms = { expiresOn, version: "2025-11-05", protocol: "https" as never };
    const folder = (await real.dataLake(account)).getFileSystemClient("one").getDirectoryClient("a b/ü#");
    const file = (await real.share(account)).getShareClient("one").getDirectoryClient("a b").getFileClient("ü#");
    // The port needs the slash at the end to recognise a folder, and removes it before signing.
    // The vendor's client gets the same folder without it.
    expect([await sign("container", "a b/ü#/"), await sign("share", "a b/ü#")].map(unescapedAddress)).toEqual(
        [
            await folder.generateSasUrl({ ...terms, permissions: DirectorySASPermissions.parse("r") }),
            await file.generateSasUrl({ ...terms, permissions: FileSASPermissions.parse("r") }),
        ].map(unescapedAddress),
    );
});

test("terms that would make an address useless are refused before it is signed", () => {
    const now = Date.parse("2027-01-01T12:00:00Z");
    // Exactly 7 days after noon on 1 January is noon on 8 January, which is still allowed. One
    // more millisecond is refused for a sign-in, but not for the key.
    const end = now + longestBySignIn;
    // The results are compared by position with the sentences below. A policy's expiry of
    // 2027-01-02 means midnight UTC, 12 hours after the fixed time, so it passes.
    expect([
        termsProblem({ permissions: "r", expiresOn: end }, "signIn", {}, now),
        termsProblem({ permissions: "r", expiresOn: end + 1 }, "signIn", {}, now),
        termsProblem({ permissions: "r", expiresOn: end + 1 }, "key", {}, now),
        termsProblem({ permissions: "r" }, "key", {}, now),
        termsProblem({ permissions: "r", expiresOn: now }, "key", {}, now),
        termsProblem({ expiresOn: end }, "key", {}, now),
        termsProblem({}, "key", { permissions: "r", expiresOn: "2027-01-02" }, now),
        termsProblem({}, "key", { permissions: "r", expiresOn: "2026-12-31T00:00:00.0000001Z" }, now),
    ]).toEqual([
        undefined,
        "A sign-in can sign for 7 days at most.",
        undefined,
        "The address needs an expiry time.",
        "This expiry time has passed, so nobody could use the address.",
        "Choose what the address allows.",
        undefined,
        "This expiry time has passed, so nobody could use the address.",
    ]);
});
