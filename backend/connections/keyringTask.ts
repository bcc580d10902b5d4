// Uses the system's keyring. Its client blocks in native calls while the keyring service starts, or if it doesn't respond.
import { AsyncEntry } from "@napi-rs/keyring";
import { job } from "../processes/job.ts";

const service = "Pelquin";

/** Each request runs in a separate process, so many secrets are requested together. */
export type KeyringQuestion =
    /** Fails if there is no keyring. Doesn't unlock it. */
    { do: "look" } | { do: "read"; names: string[] } | { do: "write"; secrets: KeptSecret[] };

/** An undefined secret is deleted. */
export type KeptSecret = readonly [name: string, secret: string | undefined];

/** Linux also has a keyring in its kernel, but that one loses everything when the computer is turned off. */
const entryOf = (name: string): AsyncEntry => new AsyncEntry(service, name, { linux: { store: "secret-service" } });

/** Returns the secrets that were read, in the order of their names. */
export async function askKeyring(question: KeyringQuestion): Promise<(string | undefined)[]> {
    const read: (string | undefined)[] = [];
    switch (question.do) {
        case "look":
            entryOf("any");
            break;
        case "read":
            for (const name of question.names) {
                read.push((await entryOf(name).getPassword()) ?? undefined);
            }
            break;
        case "write":
            for (const [name, secret] of question.secrets) {
                await (secret === undefined ? entryOf(name).deletePassword() : entryOf(name).setPassword(secret));
            }
            break;
    }
    return read;
}

export default job(askKeyring);
