// What differs for tests from system to system. One that can't run on Windows says why: `skip(onWindows, "it has no symbolic links")`.
import { readdirSync, rmSync, statSync, truncateSync } from "node:fs";
import { join } from "node:path";

export const onWindows = process.platform === "win32";

/** The rights of a file that only its owner may read. Windows keeps them elsewhere. */
export const ownersOnly = onWindows ? 0o666 : 0o600;

const namesBelow = (path: string): string[] =>
    statSync(path).isDirectory() ? readdirSync(path, { recursive: true, encoding: "utf8" }) : [""];

/** Removes a file or a folder. Windows keeps the files that SQLite's driver still holds after their database was closed; these are emptied. */
export function remove(path: string): void {
    try {
        rmSync(path, { recursive: true });
    } catch (error) {
        if (!onWindows) {
            throw error;
        }
        for (const name of namesBelow(path)) {
            try {
                truncateSync(join(path, name));
            } catch {
                // A folder.
            }
        }
    }
}

/** What was not removed below a folder, but for such emptied files and those that are only SQLite's memory. */
export const leftIn = (folder: string): string[] =>
    namesBelow(folder).filter((name) => !onWindows || (statSync(join(folder, name)).size > 0 && !name.endsWith("-shm")));
