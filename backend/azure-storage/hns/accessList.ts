/** The kind of subject of an entry. Only users and groups can have a name. Without one, the entry is for the owner or the owning group. */
export type AclSubject = "user" | "group" | "mask" | "other";

export interface AclEntry {
    /** Whether it is an entry that new items in a folder inherit. */
    isDefault: boolean;
    subject: AclSubject;
    /** The object id in Microsoft Entra, or "". */
    id: string;
    /** "rwx", with a hyphen for each missing right. */
    rights: string;
}

/** Who may do what with a folder or file. */
export interface ItemAccess {
    owner: string;
    group: string;
    entries: AclEntry[];
}

/** The most entries that the service stores for an item. A folder can have the same number for new items. */
export const mostEntries = 32;

/** Entries with the same key can't be in one list. */
export const entryKey = ({ isDefault, subject, id }: Omit<AclEntry, "rights">): string => `${isDefault} ${subject} ${id}`;

/** Returns what is wrong with single entries, or with their combination. */
export function entriesProblem(entries: readonly AclEntry[]): string | undefined {
    const keys = new Set<string>();
    for (const entry of entries) {
        if (keys.has(entryKey(entry))) {
            return entry.id === ""
                ? "An entry is in the list twice. Remove one of them."
                : `${entry.id} is in the list twice. Remove one of them.`;
        }
        keys.add(entryKey(entry));
        // These characters separate entries and their fields in the written list.
        if (/[,:\s]/.test(entry.id)) {
            return `"${entry.id}" isn't an object id: it contains a comma, a colon or a space.`;
        }
    }
    return undefined;
}

/** Returns why a list can't be written. */
export function accessListProblem(entries: readonly AclEntry[]): string | undefined {
    const keys = new Set(entries.map(entryKey));
    for (const isDefault of [false, true]) {
        const own = entries.filter((entry) => entry.isDefault === isDefault);
        if (own.length > mostEntries) {
            return `The list has ${own.length} entries, and can have ${mostEntries}. Add a group instead of its members.`;
        }
        const isUsual = (["user", "group", "other"] as const).every((subject) => keys.has(entryKey({ isDefault, subject, id: "" })));
        if (!isUsual && (own.length > 0 || !isDefault)) {
            return "The list needs entries for the owner, the owning group and all others.";
        }
    }
    return entriesProblem(entries);
}
