import { open, readFile, rename, rm } from "node:fs/promises";

/** Keeps texts in files. A text counts from the moment it is given; of several that come during one write, the newest is written. */
export interface TextFiles {
    /** Settles when this text, or a newer one, is safely on the disk. */
    write(path: string, text: string): Promise<void>;
    remove(path: string): Promise<void>;
    read(path: string): Promise<string | undefined>;
    /** Settles when nothing is left to write. */
    written(): Promise<unknown>;
}

/** A reader finds the old text or the new one, never a part, even when the machine loses its power. */
async function replaceFile(path: string, text: string): Promise<void> {
    const fresh = `${path}.new`;
    const file = await open(fresh, "w", 0o600);
    try {
        await file.writeFile(text);
        await file.sync();
    } finally {
        await file.close();
    }
    await rename(fresh, path);
}

async function readIfThere(path: string): Promise<string | undefined> {
    try {
        return await readFile(path, "utf8");
    } catch (error) {
        if ((error as NodeJS.ErrnoException).code === "ENOENT") {
            return undefined;
        }
        throw error;
    }
}

export function createTextFiles(): TextFiles {
    /** What the disk doesn't have yet; undefined for a file to be removed. */
    const newest = new Map<string, string | undefined>();
    const lastWrites = new Map<string, Promise<void>>();

    async function writeNewest(path: string): Promise<void> {
        if (newest.has(path)) {
            const text = newest.get(path);
            await (text === undefined ? rm(path, { force: true }) : replaceFile(path, text));
            if (newest.get(path) === text) {
                newest.delete(path);
            }
        }
    }

    function put(path: string, text: string | undefined): Promise<void> {
        newest.set(path, text);
        const written = (lastWrites.get(path) ?? Promise.resolve()).then(() => writeNewest(path));
        lastWrites.set(
            path,
            written.catch(() => {}),
        );
        return written;
    }

    return {
        write: put,
        remove: (path) => put(path, undefined),
        read: async (path) => (newest.has(path) ? newest.get(path) : readIfThere(path)),
        written: () => Promise.all(lastWrites.values()),
    };
}
