/*
 * Runs storage requests against an emulator, from a window connection through the back end to a
 * separate process. Accounts are saved in the test's own process, and the storage process asks
 * that same store for access when it lists contents. The connection, the folder and the processes
 * are shared, and requests only work once `beforeAll` has opened the back end. The second test has
 * its own folder and handles no requests, so that only a file of leases can start its process.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Ipc } from "../../desktop/ipc.ts";
import { createConnection } from "../../src/backend/connection.ts";
import { openBackend } from "../../tools/backendTest.ts";
import { databaseServer } from "../../tools/databaseServers.ts";
import { processProgram } from "../../tools/sessionTest.ts";
import { emulatorAccess, emulatorClients } from "../../tools/storageEmulator.ts";
import { createAzureSettingsStore } from "../azure-environments/settingsStore.ts";
import { createProcesses } from "../processes/processes.ts";
import { createSecretStore } from "../connections/secretStore.ts";
import { createStorageAccountStore } from "./accounts/accountStore.ts";
import { registerStorageAccountIpcHandlers } from "./accounts/ipcHandlers.ts";
import {
    STORAGE_ACCOUNT_CHANNELS,
    STORAGE_CONTENT_CHANNELS,
    type StorageAccountRequests,
    type StorageContentRequests,
} from "./accounts/requests.ts";
import { passToStorageProcess } from "./storageProcess.ts";

const emulator = (await databaseServer("storage"))!;
const folder = mkdtempSync(join(tmpdir(), "pelquin-storage-"));
const processes = createProcesses(processProgram);
const window = createConnection();
const accounts = window.client<StorageAccountRequests>(STORAGE_ACCOUNT_CHANNELS);
const contents = window.client<StorageContentRequests>(STORAGE_CONTENT_CHANNELS);
let end: () => Promise<void>;

const proxy = async () => undefined;

beforeAll(async () => {
    end = await openBackend(window, (ipc) => {
        const secrets = createSecretStore(async () => []);
        const store = createStorageAccountStore(folder, secrets, proxy);
        registerStorageAccountIpcHandlers(ipc, store);
        // The process gets its access from the store that the handlers above save to, so a key
        // saved through `accounts` counts for the next list.
        passToStorageProcess(ipc, processes, { accounts: store, azure: createAzureSettingsStore(folder, secrets), proxy }, folder);
    });
});

// The processes end before the folder is removed, since their files are in it.
afterAll(async () => {
    await end();
    await processes.end();
    rmSync(folder, { recursive: true });
});

test("requests to an account run in the storage process, and refusals are reported as sentences", async () => {
    const { account, secrets } = emulatorAccess(emulator);
    await accounts.save(account, secrets);
    // The key may not appear as plain text in the file of accounts.
    expect(readFileSync(join(folder, "storageAccounts.json"), "utf8")).not.toContain(secrets.key);

    // The emulator's own clients create the container, so the list is compared with something that
    // didn't pass through the process. It may be left from an earlier run.
    await (await emulatorClients(emulator).blob(account.id)).getContainerClient("storage-process").createIfNotExists();
    const names: string[] = [];
    // Names arrive in parts, and the promise only settles after the last one.
    await contents.list(account.id, "containers").onPart((part) => names.push(...part));
    expect(names).toContain("storage-process");

    // This is well-formed Base64 but not the account's key, so the service itself has to refuse
    // it.
    await accounts.save(account, { key: Buffer.from("wrong").toString("base64") });
    await expect(contents.list(account.id, "containers")).rejects.toMatchObject({
        category: "denied",
        message: expect.stringMatching(/^The service doesn't accept this key/),
    });
    await accounts.save(account, secrets);
    await expect(contents.list("gone", "queues")).rejects.toThrow("This storage account has been removed.");
});

test("leases from an earlier start are renewed without waiting for a request", async () => {
    const later = mkdtempSync(join(tmpdir(), "pelquin-storage-"));
    const file = join(later, "storage", "leases.json");
    const holder = { account: "removed since", kind: "container", name: "exports" };
    mkdirSync(join(later, "storage"));
    // One lease is enough for the process to start by itself. The file has to exist before
    // `passToStorageProcess` is called, which looks for work immediately.
    writeFileSync(file, JSON.stringify([{ id: "a", holder, path: "price list.csv", isEndless: false, since: 1 }]));
    const secrets = createSecretStore(async () => []);
    const store = createStorageAccountStore(later, secrets, proxy);
    // Nothing is registered here, so no request can be what starts the process.
    const ipc = { pass() {}, handle() {} } as unknown as Ipc;
    passToStorageProcess(ipc, processes, { accounts: store, azure: createAzureSettingsStore(later, secrets), proxy }, later);
    // It finds that their account has been removed.
    await expect.poll(() => readFileSync(file, "utf8"), { timeout: 20_000 }).toBe("[]");
    rmSync(later, { recursive: true });
}, 30_000);
