/** Who an entry is for. Only users and groups can be named; without a name they are the owner and the owning group. */
export type AclSubject = "user" | "group" | "mask" | "other";

export interface AclEntry {
    /** What new items in a folder begin with. */
    isDefault: boolean;
    subject: AclSubject;
    /** Its object id at Microsoft Entra, or "". */
    id: string;
    /** "rwx", with a hyphen for each that is missing. */
    rights: string;
}

/** Who may do what with a folder or file. */
export interface ItemAccess {
    owner: string;
    group: string;
    entries: AclEntry[];
}

/** The service keeps no more for an item, and as many again for what is new in a folder. */
export const mostEntries = 32;

/** Equal for entries that can't stand in one list. */
export const entryKey = ({ isDefault, subject, id }: Omit<AclEntry, "rights">): string => `${isDefault} ${subject} ${id}`;

/** What is wrong with single entries, or with their being in one list. */
export function entriesProblem(entries: readonly AclEntry[]): string | undefined {
    const keys = new Set<string>();
    for (const entry of entries) {
        if (keys.has(entryKey(entry))) {
            return entry.id === "" ? "An entry is there twice." : `${entry.id} is in the list twice. Remove one of them.`;
        }
        keys.add(entryKey(entry));
        // They part entries and their fields where the list is written.
        if (/[,:\s]/.test(entry.id)) {
            return `"${entry.id}" isn't an object id: it contains a comma, a colon or a space.`;
        }
    }
    return undefined;
}

/** Why a list can't be written. */
export function accessListProblem(entries: readonly AclEntry[]): string | undefined {
    const keys = new Set(entries.map(entryKey));
    for (const isDefault of [false, true]) {
        const own = entries.filter((entry) => entry.isDefault === isDefault);
        if (own.length > mostEntries) {
            return `The list has ${own.length} entries, and can have ${mostEntries}. Add a group instead of its members.`;
        }
        const isUsual = (["user", "group", "other"] as const).every((subject) => keys.has(entryKey({ isDefault, subject, id: "" })));
        if (!isUsual && (own.length > 0 || !isDefault)) {
            return "The list needs the owner, the owning group and all others.";
        }
    }
    return entriesProblem(entries);
}
