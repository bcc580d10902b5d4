import { isFolder } from "../storageItems.ts";
import type { SasTarget, SasTerms } from "./sasPort.ts";

export type SasTargetKind = "file" | "folder" | "container" | "share" | "account";

export function targetKind({ holder, path = "" }: SasTarget): SasTargetKind {
    if (!holder) {
        return "account";
    }
    if (path === "") {
        return holder.kind;
    }
    return isFolder(path) ? "folder" : "file";
}

export interface SasPermission {
    letters: string;
    label: string;
}

const read = { letters: "r", label: "Read" };
const list = { letters: "l", label: "List" };
const create = { letters: "c", label: "Add new files" };
const write = { letters: "w", label: "Write" };
const remove = { letters: "d", label: "Delete" };

/** The permissions that an address can have, the most harmless first. */
export const sasPermissions: Record<SasTargetKind, readonly SasPermission[]> = {
    file: [read, write, remove],
    folder: [read, list, create, write, remove],
    container: [read, list, create, write, remove],
    share: [read, list, create, write, remove],
    account: [
        read,
        list,
        { letters: "ac", label: "Add" },
        { letters: "wu", label: "Change" },
        { letters: "p", label: "Take messages" },
        remove,
    ],
};

/** The longest time for an address that is signed by a sign-in. In milliseconds. */
export const longestBySignIn = 7 * 24 * 3600 * 1000;

/** Returns why no address can be signed with these terms, as a sentence. */
export function termsProblem(
    { permissions, expiresOn }: SasTerms,
    signedBy: "key" | "signIn",
    /** The terms that the stored policy already contains. */
    policy: { permissions?: string; expiresOn?: string } = {},
    now = Date.now(),
): string | undefined {
    if (!permissions && !policy.permissions) {
        return "Choose what the address allows.";
    }
    const end = policy.expiresOn === undefined ? expiresOn : Date.parse(policy.expiresOn);
    if (end === undefined) {
        return "The address needs an expiry time.";
    }
    if (end <= now) {
        return "This expiry time has passed, so nobody could use the address.";
    }
    return signedBy === "signIn" && end > now + longestBySignIn ? "A sign-in can sign for 7 days at most." : undefined;
}
