/*
 * Turns a mixed choice of files and folders into a stream of file properties and of paths that
 * weren't found. Chosen folders are listed first; files outside them are then grouped by parent
 * folder, and the size of a group decides whether its files are looked up singly or picked from
 * the folder's list.
 */
import { folderOf, isFolder } from "../storageItems.ts";
import type { FileProperties, PropertiesPort } from "./propertiesPort.ts";

/** If more files than this are chosen in a folder, its complete list is read instead of each file. */
const fewFiles = 20;
/**
 * 20 paths are looked up in batches of 8, 8 and 4, and a batch begins only when the consumer asks
 * for more.
 */
const lookedAtOnce = 8;

export interface FoundFiles {
    files: FileProperties[];
    /** The paths that no longer exist. */
    gone: string[];
}

async function* filesIn(port: PropertiesPort, folder: string, paths: string[], signal: AbortSignal): AsyncGenerator<FoundFiles> {
    if (paths.length <= fewFiles) {
        for (let from = 0; from < paths.length; from += lookedAtOnce) {
            const asked = paths.slice(from, from + lookedAtOnce);
            const found = await Promise.all(asked.map((path) => port.look(path, signal)));
            yield { files: found.filter((file) => file !== undefined), gone: asked.filter((_, at) => !found[at]) };
        }
        return;
    }
    // Deleting a path both tests whether it was wanted and strikes it off, so reading can stop
    // once the set is empty, and what remains after the last page is gone.
    const wanted = new Set(paths);
    for await (const page of port.within(folder, signal)) {
        yield { files: page.filter(({ path }) => wanted.delete(path)), gone: [] };
        if (wanted.size === 0) {
            return;
        }
    }
    yield { files: [], gone: [...wanted] };
}

/** Returns the chosen files and everything in the chosen folders, without duplicates. */
export async function* chosenFiles(port: PropertiesPort, paths: readonly string[], signal: AbortSignal): AsyncGenerator<FoundFiles> {
    // Of "in/" and "in/deep/" only "in/" stays, since its list already includes the other.
    const folders = paths.filter(isFolder).filter((folder, _, all) => !all.some((other) => other !== folder && folder.startsWith(other)));
    for (const folder of folders) {
        for await (const files of port.below(folder, signal)) {
            yield { files, gone: [] };
        }
    }
    const files = paths.filter((path) => !isFolder(path) && !folders.some((folder) => path.startsWith(folder)));
    const byFolder = new Map<string, string[]>();
    for (const path of new Set(files)) {
        const folder = folderOf(path);
        const inIt = byFolder.get(folder) ?? [];
        inIt.push(path);
        byFolder.set(folder, inIt);
    }
    for (const [folder, inIt] of byFolder) {
        yield* filesIn(port, folder, inIt, signal);
    }
}
