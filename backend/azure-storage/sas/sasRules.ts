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

/** What an address can allow, the most harmless first. */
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

/** A sign-in can't sign for longer. */
export const longestBySignIn = 7 * 24 * 3600 * 1000;

/** Why no address can be made of these, in a sentence. */
export function termsProblem(
    { permissions, expiresOn }: SasTerms,
    signedBy: "key" | "signIn",
    /** What the stored policy says already. */
    policy: { permissions?: string; expiresOn?: string } = {},
    now = Date.now(),
): string | undefined {
    if (!permissions && !policy.permissions) {
        return "Choose what it allows.";
    }
    const end = policy.expiresOn === undefined ? expiresOn : Date.parse(policy.expiresOn);
    if (end === undefined) {
        return "It needs an expiry time.";
    }
    if (end <= now) {
        return "This expiry time has passed: nobody could use the address.";
    }
    return signedBy === "signIn" && end > now + longestBySignIn ? "A sign-in can sign for 7 days at most." : undefined;
}
