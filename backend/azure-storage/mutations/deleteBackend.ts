import { each } from "../each.ts";
import { serviceError } from "../serviceErrors.ts";
import { wasChangedAfter } from "../serviceClock.ts";
import { storageError, StorageRefusal, type StorageError } from "../storageErrors.ts";
import { foldersTo, isFolder } from "../storageItems.ts";
import type { TransferBackend, TransferItem } from "../transfers/transferItemSeams.ts";
import type { DeleteOrder } from "../transfers/transferManagerTypes.ts";
import type { MutationPortOf } from "./mutationPort.ts";

interface DeleteItem extends TransferItem {
    /** The etag that the user saw, or that the file had when its folder was listed for deletion. */
    etag?: string;
    /** Whether the file was created or changed after the user was asked. */
    isLater?: boolean;
}

interface DeleteFacts {
    /** The user has been told that the file has changed. Trying again deletes it anyway. */
    hasChanged: true;
}

const changedSince = (): StorageRefusal =>
    new StorageRefusal(
        storageError("conflict", "It has changed since you chose to delete it, so it wasn't deleted. Try again to delete it anyway."),
    );

/** Ignores that an item is already gone: someone else or an earlier start may have deleted it. */
async function unlessGone(work: Promise<void>): Promise<void> {
    try {
        await work;
    } catch (error) {
        if ((serviceError(error) as StorageError).category !== "missing") {
            throw error;
        }
    }
}

/** Deletes several files at once, and then their empty folders. */
export const createDeleteBackend = (portOf: MutationPortOf): TransferBackend<DeleteOrder, DeleteItem, DeleteFacts> => ({
    // Distant services need a while for each request, and deletions send almost nothing.
    atOnce: 32,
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
            // If an answer was lost, the service returns the same error for a file that is already deleted.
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
            // Folders of the same depth can't contain each other, so they are deleted at once. The deepest come first.
            const byDepth: string[][] = [];
            for await (const found of port.walk(from.name, folder, signal)) {
                for (const { path } of found.filter(({ path }) => isFolder(path))) {
                    (byDepth[foldersTo(path).length] ??= []).push(path);
                }
            }
            for (const folders of byDepth.toReversed()) {
                await each(new Set(folders), (path) => unlessGone(port.remove(from.name, path)));
            }
            // The container itself stays.
            if (folder !== "") {
                await unlessGone(port.remove(from.name, folder));
            }
        }
    },
});
