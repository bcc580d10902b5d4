import { entryKey, type AclEntry, type AclSubject, type ItemAccess } from "../../../backend/azure-storage/hns/accessList.ts";
import type { AclStep } from "../../../backend/azure-storage/hns/dataLakePort.ts";

/** What happens to the access lists below a folder: nothing, the same changes, or replacement with the folder's list. */
export type Below = "stay" | "same" | "whole";

/** Named entries come after the unnamed entry of the same kind. */
const ranks: Record<AclSubject, number> = { user: 0, group: 1, mask: 2, other: 3 };

export const entriesOf = ({ entries }: ItemAccess, isDefault: boolean): AclEntry[] =>
    entries
        .filter((entry) => entry.isDefault === isDefault)
        .toSorted((one, other) => ranks[one.subject] - ranks[other.subject] || (one.id < other.id ? -1 : Number(one.id > other.id)));

const isSame = (one: AclEntry, other: AclEntry): boolean => entryKey(one) === entryKey(other);

const withEntry = (access: ItemAccess, entry: AclEntry): ItemAccess => {
    const at = access.entries.findIndex((other) => isSame(other, entry));
    return { ...access, entries: at < 0 ? [...access.entries, entry] : access.entries.with(at, entry) };
};

export const withoutEntry = (access: ItemAccess, entry: AclEntry): ItemAccess => ({
    ...access,
    entries: access.entries.filter((other) => !isSame(other, entry)),
});

export const letters = ["r", "w", "x"] as const;
export type Right = (typeof letters)[number];

export const withRight = (access: ItemAccess, entry: AclEntry, right: Right, isGiven: boolean): ItemAccess =>
    withEntry(access, {
        ...entry,
        rights: letters.map((letter, at) => (letter === right ? (isGiven ? letter : "-") : entry.rights[at])).join(""),
    });

/** Adds an entry with read permission. A list with named entries needs a mask, and a new mask doesn't restrict anything. */
export function withNamed(access: ItemAccess, who: Pick<AclEntry, "isDefault" | "subject" | "id">): ItemAccess {
    const mask: AclEntry = { isDefault: who.isDefault, subject: "mask", id: "", rights: "rwx" };
    const masked = access.entries.some((entry) => isSame(entry, mask)) ? access : withEntry(access, mask);
    return withEntry(masked, { ...who, rights: "r-x" });
}

/** Sets the permissions for new items to those of the folder itself, or removes them so that the service's defaults apply. */
export const withDefaults = (access: ItemAccess, areGiven: boolean): ItemAccess => {
    const own = entriesOf(access, false);
    return { ...access, entries: areGiven ? [...own, ...own.map((entry) => ({ ...entry, isDefault: true }))] : own };
};

/** The entry's remaining permissions after applying the mask. Undefined if the mask doesn't restrict them. */
export function leftByMask(entry: AclEntry, { entries }: ItemAccess): string | undefined {
    const mask = entries.find(({ isDefault, subject }) => isDefault === entry.isDefault && subject === "mask");
    const isMasked = entry.subject === "group" || (entry.subject === "user" && entry.id !== "");
    const left =
        mask && isMasked ? letters.map((letter, at) => (mask.rights.includes(letter) ? entry.rights[at] : "-")).join("") : entry.rights;
    return left === entry.rights ? undefined : left;
}

/** The changes for everything below a folder whose list was changed from `read` to `wanted`. */
export function stepsBelow(read: ItemAccess, wanted: ItemAccess, below: Below): AclStep[] {
    if (below === "whole") {
        return [{ mode: "set", entries: wanted.entries }];
    }
    const gone = read.entries.filter((entry) => !wanted.entries.some((other) => isSame(other, entry)));
    const others = wanted.entries.filter((entry) => {
        const before = read.entries.find((other) => isSame(other, entry));
        // A new mask that restricts nothing here could grant permissions that masks below the folder restrict.
        return before ? before.rights !== entry.rights : entry.subject !== "mask" || entry.rights !== "rwx";
    });
    const steps: AclStep[] = [
        { mode: "remove", entries: gone },
        { mode: "update", entries: others },
    ];
    return below === "stay" ? [] : steps.filter(({ entries }) => entries.length > 0);
}

/** Applies the user's changes to a list that others have changed in the meantime. */
export function rebase(access: ItemAccess, old: ItemAccess, present: ItemAccess): ItemAccess {
    const isTouched = (entry: AclEntry): boolean => !old.entries.some((before) => isSame(before, entry) && before.rights === entry.rights);
    const gone = old.entries.filter((entry) => !access.entries.some((other) => isSame(other, entry)));
    const rebased = access.entries.filter(isTouched).reduce(withEntry, gone.reduce(withoutEntry, present));
    return {
        ...rebased,
        owner: access.owner === old.owner ? present.owner : access.owner,
        group: access.group === old.group ? present.group : access.group,
    };
}
