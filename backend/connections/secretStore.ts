import { createTextFiles } from "../../desktop/safeFiles.ts";
import { createTurns } from "../../desktop/turns.ts";
import type { KeptSecret, KeyringQuestion } from "./keyringTask.ts";

export interface SecretChange {
    name: string;
    /** Whether the new text can be written without reading the old one. */
    isWhole: boolean;
    /** Whether the old text is for another server or user. Then it must go, even if it can't be read. */
    isForeign?: boolean;
    change: (kept: string | undefined) => string | undefined;
}

/** Stores texts that nobody else may read. */
export interface SecretStore {
    read(name: string): Promise<string | undefined>;
    /** Returns the secrets in the order of the names. */
    readAll(names: readonly string[]): Promise<(string | undefined)[]>;
    /** Stores a secret, or deletes it if it is undefined. Never fails: without a keyring, the secret is kept until the program ends. */
    write(name: string, secret: string | undefined): Promise<void>;
    writeAll(secrets: readonly KeptSecret[]): Promise<void>;
    /** Changes texts. If the old text is needed but can't be read, the keyring stays as it is and the change lasts until the program ends. */
    changeAll(changes: readonly SecretChange[]): Promise<void>;
    /** Finds out whether there is a keyring. */
    look(): Promise<void>;
    /** Returns why the keyring couldn't be used the last time it was needed. */
    whyNoKeyring(): string | undefined;
}

/**
 * Combines the system's keyring, which `askKeyring` calls, with a cache for this run of the program. If a text can't be written or removed,
 * the keyring still has the old one. The file `outdatedFile` contains the names of such texts, so that no later start uses them.
 */
export function createSecretStore(
    askKeyring: (question: KeyringQuestion) => Promise<(string | undefined)[]>,
    outdatedFile?: string,
): SecretStore {
    /** The secrets known to this run; undefined for one that was removed. */
    const known = new Map<string, string | undefined>();
    /** Names whose text in the keyring could not be read before it was changed here. */
    const unread = new Set<string>();
    const writes = createTurns();
    const files = createTextFiles();
    let outdated: Promise<Set<string>> | undefined;
    let why: string | undefined;

    /** Returns undefined if there is no keyring or the user does not unlock it. */
    async function ask(question: KeyringQuestion): Promise<(string | undefined)[] | undefined> {
        try {
            const answer = await askKeyring(question);
            why = undefined;
            return answer;
        } catch (error) {
            const { message } = error as Error;
            why = /dbus|org\.freedesktop/i.test(message) ? "none is running in this desktop session" : message;
            return undefined;
        }
    }

    async function readOutdated(): Promise<Set<string>> {
        try {
            return new Set(JSON.parse((outdatedFile && (await files.read(outdatedFile))) || "[]") as string[]);
        } catch {
            return new Set();
        }
    }
    const outdatedNames = (): Promise<Set<string>> => (outdated ??= readOutdated());
    const keepOutdated = async (names: Set<string>): Promise<void> =>
        outdatedFile === undefined ? undefined : files.write(outdatedFile, JSON.stringify([...names])).catch(() => {});

    /** Reads the texts that are not known yet. Returns the names of those that could not be read. */
    async function learn(names: readonly string[]): Promise<readonly string[]> {
        const unknown = names.filter((name) => !known.has(name));
        if (unknown.length === 0) {
            return [];
        }
        const read = await ask({ do: "read", names: unknown });
        const old = await outdatedNames();
        for (const [at, secret] of (read ?? []).entries()) {
            const name = unknown[at]!;
            // A text that was written while the keyring was being unlocked is newer.
            if (secret !== undefined && !known.has(name) && !old.has(name)) {
                known.set(name, secret);
            }
        }
        if (read && old.size > 0) {
            // The keyring is open now.
            void writeAll([]);
        }
        return read ? [] : unknown.filter((name) => !old.has(name));
    }

    async function readAll(names: readonly string[]): Promise<(string | undefined)[]> {
        await learn(names);
        return names.map((name) => known.get(name));
    }

    /** Also repeats what could not be written before. */
    async function writeAll(secrets: readonly KeptSecret[]): Promise<void> {
        for (const [name, secret] of secrets) {
            known.set(name, secret);
            unread.delete(name);
        }
        // Each request runs in a separate process, and an older one could finish later.
        await writes.take("", async () => {
            const old = await outdatedNames();
            const names = secrets.map(([name]) => name);
            const left = [...old].filter((name) => !names.includes(name)).map((name): KeptSecret => [name, known.get(name)]);
            if (names.length > 0) {
                // Saved before the change, since the program may end while the user is asked to unlock the keyring.
                names.forEach((name) => old.add(name));
                await keepOutdated(old);
                if (!(await ask({ do: "write", secrets: [...secrets] }))) {
                    return;
                }
                names.forEach((name) => old.delete(name));
            }
            // The keyring is open. If it doesn't accept a text, for example because it is too long, the others must still be stored.
            if (left.length > 0 && !(await isAccepted(left)) && left.length > 1) {
                for (const secret of left) {
                    await isAccepted([secret]);
                }
            }
            await keepOutdated(old);
        });
    }

    async function isAccepted(secrets: KeptSecret[]): Promise<boolean> {
        try {
            await askKeyring({ do: "write", secrets });
        } catch {
            return false;
        }
        const old = await outdatedNames();
        secrets.forEach(([name]) => old.delete(name));
        return true;
    }

    async function changeAll(changes: readonly SecretChange[]): Promise<void> {
        const joined = changes.filter(({ isWhole }) => !isWhole).map(({ name }) => name);
        (await learn(joined)).forEach((name) => unread.add(name));
        const fresh: KeptSecret[] = [];
        for (const { name, isWhole, isForeign, change } of changes) {
            const secret = change(known.get(name));
            if (isWhole || isForeign || !unread.has(name)) {
                fresh.push([name, secret]);
            } else {
                known.set(name, secret);
            }
        }
        await writeAll(fresh);
    }

    return {
        read: async (name) => (await readAll([name]))[0],
        readAll,
        write: (name, secret) => writeAll([[name, secret]]),
        writeAll,
        changeAll,
        look: async () => void (await ask({ do: "look" })),
        whyNoKeyring: () => why,
    };
}
