import { mkdir, open, rm, stat, type FileHandle } from "node:fs/promises";
import { dirname } from "node:path";
import { moveFile } from "../../../desktop/safeFiles.ts";
import { each } from "../each.ts";
import { storageError, StorageRefusal, type StorageError } from "../storageErrors.ts";
import { serviceError } from "../serviceErrors.ts";
import type { StorageProvider } from "../storageItems.ts";
import { tinyFile, type Slots } from "./slots.ts";
import type { ItemOutcome, ItemRun, TransferItem } from "./transferItemSeams.ts";

export interface DownloadItem extends TransferItem {
    /** As it was when it was found: another one is never mixed with it. */
    etag?: string;
    /** The whole local path. */
    to: string;
}

export interface DownloadFacts {
    etag: string | undefined;
    /** The parts that are safely on the disk, by their numbers. */
    parts: number[];
    /** It only lacks its name. */
    isWhole?: boolean;
}

const partSize = 8 * 1024 * 1024;
/** More only wait for one another, and cost memory. */
const partsAtOnce = 3;
/** Between two notes of what has arrived (ms): so much is fetched again after a kill. */
const pace = 250;

/** Ends the names of files that aren't whole. */
export const unfinished = ".unfinished";
const partOf = (path: string): string => path + unfinished;
export const removePart = (path: string): Promise<void> => rm(partOf(path), { force: true });

const isThere = async (path: string): Promise<boolean> =>
    stat(path).then(
        () => true,
        () => false,
    );

async function changedThere(to: string): Promise<StorageRefusal> {
    await removePart(to);
    return new StorageRefusal(storageError("conflict", "The file changed on the server while it was read. Start it again."));
}

/** Reads a file of the service in parts, and gives it its name when it is whole. */
export async function downloadSdkItem(
    provider: Pick<StorageProvider, "read">,
    holder: string,
    { path, size, etag, to }: DownloadItem,
    run: ItemRun<DownloadFacts>,
    slots: Slots,
): Promise<ItemOutcome> {
    if (run.facts?.isWhole && run.facts.etag === etag) {
        if (await isThere(partOf(to))) {
            await moveFile(partOf(to), to);
        }
        return "done";
    }
    if (run.ifThere !== "replace" && (await isThere(to))) {
        return run.ifThere === "skip" ? "skipped" : "there";
    }
    await mkdir(dirname(to), { recursive: true });
    const kept = run.facts?.etag === etag && (await isThere(partOf(to))) ? run.facts!.parts : [];
    const done = new Set(kept);
    const lengthOf = (part: number): number => Math.min(partSize, size - part * partSize);
    const waiting = Array.from({ length: Math.ceil(size / partSize) }, (_, part) => part).filter((part) => !done.has(part));
    kept.forEach((part) => run.progress(lengthOf(part)));

    // Whoever cancels has the part file removed, too, however little there is of it.
    run.keep({ etag, parts: kept });
    const file: FileHandle = await open(partOf(to), kept.length > 0 ? "r+" : "w+", 0o666);
    let noting = Promise.resolve();
    let isNoting = false;
    let noted = performance.now();
    /** Only what has come to the disk counts. It goes there all the time, so that little is left for the end. */
    async function note(): Promise<void> {
        isNoting = true;
        const parts = [...done];
        await file.datasync();
        run.keep({ etag, parts });
        noted = performance.now();
        isNoting = false;
    }
    async function fetchInto(part: number, room?: (length: number) => Buffer): Promise<void> {
        run.signal.throwIfAborted();
        const from = part * partSize;
        const length = lengthOf(part);
        const bytes = await provider.read(holder, path, from, from + length, etag, run.signal, room?.(length));
        if (bytes.length !== lengthOf(part)) {
            throw new StorageRefusal(storageError("unreachable", "The connection ended in the middle of the file."));
        }
        const { bytesWritten } = await file.write(bytes, 0, bytes.length, from);
        if (bytesWritten < bytes.length) {
            throw new Error(`The disk of ${dirname(to)} is full. Make room, then try again.`);
        }
        done.add(part);
        run.progress(lengthOf(part));
        if (!isNoting && performance.now() - noted > pace) {
            noting = note();
            // It is waited for at the end.
            noting.catch(() => {});
        }
    }
    const fetch = (part: number): Promise<void> => (size <= tinyFile ? fetchInto(part) : slots.within((room) => fetchInto(part, room)));
    try {
        if (size > partSize) {
            await file.truncate(size);
        }
        await each(waiting, fetch, partsAtOnce);
        await noting;
        await file.sync();
    } catch (error) {
        const { category } = serviceError(error) as StorageError;
        if (category === "conflict" && !run.signal.aborted) {
            throw await changedThere(to);
        }
        throw error;
    } finally {
        await noting.catch(() => {});
        await file.close();
    }
    run.keep({ etag, parts: [], isWhole: true });
    await moveFile(partOf(to), to);
    return "done";
}
