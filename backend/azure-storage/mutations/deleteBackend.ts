import { serviceError } from "../serviceErrors.ts";
import { wasChangedAfter } from "../serviceClock.ts";
import { storageError, StorageRefusal, type StorageError } from "../storageErrors.ts";
import { isFolder } from "../storageItems.ts";
import type { TransferBackend, TransferItem } from "../transfers/transferItemSeams.ts";
import type { DeleteOrder } from "../transfers/transferManagerTypes.ts";
import type { MutationPortOf } from "./mutationPort.ts";

interface DeleteItem extends TransferItem {
    /** As the user has seen it, or as it was found in its folder when that was to go. */
    etag?: string;
    /** Whether the file came or changed after the user was asked. */
    isLater?: boolean;
}

interface DeleteFacts {
    /** The user knows that it has changed, and that trying again deletes it all the same. */
    hasChanged: true;
}

const changedSince = (): StorageRefusal =>
    new StorageRefusal(
        storageError("conflict", "It has changed since it was to be deleted, so it is still there. Try again to delete it all the same."),
    );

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
export const createDeleteBackend = (portOf: MutationPortOf): TransferBackend<DeleteOrder, DeleteItem, DeleteFacts> => ({
    atOnce: 8,
    async *plan({ from, items, looked }, signal) {
        const port = await portOf(from);
        yield items.filter(({ path }) => !isFolder(path)).map(({ path, etag }) => ({ path, etag, size: 0 }));
        for (const { path: folder } of items.filter(({ path }) => isFolder(path))) {
            for await (const found of port.walk(from.name, folder, signal)) {
                yield found
                    .filter(({ path }) => !isFolder(path))
                    .map(({ path, etag, changed }) => ({ path, etag, size: 0, isLater: wasChangedAfter(changed, looked) }));
            }
        }
    },
    async run({ from }, { path, etag, isLater }, { facts, keep, signal }) {
        if (isLater && !facts) {
            keep({ hasChanged: true });
            throw changedSince();
        }
        const port = await portOf(from);
        try {
            await unlessGone(port.remove(from.name, path, facts?.hasChanged ? undefined : etag));
        } catch (error) {
            if ((serviceError(error) as StorageError).code !== "ConditionNotMet") {
                throw error;
            }
            // Where the answer got lost, the service says the same of a file that is gone.
            if (!(await port.look(from.name, path, signal))) {
                return "done";
            }
            keep({ hasChanged: true });
            throw changedSince();
        }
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
