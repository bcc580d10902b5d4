import type { KeyringQuestion } from "./keyringTask.ts";

/** Keeps texts that nobody else may read. */
export interface SecretStore {
    read(name: string): Promise<string | undefined>;
    /** Without a text it forgets. Never fails: where there is no keyring, the text lasts until the program ends. */
    write(name: string, secret: string | undefined): Promise<void>;
    /** Finds out whether there is a keyring. */
    look(): Promise<void>;
    /** Why the keyring wasn't there when it was last needed. */
    whyNoKeyring(): string | undefined;
}

/** The system's keyring, asked by `askKeyring`, and a memory of its own for this run of the program. */
export function createSecretStore(askKeyring: (question: KeyringQuestion) => Promise<string | undefined>): SecretStore {
    const known = new Map<string, string>();
    let why: string | undefined;

    async function ask(question: KeyringQuestion): Promise<string | undefined> {
        try {
            const answer = await askKeyring(question);
            why = undefined;
            return answer;
        } catch (error) {
            const { message } = error as Error;
            why = /dbus|org\.freedesktop/i.test(message) ? "none runs in this desktop session" : message;
            return undefined;
        }
    }

    return {
        async read(name) {
            const secret = known.get(name) ?? (await ask({ do: "read", name }));
            if (secret !== undefined) {
                known.set(name, secret);
            }
            return secret;
        },
        async write(name, secret) {
            if (secret === undefined) {
                known.delete(name);
                await ask({ do: "forget", name });
            } else {
                known.set(name, secret);
                await ask({ do: "keep", name, secret });
            }
        },
        look: async () => void (await ask({ do: "look" })),
        whyNoKeyring: () => why,
    };
}
