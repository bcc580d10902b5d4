import { mkdirSync, writeFileSync } from "node:fs";
import { readdir, readFile, rm, truncate } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { env, platform } from "node:process";
import { isRunning } from "../../desktop/processes.ts";

/**
 * Returns the system's folder for files that can be recreated. Unlike settings, they are neither backed up nor copied to other machines.
 */
function systemCache(): string {
    switch (platform) {
        case "darwin":
            return join(homedir(), "Library", "Caches");
        case "win32":
            return env.LOCALAPPDATA || join(homedir(), "AppData", "Local");
        default:
            return env.XDG_CACHE_HOME || join(homedir(), ".cache");
    }
}

/** Returns the folder for all results. If `PELQUIN_DATA` is set, it is next to the user's data there. */
export const resultsHome = (): string => (env.PELQUIN_DATA ? join(env.PELQUIN_DATA, "results") : join(systemCache(), "pelquin", "results"));

export interface ResultsFolder {
    /** The folder for the files of this start. */
    path: string;
    /** Creates the folder again if it was deleted. Returns whether that was necessary. */
    restore(): boolean;
    /** Stores a note that the next start finds after a crash. */
    note(text: string): void;
    /** The notes of earlier starts that didn't shut down properly. */
    foundNotes: Promise<string[]>;
    remove(): Promise<void>;
}

const noteName = "note.json";

/** Returns the folder's note. */
async function removeLeftover(folder: string): Promise<string | undefined> {
    const note = await readFile(join(folder, noteName), "utf8").catch(() => undefined);
    await rm(folder, { recursive: true, force: true }).catch(() => {});
    return note;
}

/** Creates the folder for this start and removes those of earlier ones, except for instances that are still running. */
export function openResultsFolder(home: string): ResultsFolder {
    const name = `${process.pid}-${Date.now()}`;
    const path = join(home, name);
    const make = (): boolean => mkdirSync(path, { recursive: true, mode: 0o700 }) !== undefined;
    make();

    async function removeLeftovers(): Promise<string[]> {
        const others = (await readdir(home)).filter((other) => {
            const id = Number(/^(\d+)-\d+$/.exec(other)?.[1]);
            return other !== name && id > 0 && (id === process.pid || !isRunning(id));
        });
        const notes = await Promise.all(others.map((other) => removeLeftover(join(home, other))));
        return notes.filter((note) => note !== undefined);
    }
    return {
        path,
        restore: make,
        note: (text) => writeFileSync(join(path, noteName), text, { mode: 0o600 }),
        foundNotes: removeLeftovers(),
        async remove() {
            await rm(join(path, noteName), { force: true });
            try {
                await rm(path, { recursive: true, force: true, maxRetries: 3 });
            } catch {
                // On Windows, files that the SQLite driver still has open can't be removed. They are emptied, and the next start removes
                // them.
                const files = await readdir(path, { recursive: true });
                await Promise.all(files.map((file) => truncate(join(path, file)).catch(() => {})));
            }
        },
    };
}
