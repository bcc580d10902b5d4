import type { KeptSecret, KeyringQuestion } from "./keyringTask.ts";

/** Keeps texts that nobody else may read. */
export interface SecretStore {
    read(name: string): Promise<string | undefined>;
    /** In the order of the names. */
    readAll(names: readonly string[]): Promise<(string | undefined)[]>;
    /** Without a text it forgets. Never fails: where there is no keyring, the text lasts until the program ends. */
    write(name: string, secret: string | undefined): Promise<void>;
    writeAll(secrets: readonly KeptSecret[]): Promise<void>;
    /** Finds out whether there is a keyring. */
    look(): Promise<void>;
    /** Why the keyring wasn't there when it was last needed. */
    whyNoKeyring(): string | undefined;
}

/** The system's keyring, asked by `askKeyring`, and a memory of its own for this run of the program. */
export function createSecretStore(askKeyring: (question: KeyringQuestion) => Promise<(string | undefined)[]>): SecretStore {
    const known = new Map<string, string>();
    let why: string | undefined;

    async function ask(question: KeyringQuestion): Promise<(string | undefined)[]> {
        try {
            const answer = await askKeyring(question);
            why = undefined;
            return answer;
        } catch (error) {
            const { message } = error as Error;
            why = /dbus|org\.freedesktop/i.test(message) ? "none runs in this desktop session" : message;
            return [];
        }
    }

    async function readAll(names: readonly string[]): Promise<(string | undefined)[]> {
        const unknown = names.filter((name) => !known.has(name));
        const read = unknown.length > 0 ? await ask({ do: "read", names: unknown }) : [];
        for (const [at, name] of unknown.entries()) {
            const secret = read[at];
            if (secret !== undefined) {
                known.set(name, secret);
            }
        }
        return names.map((name) => known.get(name));
    }

    async function writeAll(secrets: readonly KeptSecret[]): Promise<void> {
        for (const [name, secret] of secrets) {
            if (secret === undefined) {
                known.delete(name);
            } else {
                known.set(name, secret);
            }
        }
        if (secrets.length > 0) {
            await ask({ do: "write", secrets: [...secrets] });
        }
    }

    return {
        read: async (name) => (await readAll([name]))[0],
        readAll,
        write: (name, secret) => writeAll([[name, secret]]),
        writeAll,
        look: async () => void (await ask({ do: "look" })),
        whyNoKeyring: () => why,
    };
}
