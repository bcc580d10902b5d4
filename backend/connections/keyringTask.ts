// The system's keyring. Its client waits in native calls for a service that may have to be started first, or be broken.
import { AsyncEntry } from "@napi-rs/keyring";
import { job } from "../processes/job.ts";

const service = "Pelquin";

/** Each question has a process of its own, so that many secrets are asked for at once. */
export type KeyringQuestion =
    /** Fails where there is no keyring; it unlocks nothing. */
    { do: "look" } | { do: "read"; names: string[] } | { do: "write"; secrets: KeptSecret[] };

/** Without a text it is to be forgotten. */
export type KeptSecret = readonly [name: string, secret: string | undefined];

/** Linux also has a keyring in its kernel, but that one forgets everything when the computer is switched off. */
const entryOf = (name: string): AsyncEntry => new AsyncEntry(service, name, { linux: { store: "secret-service" } });

/** What was read, in the order of its names. */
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
