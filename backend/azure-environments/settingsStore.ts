import { join } from "node:path";
import { createTextFiles } from "../../desktop/safeFiles.ts";
import { createTurns } from "../../desktop/turns.ts";
import type { KeptSecret } from "../connections/keyringTask.ts";
import type { SecretStore } from "../connections/secretStore.ts";
import type { AzureSettings } from "./requests.ts";
import type { SignIn } from "./signIn.ts";

export interface AzureSettingsStore {
    read(): Promise<AzureSettings>;
    /** Calls the listener after each change, until the returned function is called. */
    onChange(listener: () => void): () => void;
    change(change: (settings: AzureSettings) => AzureSettings): Promise<void>;
    signIn(id: string): Promise<SignIn>;
    /** Adds a sign-in, or replaces the saved one with the same id. */
    saveSignIn(signIn: SignIn): Promise<void>;
    signOut(id: string): Promise<void>;
    tokens(id: string): Promise<string | undefined>;
    keepTokens(id: string, tokens: string): Promise<void>;
}

const usual: AzureSettings = { environment: "public", apps: {}, signIns: [] };

/** Windows stores no secret of more than 1,280 characters, and tokens are longer. */
const partLength = 1200;
/** The number of parts read at once. More are read only if the last of these is full. */
const partsAtOnce = 8;
const partNames = (id: string, count: number, from = 0): string[] =>
    Array.from({ length: count }, (_, at) => `azure sign-in ${id}, part ${from + at + 1}`);

const withoutSignIn = ({ signIns }: AzureSettings, id: string): SignIn[] => signIns.filter((signIn) => signIn.id !== id);

/** Stores the environment in use, the registered apps and the sign-ins. Tokens are in the keyring. */
export function createAzureSettingsStore(userData: string, secrets: SecretStore): AzureSettingsStore {
    const path = join(userData, "azure.json");
    const files = createTextFiles();
    const turns = createTurns();
    const listeners = new Set<() => void>();

    async function read(): Promise<AzureSettings> {
        const json = await files.read(path);
        try {
            return json === undefined ? usual : { ...usual, ...(JSON.parse(json) as AzureSettings) };
        } catch {
            throw new Error(`The settings for Azure in ${path} can't be read. Repair or remove that file.`);
        }
    }

    async function change(changed: (settings: AzureSettings) => AzureSettings): Promise<void> {
        await turns.take("", async () => files.write(path, JSON.stringify(changed(await read()), undefined, 4)));
        listeners.forEach((listener) => listener());
    }

    async function tokens(id: string): Promise<string | undefined> {
        let text = "";
        for (let from = 0; ; from += partsAtOnce) {
            const parts = await secrets.readAll(partNames(id, partsAtOnce, from));
            text += parts.join("");
            if (parts.at(-1)?.length !== partLength) {
                return text || undefined;
            }
        }
    }

    async function writeTokens(id: string, text: string): Promise<void> {
        const before = (await tokens(id)) ?? "";
        // Also clears the parts that only the previous, longer text needed.
        const count = Math.ceil((Math.max(before.length, text.length) + 1) / partLength);
        const parts = partNames(id, count).map((name, at): KeptSecret => [
            name,
            text.slice(at * partLength, (at + 1) * partLength) || undefined,
        ]);
        await secrets.writeAll(parts);
    }

    /** Several processes renew the same sign-in at once. Mixed parts of two texts would be useless. */
    const keepTokens = (id: string, text: string): Promise<void> => turns.take(`tokens of ${id}`, () => writeTokens(id, text));

    return {
        read,
        onChange(listener) {
            listeners.add(listener);
            return () => listeners.delete(listener);
        },
        change,
        async signIn(id) {
            const found = (await read()).signIns.find((signIn) => signIn.id === id);
            if (!found) {
                throw new Error("This sign-in no longer exists. Edit the account and sign in again.");
            }
            return found;
        },
        saveSignIn: (signIn) => change((settings) => ({ ...settings, signIns: [...withoutSignIn(settings, signIn.id), signIn] })),
        async signOut(id) {
            await keepTokens(id, "");
            await change((settings) => ({ ...settings, signIns: withoutSignIn(settings, id) }));
        },
        tokens,
        keepTokens,
    };
}
