import { entryKey, type AclEntry, type AclSubject, type ItemAccess } from "../../../backend/azure-storage/hns/accessList.ts";
import type { AclStep } from "../../../backend/azure-storage/hns/dataLakePort.ts";

/** What happens to the lists of all that is in a folder: nothing, the same changes, or they become like the folder's. */
export type Below = "stay" | "same" | "whole";

/** Named entries stand behind the one without a name. */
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

/** Adds somebody who may read. A list that names anybody needs a mask; a new one takes nothing away. */
export function withNamed(access: ItemAccess, who: Pick<AclEntry, "isDefault" | "subject" | "id">): ItemAccess {
    const mask: AclEntry = { isDefault: who.isDefault, subject: "mask", id: "", rights: "rwx" };
    const masked = access.entries.some((entry) => isSame(entry, mask)) ? access : withEntry(access, mask);
    return withEntry(masked, { ...who, rights: "r-x" });
}

/** What is new in a folder begins with the folder's own rights, or with the service's usual ones. */
export const withDefaults = (access: ItemAccess, areGiven: boolean): ItemAccess => {
    const own = entriesOf(access, false);
    return { ...access, entries: areGiven ? [...own, ...own.map((entry) => ({ ...entry, isDefault: true }))] : own };
};

/** What is left of an entry's rights by the mask, where that is less. */
export function leftByMask(entry: AclEntry, { entries }: ItemAccess): string | undefined {
    const mask = entries.find(({ isDefault, subject }) => isDefault === entry.isDefault && subject === "mask");
    const isMasked = entry.subject === "group" || (entry.subject === "user" && entry.id !== "");
    const left =
        mask && isMasked ? letters.map((letter, at) => (mask.rights.includes(letter) ? entry.rights[at] : "-")).join("") : entry.rights;
    return left === entry.rights ? undefined : left;
}

/** What has to be done to all below a folder whose list was changed from `read` to `wanted`. */
export function stepsBelow(read: ItemAccess, wanted: ItemAccess, below: Below): AclStep[] {
    if (below === "whole") {
        return [{ mode: "set", entries: wanted.entries }];
    }
    const gone = read.entries.filter((entry) => !wanted.entries.some((other) => isSame(other, entry)));
    const others = wanted.entries.filter((entry) => {
        const before = read.entries.find((other) => isSame(other, entry));
        // A new mask that takes nothing away here could give back what others take away.
        return before ? before.rights !== entry.rights : entry.subject !== "mask" || entry.rights !== "rwx";
    });
    const steps: AclStep[] = [
        { mode: "remove", entries: gone },
        { mode: "update", entries: others },
    ];
    return below === "stay" ? [] : steps.filter(({ entries }) => entries.length > 0);
}

/** Puts what the user has changed upon a list that has changed meanwhile. */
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
