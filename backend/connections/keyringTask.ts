// The system's keyring. Its client waits in native calls for a service that may have to be started first, or be broken.
import { AsyncEntry } from "@napi-rs/keyring";
import { job } from "../processes/job.ts";

const service = "Pelquin";

export type KeyringQuestion =
    /** Fails where there is no keyring; it unlocks nothing. */
    { do: "look" } | { do: "read" | "forget"; name: string } | { do: "keep"; name: string; secret: string };

/** Linux also has a keyring in its kernel, but that one forgets everything when the computer is switched off. */
const entryOf = (name: string): AsyncEntry => new AsyncEntry(service, name, { linux: { store: "secret-service" } });

export async function askKeyring(question: KeyringQuestion): Promise<string | undefined> {
    switch (question.do) {
        case "look":
            entryOf("any");
            return undefined;
        case "read":
            return (await entryOf(question.name).getPassword()) ?? undefined;
        case "keep":
            await entryOf(question.name).setPassword(question.secret);
            return undefined;
        case "forget":
            await entryOf(question.name).deletePassword();
            return undefined;
    }
}

export default job(askKeyring);
