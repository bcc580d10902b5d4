/*
 * Presents a file in a share as an item whose history is just its current content. Listing and
 * reading both look the file up first, and a read then fetches the content in parts, passing the
 * etag from that lookup with each of them. The remaining operations reject with one common
 * refusal.
 */
import { storageError, StorageRefusal } from "../storageErrors.ts";
import type { StorageItem, StorageProvider } from "../storageItems.ts";
import type { HistoryPort } from "./historyPort.ts";

/** Bytes read at once. */
const partSize = 4 << 20;

const refuse = (): Promise<never> =>
    Promise.reject(new StorageRefusal(storageError("unsupported", "Files in shares don't have their own versions and snapshots.")));

async function* partsOf(
    provider: StorageProvider,
    holder: string,
    { path, size = 0, etag }: StorageItem,
    most: number,
    signal: AbortSignal,
): AsyncGenerator<Uint8Array> {
    const end = Math.min(size, most);
    // With 10 MiB and no limit, the parts are 0 to 4, 4 to 8 and 8 to 10 MiB. An empty file yields
    // no part.
    for (let from = 0; from < end; from += partSize) {
        yield await provider.read(holder, path, from, Math.min(end, from + partSize), etag, signal);
    }
}

/** The service keeps only the current content of a file in a share. */
export const createShareHistoryPort = (provider: StorageProvider): HistoryPort => ({
    async *list({ name }, path, signal) {
        // A missing file gives no page here, whereas `read` refuses it.
        const file = await provider.look(name, path, signal);
        if (file) {
            const { size = 0, changed = 0, etag = "", contentType, isLeased } = file;
            // Leases of files in shares never end by themselves.
            const lease = isLeased ? ({ state: "leased", isEndless: true } as const) : undefined;
            yield [{ isCurrent: true, written: changed, size, etag, contentType, lease }];
        }
    },
    async read({ name }, path, _, signal, most = Infinity) {
        const file = await provider.look(name, path, signal);
        if (!file) {
            throw new StorageRefusal(storageError("missing", "The file no longer exists. Refresh the folder."));
        }
        // Nothing is read yet. The first part is fetched when the caller asks for it.
        return partsOf(provider, name, file, most, signal);
    },
    look: refuse,
    makeSnapshot: refuse,
    promote: refuse,
    undelete: refuse,
    remove: refuse,
});
