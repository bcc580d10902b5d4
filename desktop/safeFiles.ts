// All areas write files through this module.
import { createHash, randomBytes } from "node:crypto";
import { existsSync, renameSync } from "node:fs";
import { link, open, readFile, readdir, rename, rm, type FileHandle } from "node:fs/promises";
import { hostname } from "node:os";
import { dirname, join } from "node:path";
import { platform } from "node:process";
import { setTimeout as wait } from "node:timers/promises";
import { isRunning } from "./processes.ts";
import { createTurns } from "./turns.ts";

const ownerOnly = 0o600;

/** Folders may be shared with other machines, whose processes have ids of their own. */
const machine = createHash("sha256").update(hostname()).digest("hex").slice(0, 8);
/** The name of a file that is still being written: the machine, the process id and something unique. */
const unfinishedName = /^\.pelquin-([\da-f]{8})-(\d+)-[\da-f]{8}$/;

const codeOf = (error: unknown): string => (error as NodeJS.ErrnoException).code ?? "";

/** Removes files left behind by processes that were ended while they wrote. */
async function removeLeftovers(folder: string): Promise<void> {
    const left = (await readdir(folder)).filter((name) => {
        const [, writer, id] = unfinishedName.exec(name) ?? [];
        // This process hasn't written here yet, so a file with its id is from an earlier process.
        return writer === machine && (Number(id) === process.pid || !isRunning(Number(id)));
    });
    await Promise.all(left.map((name) => rm(join(folder, name), { force: true })));
}

const cleanFolders = new Map<string, Promise<void>>();

function cleanOnce(folder: string): Promise<void> {
    const cleaned = cleanFolders.get(folder) ?? removeLeftovers(folder).catch(() => {});
    cleanFolders.set(folder, cleaned);
    return cleaned;
}

/**
 * Windows can't move a file while a virus scanner or an indexer reads it or the file it would replace: the number of attempts, and the
 * pause between them (ms).
 */
const mostTries = platform === "win32" ? 20 : 1;
const pause = 50;
const mayBeHeld = (error: unknown): boolean => ["EACCES", "EBUSY", "EPERM"].includes(codeOf(error));

/** Windows only says that replacing an open file isn't permitted. */
function whyNotMoved(error: unknown, to: string): unknown {
    if (platform !== "win32" || !mayBeHeld(error) || !existsSync(to)) {
        return error;
    }
    const message = `${to} can't be replaced. If it is open in another program, close it there and try again.`;
    return Object.assign(new Error(message, { cause: error }), { code: "EBUSY" });
}

export async function moveFile(from: string, to: string): Promise<void> {
    for (let tries = 1; ; tries++) {
        try {
            await rename(from, to);
            return;
        } catch (error) {
            if (tries === mostTries || !mayBeHeld(error)) {
                throw whyNotMoved(error, to);
            }
            await wait(pause);
        }
    }
}

/** Blocks the whole process while it waits, so don't call it on the main thread. */
export function moveFileSync(from: string, to: string): void {
    for (let tries = 1; ; tries++) {
        try {
            renameSync(from, to);
            return;
        } catch (error) {
            if (tries === mostTries || !mayBeHeld(error)) {
                throw error;
            }
            Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause);
        }
    }
}

/** Options for `rm`. Windows can't remove a file while a virus scanner reads it, either. Each pause is longer than the one before. */
export const patiently = { force: true, ...(platform === "win32" && { maxRetries: 6, retryDelay: pause }) };

/** Removes a file or folder that is no longer needed. On Windows, it stays if another program keeps it open for too long. */
export const discard = (path: string): Promise<void> => rm(path, { ...patiently, recursive: true }).catch(() => {});

/**
 * Moves a file to a name if that name is free, and returns whether it was. On disks without hard links, another program could take the name
 * between the check and the move.
 */
export async function moveToFreeName(from: string, to: string): Promise<boolean> {
    try {
        await link(from, to);
    } catch (error) {
        if (codeOf(error) === "EEXIST" || existsSync(to)) {
            return false;
        }
        await moveFile(from, to);
        return true;
    }
    await discard(from);
    return true;
}

