import { AsyncEntry } from "@napi-rs/keyring";

const service = "Pelquin";
/** A locked keyring asks its owner for a password, which takes a while. */
const patience = 120_000;

/** Keeps texts that nobody else may read. */
export interface SecretStore {
    read(name: string): Promise<string | undefined>;
    /** Without a text it forgets. Never fails: where there is no keyring, the text lasts until the program ends. */
    write(name: string, secret: string | undefined): Promise<void>;
    /** Why the keyring wasn't there when it was last needed. */
    whyNoKeyring(): string | undefined;
}

async function inTime<Result>(answer: Promise<Result>): Promise<Result> {
    let timer: NodeJS.Timeout | undefined;
    try {
        return await Promise.race([
            answer,
            new Promise<never>((_resolve, reject) => {
                timer = setTimeout(() => reject(new Error(`it did not answer within ${patience / 1000} s`)), patience);
            }),
        ]);
    } finally {
        clearTimeout(timer);
    }
}

/** Linux also has a keyring in its kernel, but that one forgets everything when the computer is switched off. */
const entryOf = (name: string): AsyncEntry => new AsyncEntry(service, name, { linux: { store: "secret-service" } });

/** The system's keyring, and a memory of its own for this run of the program. */
export function createSecretStore(): SecretStore {
    const known = new Map<string, string>();
    let why: string | undefined;
    let isTried = false;

    function fail({ message }: Error): void {
        why = /dbus|org\.freedesktop/i.test(message) ? "none runs in this desktop session" : message;
    }

    async function ask<Result>(question: (entry: AsyncEntry) => Promise<Result>, name: string): Promise<Result | undefined> {
        try {
            const answer = await inTime(question(entryOf(name)));
            why = undefined;
            return answer;
        } catch (error) {
            fail(error as Error);
            return undefined;
        }
    }

    return {
        async read(name) {
            const secret = known.get(name) ?? (await ask((entry) => entry.getPassword(), name)) ?? undefined;
            if (secret !== undefined) {
                known.set(name, secret);
            }
            return secret;
        },
        async write(name, secret) {
            if (secret === undefined) {
                known.delete(name);
                await ask((entry) => entry.deletePassword(), name);
            } else {
                known.set(name, secret);
                await ask((entry) => entry.setPassword(secret), name);
            }
        },
        whyNoKeyring() {
            if (!isTried) {
                isTried = true;
                try {
                    // It only looks whether there is one, and unlocks nothing.
                    entryOf("any");
                } catch (error) {
                    fail(error as Error);
                }
            }
            return why;
        },
    };
}
