import { folderOf, isFolder } from "../storageItems.ts";
import type { FileProperties, PropertiesPort } from "./propertiesPort.ts";

/** Up to this many files of a folder are asked for one by one, more by reading the folder's whole list. */
const fewFiles = 20;
const lookedAtOnce = 8;

export interface FoundFiles {
    files: FileProperties[];
    /** Those that are no longer there. */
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
    const wanted = new Set(paths);
    for await (const page of port.within(folder, signal)) {
        yield { files: page.filter(({ path }) => wanted.delete(path)), gone: [] };
        if (wanted.size === 0) {
            return;
        }
    }
    yield { files: [], gone: [...wanted] };
}

/** The chosen files, and all that lies in the chosen folders. None comes twice. */
export async function* chosenFiles(port: PropertiesPort, paths: readonly string[], signal: AbortSignal): AsyncGenerator<FoundFiles> {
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