/** Makes sure that the names in a folder are on the disk. Some systems can't do this and don't need to. */
async function syncFolder(path: string): Promise<void> {
    try {
        const folder = await open(path, "r");
        await folder.sync().finally(() => folder.close());
    } catch {
        // The file's content is on the disk already.
    }
}

/**
 * Writes a file completely or not at all: a reader finds the old content or the new one, never a part, even if the machine loses power. A
 * failure leaves the old content and nothing else. Content that is too large for memory is written by a function, which gets the open file
 * and throws to give up (a stream needs `autoClose: false`). Only the owner may read the file unless `mode` says otherwise. `put` moves the
 * complete file to its path, or removes it.
 */
export async function replaceFile(
    path: string,
    content: string | Uint8Array | ((file: FileHandle) => Promise<void>),
    mode = ownerOnly,
    put = moveFile,
): Promise<void> {
    const folder = dirname(path);
    await cleanOnce(folder);
    const fresh = join(folder, `.pelquin-${machine}-${process.pid}-${randomBytes(4).toString("hex")}`);
    try {
        const file = await open(fresh, "wx", mode);
        try {
            await (typeof content === "function" ? content(file) : file.writeFile(content));
            await file.sync();
        } finally {
            await file.close();
        }
        await put(fresh, path);
    } catch (error) {
        await discard(fresh);
        throw error;
    }
    await syncFolder(folder);
}

/** Keeps texts in files. A text counts as soon as it is given; if several arrive during one write, only the newest is written. */
export interface TextFiles {
    /** Settles when this text, or a newer one, is safely on the disk. */
    write(path: string, text: string): Promise<void>;
    remove(path: string): Promise<void>;
    /** The newest text, undefined when there is no file. */
    read(path: string): Promise<string | undefined>;
    /** Settles when there is nothing left to write. */
    written(): Promise<unknown>;
}

async function readIfThere(path: string): Promise<string | undefined> {
    try {
        return await readFile(path, "utf8");
    } catch (error) {
        if (codeOf(error) === "ENOENT") {
            return undefined;
        }
        throw error;
    }
}

/** A text that doesn't fit takes the disk's last space until it fails. Texts that failed in the meantime are tried again, one at a time. */
const secondTries = createTurns();

async function replaceText(path: string, text: string): Promise<void> {
    try {
        await replaceFile(path, text);
    } catch (error) {
        if (!["ENOSPC", "EDQUOT"].includes(codeOf(error))) {
            throw error;
        }
        await secondTries.take("", () => replaceFile(path, text));
    }
}

/**
 * If a text can't be written, it is dropped, so that a change reported as failed isn't saved with the next one. With `keepsFailed` it stays
 * the newest text: typed text must not be lost.
 */
export function createTextFiles({ keepsFailed = false } = {}): TextFiles {
    /** Texts that aren't on the disk yet; undefined for a file to be removed. */
    const newest = new Map<string, { text?: string }>();
    /** The number of running writes of each file. */
    const writes = new Map<string, number>();
    const turns = createTurns();

    function put(path: string, wanted: { text?: string }): Promise<void> {
        newest.set(path, wanted);
        writes.set(path, (writes.get(path) ?? 0) + 1);
        return turns.take(path, async () => {
            const now = newest.get(path);
            try {
                if (now) {
                    await (now.text === undefined ? rm(path, patiently) : replaceText(path, now.text));
                    if (newest.get(path) === now) {
                        newest.delete(path);
                    }
                }
            } finally {
                const left = writes.get(path)! - 1;
                writes.set(path, left);
                if (left === 0) {
                    writes.delete(path);
                    // A text that is still here couldn't be written, and no other write is waiting.
                    if (!keepsFailed) {
                        newest.delete(path);
                    }
                }
            }
        });
    }

    return {
        write(path, text) {
            if (typeof text !== "string") {
                throw new TypeError(`Only a text can be written to ${path}, and this is ${text === null ? "null" : typeof text}.`);
            }
            return put(path, { text });
        },
        remove: (path) => put(path, {}),
        read: async (path) => (newest.has(path) ? newest.get(path)!.text : readIfThere(path)),
        written: turns.allTaken,
    };
}
