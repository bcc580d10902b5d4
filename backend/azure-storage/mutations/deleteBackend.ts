import { serviceError } from "../serviceErrors.ts";
import type { StorageError } from "../storageErrors.ts";
import { isFolder } from "../storageItems.ts";
import type { TransferBackend, TransferItem } from "../transfers/transferItemSeams.ts";
import type { DeleteOrder } from "../transfers/transferManagerTypes.ts";
import type { MutationPortOf } from "./mutationPort.ts";

interface DeleteItem extends TransferItem {
    /** Only what was chosen itself is compared with what the user has seen. */
    etag?: string;
}

/** Somebody else, or an earlier start, was quicker. */
async function unlessGone(work: Promise<void>): Promise<void> {
    try {
        await work;
    } catch (error) {
        if ((serviceError(error) as StorageError).category !== "missing") {
            throw error;
        }
    }
}

/** Deletes files several at once, and the folders that they were in when all are gone. */
export const createDeleteBackend = (portOf: MutationPortOf): TransferBackend<DeleteOrder, DeleteItem> => ({
    atOnce: 8,
    async *plan({ from, items }, signal) {
        const port = await portOf(from);
        yield items.filter(({ path }) => !isFolder(path)).map(({ path, etag }) => ({ path, etag, size: 0 }));
        for (const { path: folder } of items.filter(({ path }) => isFolder(path))) {
            for await (const found of port.walk(from.name, folder, signal)) {
                yield found.filter(({ path }) => !isFolder(path)).map(({ path }) => ({ path, size: 0 }));
            }
        }
    },
    async run({ from }, { path, etag }) {
        await unlessGone((await portOf(from)).remove(from.name, path, etag));
        return "done";
    },
    cleanUp: async () => {},
    async finish({ from, items }, signal) {
        const port = await portOf(from);
        for (const { path: folder } of items.filter(({ path }) => isFolder(path))) {
            // Inner folders come before those that they are in.
            for await (const found of port.walk(from.name, folder, signal)) {
                for (const { path } of found.filter(({ path }) => isFolder(path))) {
                    await unlessGone(port.remove(from.name, path));
                }
            }
            // The top itself stays.
            if (folder !== "") {
                await unlessGone(port.remove(from.name, folder));
            }
        }
    },
});
