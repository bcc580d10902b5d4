import { spawn, type ChildProcess } from "node:child_process";
import { createHash } from "node:crypto";
import { join } from "node:path";
import type { Page } from "playwright-core";
import type { StorageAccess } from "../backend/azure-storage/accounts/storageAccount.ts";
import type { NamedLeases } from "../backend/azure-storage/leases/leaseNaming.ts";
import type { StorageTools } from "../backend/azure-storage/storageAreas.ts";
import { createStorageClients, type StorageClients } from "../backend/azure-storage/storageClients.ts";
import type { makeCertificate } from "./certificate.ts";
import type { StartServer } from "./databaseServers.ts";
import { root } from "./setup.mjs";

/** The ports of the emulator's services. */
export interface StorageEmulator {
    blob: number;
    queue: number;
    table: number;
    /** Set by doubles that add what the emulator doesn't support. */
    dfs?: number;
    file?: number;
}

/** The emulator's accounts. */
const names = ["shopfiles", "shopbackup"] as const;
export type EmulatorAccount = (typeof names)[number];
const keyOf = (account: string): string => createHash("sha512").update(account).digest("base64");

/** All tests share the emulator, so each uses its own containers, queues and tables. Their content is kept in memory. */
export const startStorageEmulator: StartServer<StorageEmulator> = () => startEmulator([]);

/** An emulator that uses HTTPS and accepts the tokens of any signed-in user. */
export const startEmulatorForTokens = ({ certificate, key }: ReturnType<typeof makeCertificate>) =>
    startEmulator([`--cert=${certificate}`, `--key=${key}`, "--oauth=basic"]);

async function startEmulator(settings: string[]): Promise<StorageEmulator & { process: ChildProcess }> {
    const child = spawn(
        process.execPath,
        [
            join(root, "node_modules/azurite/dist/src/azurite.js"),
            "--inMemoryPersistence",
            "--disableTelemetry",
            // Otherwise it logs each request, which takes longer than the request itself and distorts measurements.
            "--silent",
            "--skipApiVersionCheck",
            "--blobPort=0",
            "--queuePort=0",
            "--tablePort=0",
            ...settings,
        ],
        {
            env: { ...process.env, AZURITE_ACCOUNTS: names.map((name) => `${name}:${keyOf(name)}`).join(";") },
            stdio: ["ignore", "pipe", "inherit"],
        },
    );
    const ports = new Map<string, number>();
    await new Promise<void>((resolve, reject) => {
        child.on("exit", (code) => reject(new Error(`The storage emulator ended with ${code}.`)));
        let log = "";
        child.stdout.setEncoding("utf8").on("data", (text: string) => {
            log += text;
            for (const [, service, port] of log.matchAll(
                /Azurite (\w+) service is successfully listening at https?:\/\/127\.0\.0\.1:(\d+)/g,
            )) {
                ports.set(service!.toLowerCase(), Number(port));
            }
            if (ports.size === 3) {
                resolve();
            }
        });
    });
    return { blob: ports.get("blob")!, queue: ports.get("queue")!, table: ports.get("table")!, process: child };
}

/** An account of the emulator, as a user would have saved it. */
export function emulatorAccess({ blob, queue, table, dfs, file }: StorageEmulator, name: EmulatorAccount = "shopfiles"): StorageAccess {
    const at = (port: number): string => `http://127.0.0.1:${port}/${name}`;
    return {
        account: {
            id: name,
            name,
            environment: "public",
            account: name,
            access: "key",
            endpoints: {
                blob: at(blob),
                queue: at(queue),
                table: at(table),
                ...(dfs !== undefined && { dfs: at(dfs) }),
                ...(file !== undefined && { file: at(file) }),
            },
        },
        secrets: { key: keyOf(name) },
    };
}

/** The text for the form that adds a storage account. */
export function connectionString(emulator: StorageEmulator, name: EmulatorAccount = "shopfiles"): string {
    const { account, secrets } = emulatorAccess(emulator, name);
    const endpoints = Object.entries(account.endpoints!).map(([service, address]) => `${service}Endpoint=${address}`);
    return [`AccountName=${account.account}`, `AccountKey=${secrets.key}`, ...endpoints].join(";");
}

/** Adds the emulator's account in the window, as a user would. */
export async function addStorageAccount(page: Page, emulator: StorageEmulator, name: EmulatorAccount = "shopfiles"): Promise<void> {
    await page.getByRole("button", { name: "New storage account" }).click();
    await page.getByRole("textbox", { name: "Account", exact: true }).fill(connectionString(emulator, name));
    await page.keyboard.press("Tab");
    await page.getByRole("button", { name: "Save", exact: true }).click();
    await page.getByRole("treeitem").filter({ hasText: name }).waitFor();
}

/** Edits the saved account "shopfiles" so that it leads to another one of the emulator, as a user would. */
export async function leadAccountTo(page: Page, emulator: StorageEmulator, name: EmulatorAccount): Promise<void> {
    await page.getByRole("treeitem", { name: "shopfiles" }).click();
    await page.keyboard.press("F2");
    await page.getByRole("textbox", { name: "Account", exact: true }).fill(connectionString(emulator, name));
    await page.keyboard.press("Tab");
    const save = page.locator("button[type=submit]", { hasText: "Save" });
    await save.click();
    await save.waitFor({ state: "detached" });
}

/** The storage process's clients for accounts of the emulator, by name. */
export const emulatorClients = (emulator: StorageEmulator, leases?: NamedLeases): StorageClients =>
    createStorageClients(async (account) => emulatorAccess(emulator, account as EmulatorAccount), leases);

/** What transfers need where no sign-in is involved. */
export const emulatorTools = (clients: StorageClients, folder: string) => ({ clients, folder }) as StorageTools;
