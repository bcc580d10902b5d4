import { storageError, StorageRefusal } from "../storageErrors.ts";
import { checkPath, folderOf, isFolder, type StorageProvider } from "../storageItems.ts";
import type { FolderPort } from "./folderPort.ts";

/** Renames and moves in one step, for services with real folders. */
export const createHnsMoveOps = ({
    look,
    makeFolder,
    move,
}: Pick<FolderPort, "look" | "makeFolder" | "move">): Pick<StorageProvider, "rename" | "makeFolder"> => {
    async function checkFree(holder: string, path: string, signal: AbortSignal): Promise<void> {
        checkPath(path);
        // A folder and a file can't have the same name, so both are in the way.
        if (await look(holder, path, signal)) {
            throw new StorageRefusal(storageError("conflict", `${path} already exists. Choose another name.`));
        }
    }

    return {
        async makeFolder(holder, path) {
            await checkFree(holder, path, new AbortController().signal);
            await makeFolder(holder, path);
        },
        rename: {
            isAtomic: true,
            async run(holder, from, to, signal) {
                if (isFolder(from) && to.startsWith(from)) {
                    throw new StorageRefusal(storageError("conflict", `${from} can't be moved into itself. Choose another folder.`));
                }
                // File shares ignore the case of names, so the item itself would be found. The service refuses names that are taken.
                if (to.toLowerCase() !== from.toLowerCase()) {
                    await checkFree(holder, to, signal);
                }
                const folder = folderOf(to);
                const isThere = async (): Promise<boolean> => (await look(holder, folder, signal)) !== undefined;
                if (folder !== "" && folder !== folderOf(from) && !(await isThere())) {
                    try {
                        await makeFolder(holder, folder);
                    } catch (error) {
                        // Another item that is moved there at the same time may have created it.
                        if (!(await isThere())) {
                            throw error;
                        }
                    }
                }
                try {
                    await move(holder, from, to, signal);
                } catch (error) {
                    // A request is repeated if its answer gets lost, and then refused because the item has already been moved.
                    if (signal.aborted || (await look(holder, from, signal)) || !(await look(holder, to, signal))) {
                        throw error;
                    }
                }
            },
        },
    };
};
