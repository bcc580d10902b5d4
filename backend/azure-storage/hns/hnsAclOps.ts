/*
 * Reads the access list of an item and saves a changed one, unless the current list no longer
 * matches what the caller read. Two comparisons decide this: first the wanted list with the one
 * read, then the current list with the one read.
 */
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { accessListProblem, entryKey, type AclEntry, type ItemAccess } from "./accessList.ts";
import type { DataLakePort } from "./dataLakePort.ts";

/** Whether two lists mean the same. Their order doesn't matter. */
export function sameAcl(one: readonly AclEntry[], other: readonly AclEntry[]): boolean {
    // Relies on each key being in a list just once. With equal lengths, finding each entry of
    // `other` here then means that neither list has an additional one.
    const rights = new Map(one.map((entry) => [entryKey(entry), entry.rights]));
    return one.length === other.length && other.every((entry) => rights.get(entryKey(entry)) === entry.rights);
}

export const sameAccess = (one: ItemAccess, other: ItemAccess): boolean =>
    one.owner === other.owner && one.group === other.group && sameAcl(one.entries, other.entries);

export interface HnsAclOps {
    read(fileSystem: string, path: string): Promise<ItemAccess>;
    /** Writes nothing if nothing would change. Refuses if someone has changed the list since it was read. */
    save(fileSystem: string, path: string, read: ItemAccess, wanted: ItemAccess): Promise<void>;
}

export const createHnsAclOps = (port: Pick<DataLakePort, "readAccess" | "writeAccess">): HnsAclOps => ({
    read: port.readAccess,
    async save(fileSystem, path, read, wanted) {
        const problem = accessListProblem(wanted.entries);
        if (problem !== undefined) {
            throw new StorageRefusal(storageError("unsupported", problem));
        }
        // Comes before the current list is read, so a save without changes succeeds even if others
        // have changed the list.
        if (sameAccess(read, wanted)) {
            return;
        }
        if (!sameAccess(await port.readAccess(fileSystem, path), read)) {
            throw new StorageRefusal(
                storageError("conflict", "Someone has changed this list since it was read. Refresh it, then decide again.", {
                    code: "ConditionNotMet",
                }),
            );
        }
        // The entries are written completely, but the owner and group only if they differ from
        // those read. With only a new owner, `group` isn't passed.
        await port.writeAccess(fileSystem, path, {
            entries: wanted.entries,
            ...(wanted.owner !== read.owner && { owner: wanted.owner }),
            ...(wanted.group !== read.group && { group: wanted.group }),
        });
    },
});
