import { mkdirSync, writeFileSync } from "node:fs";
import { readdir, readFile, rm, truncate } from "node:fs/promises";
import { homedir } from "node:os";
import { join } from "node:path";
import { env, platform } from "node:process";
import { isRunning } from "../../desktop/processes.ts";

/** Where the system keeps what can be made again: other than settings, it is neither backed up nor taken to other machines. */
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

/** The folder of all results: beside the user's data where `PELQUIN_DATA` has moved those. */
export const resultsHome = (): string => (env.PELQUIN_DATA ? join(env.PELQUIN_DATA, "results") : join(systemCache(), "pelquin", "results"));

export interface ResultsFolder {
    /** The files of this start. */
    path: string;
    /** Creates the folder again if it was deleted. Returns whether that was necessary. */
    restore(): boolean;
    /** Keeps a note that only a start after a crash finds. */
    note(text: string): void;
    /** The notes of earlier starts that were ended from outside. */
    foundNotes: Promise<string[]>;
    remove(): Promise<void>;
}

const noteName = "note.json";

/** Answers its note. */
async function removeLeftover(folder: string): Promise<string | undefined> {
    const note = await readFile(join(folder, noteName), "utf8").catch(() => undefined);
    await rm(folder, { recursive: true, force: true }).catch(() => {});
    return note;
}

/** Makes this start's folder and removes what earlier ones left behind. Those that still run keep theirs. */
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
                // Windows removes no file that SQLite's driver still holds. The next start does so; until then it is empty.
                const files = await readdir(path, { recursive: true });
                await Promise.all(files.map((file) => truncate(join(path, file)).catch(() => {})));
            }
        },
    };
}
