import { appendFile, mkdir } from "node:fs/promises";
import { basename, join } from "node:path";
import { openResultsFolder, type ResultsFolder } from "../result-cache/resultsFolder.ts";

/** Copies of files that were dropped on the window, which never sees their paths. They are deleted when the program ends. */
export interface DroppedFiles {
    /** Adds a piece to the copy at `path`, or begins a new copy. Returns its path. */
    keep(name: string, piece: Uint8Array, path?: string): Promise<string>;
    remove(): Promise<void>;
}

/** `home` is a folder used only for these copies. */
export function createDroppedFiles(home: string): DroppedFiles {
    let folder: ResultsFolder | undefined;
    const paths = new Set<string>();

    async function begin(name: string): Promise<string> {
        folder ??= openResultsFolder(home);
        // The user sees the file's name, and two files may have the same one.
        const own = join(folder.path, String(paths.size));
        await mkdir(own);
        const path = join(own, basename(name) || "file");
        paths.add(path);
        return path;
    }

    return {
        async keep(name, piece, known) {
            if (known !== undefined && !paths.has(known)) {
                throw new Error(`${known} isn't a copy of a dropped file.`);
            }
            const path = known ?? (await begin(name));
            await appendFile(path, piece, { mode: 0o600 });
            return path;
        },
        remove: async () => folder?.remove(),
    };
}
