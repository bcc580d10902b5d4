import { statSync } from "node:fs";
import { join } from "node:path";
import { createTurns } from "../../../desktop/turns.ts";
import { createSavedItems } from "../../savedItems.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { isSameHolder, type StorageHolder } from "../storageItems.ts";
import type { HeldLease, LeasableItem } from "./leasePort.ts";

/** Each lease is renewed three times a minute, so this many cause five requests a second in an account. */
export const LEASE_STORE_MAX_PER_ACCOUNT = 100;

/** Pelquin's leases. They are saved before they are requested, so that none is forgotten after a crash. */
export interface LeaseStore {
    list(): Promise<HeldLease[]>;
    /** Refuses if the account already has the maximum number of leases. */
    save(lease: HeldLease): Promise<void>;
    remove(id: string): Promise<void>;
    /** Returns the id that requests need to write to a file or delete a container, or nothing if Pelquin has no lease on it. */
    leaseIdOf(holder: StorageHolder, path: string): Promise<string | undefined>;
    /** Calls the listener after each change, until the returned function is called. */
    onChange(listener: () => void): () => void;
}

export const isSameItem = (one: LeasableItem, other: LeasableItem): boolean =>
    one.path === other.path && isSameHolder(one.holder, other.holder);

export function createLeaseStore(folder: string): LeaseStore {
    const path = join(folder, "leases.json");
    const leases = createSavedItems<HeldLease>(path, "storage leases");
    const turns = createTurns();
    const listeners = new Set<() => void>();
    const tell = (): void => listeners.forEach((listener) => listener());

    /** Cached, because every request that changes something needs the leases. Another process may have written them. */
    let lastRead: { stamp: string; leases: Promise<HeldLease[]> } | undefined;
    function current(): Promise<HeldLease[]> {
        const { ino, mtimeMs, size } = statSync(path, { throwIfNoEntry: false }) ?? {};
        const stamp = `${ino} ${mtimeMs} ${size}`;
        if (lastRead?.stamp !== stamp) {
            const read = { stamp, leases: ino === undefined ? Promise.resolve([]) : leases.list() };
            lastRead = read;
            read.leases.catch(() => (lastRead = undefined));
        }
        return lastRead!.leases;
    }

    return {
        list: leases.list,
        save: (lease) =>
            turns.take("", async () => {
                const { account } = lease.holder;
                const others = (await leases.list()).filter(({ id, holder }) => id !== lease.id && holder.account === account);
                if (others.length >= LEASE_STORE_MAX_PER_ACCOUNT) {
                    const message = `Pelquin has ${others.length} leases in this account, and can't have more than ${LEASE_STORE_MAX_PER_ACCOUNT} at once. Release one first.`;
                    throw new StorageRefusal(storageError("conflict", message));
                }
                await leases.save(lease);
                tell();
            }),
        async remove(id) {
            await leases.remove(id);
            tell();
        },
        async leaseIdOf(holder, path) {
            const item = { holder, path };
            return (await current()).find((lease) => lease.since !== undefined && !lease.isLost && isSameItem(lease, item))?.id;
        },
        onChange(listener) {
            listeners.add(listener);
            return () => listeners.delete(listener);
        },
    };
}
