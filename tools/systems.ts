// Differences between operating systems for tests. A test that can't run on Windows gives the reason: `skip(onWindows, "it has no symbolic
// links")`.
import { readdirSync, rmSync, statSync, truncateSync } from "node:fs";
import { join } from "node:path";

export const onWindows = process.platform === "win32";

/** The mode of a file that only its owner can read. Windows has no such mode. */
export const ownersOnly = onWindows ? 0o666 : 0o600;

const namesBelow = (path: string): string[] =>
    statSync(path).isDirectory() ? readdirSync(path, { recursive: true, encoding: "utf8" }) : [""];

/**
 * Removes a file or a folder. On Windows, SQLite's driver can keep files open after their database was closed; these are emptied instead.
 */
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
                // This is a folder.
            }
        }
    }
}

/** The files left in a folder, except those that `remove` has emptied and SQLite's shared memory. */
export const leftIn = (folder: string): string[] =>
    namesBelow(folder).filter((name) => !onWindows || (statSync(join(folder, name)).size > 0 && !name.endsWith("-shm")));
