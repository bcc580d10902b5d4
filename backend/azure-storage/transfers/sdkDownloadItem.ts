import { randomBytes } from "node:crypto";
import { mkdir, open, rm, stat, type FileHandle } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { moveFile, moveToFreeName, patiently } from "../../../desktop/safeFiles.ts";
import { explained } from "../../files/problems.ts";
import { each } from "../each.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { nameOf, type StorageProvider } from "../storageItems.ts";
import { joinName } from "./localPlaces.ts";
import { tinyFile, type Slots } from "./slots.ts";
import { tellPart } from "./tellPart.ts";
import type { ItemOutcome, ItemRun, TransferItem } from "./transferItemSeams.ts";

export interface DownloadItem extends TransferItem {
    /** The etag when the file was found. */
    etag?: string;
    /** The full local path. */
    to: string;
}

export interface DownloadFacts {
    /** The full path of the temporary file. No other download uses the same one. */
    growing: string;
    /** The size and etag of the content that is read. Parts of different contents are never mixed. */
    size: number;
    etag: string | undefined;
    /** The indexes of the parts that are safely on the disk. */
    parts: number[];
    /** Identifies the complete file, whatever its name. Only renaming it is left to do. */
    whole?: string;
}

const partSize = 8 * 1024 * 1024;
/** More parts would only wait for each other, and use more memory. */
const partsAtOnce = 3;
/** Between two notes of the progress, in milliseconds. After a crash, this much is downloaded again. */
const pace = 250;
/** How often a file may change on the service while it is being read, before the download fails. */
const mostChanges = 3;

/** "report.pdf.1f6e02ab.unfinished" */
const growingPath = (to: string): string => join(dirname(to), joinName(basename(to), `.${randomBytes(4).toString("hex")}.unfinished`));

/** Returns a text that identifies a file even if it is renamed. */
const numberOf = async (path: string): Promise<string | undefined> =>
    stat(path, { bigint: true }).then(
        ({ dev, ino }) => `${dev} ${ino}`,
        () => undefined,
    );

/** Whether the file exists. With `since`, also whether it hasn't changed since that time. */
export const isThere = async (path: string, since = Infinity): Promise<boolean> =>
    stat(path).then(
        ({ ctimeMs }) => ctimeMs <= since,
        () => false,
    );

/** Whether the file on the service has changed since it was found. */
const hasChanged = (error: unknown): boolean => {
    const { code, statusCode = 0 } = error as { code?: string; statusCode?: number };
    return code === "ConditionNotMet" || statusCode === 412 || statusCode === 416;
};

/** Reads all parts that are still missing. */
async function fetchParts(
    provider: Pick<StorageProvider, "read">,
    holder: string,
    { path, to }: Pick<DownloadItem, "path" | "to">,
    facts: DownloadFacts,
    run: Pick<ItemRun<DownloadFacts>, "signal" | "keep" | "progress" | "repeat">,
    slots: Slots,
): Promise<void> {
    const { growing, size, etag } = facts;
    const done = new Set(facts.parts);
    const lengthOf = (part: number): number => Math.min(partSize, size - part * partSize);
    const waiting = Array.from({ length: Math.ceil(size / partSize) }, (_, part) => part).filter((part) => !done.has(part));
    done.forEach((part) => run.progress(lengthOf(part), "before"));

    const file: FileHandle = await open(growing, done.size > 0 ? "r+" : "w+", 0o666);
    let noting = Promise.resolve();
    let isNoting = false;
    let noted = performance.now();
    /** Notes the parts that have reached the disk. They are flushed continuously, so that little is left at the end. */
    async function note(): Promise<void> {
        isNoting = true;
        const parts = [...done];
        await file.datasync();
        run.keep({ ...facts, parts });
        noted = performance.now();
        isNoting = false;
    }
    async function fetchInto(part: number, room?: (length: number) => Buffer): Promise<void> {
        run.signal.throwIfAborted();
        const from = part * partSize;
        const length = lengthOf(part);
        await tellPart(run, length, async (onProgress) => {
            const taking = { into: room?.(length), onProgress };
            const bytes = await provider.read(holder, path, from, from + length, etag, run.signal, taking);
            if (bytes.length !== length) {
                throw new StorageRefusal(storageError("unreachable", "The connection ended in the middle of the file."));
            }
            const { bytesWritten } = await file.write(bytes, 0, length, from);
            if (bytesWritten < length) {
                throw Object.assign(new Error(`The disk of ${to} is full. Free some space, then try again.`), { code: "ENOSPC" });
            }
        });
        done.add(part);
        if (!isNoting && performance.now() - noted > pace) {
            noting = note();
            // An error is reported when this is awaited at the end.
            noting.catch(() => {});
        }
    }
    // A part that waits for the service doesn't occupy a slot.
    const fetch = (part: number): Promise<void> =>
        run.repeat(() => (size <= tinyFile ? fetchInto(part) : slots.within((room) => fetchInto(part, room))));
    try {
        if (size > partSize) {
            await file.truncate(size);
        }
        await each(waiting, fetch, partsAtOnce);
        await noting;
        await file.sync();
    } finally {
        await noting.catch(() => {});
        await file.close();
    }
}

/** Renames a complete file to its final name. A file that has been created there in the meantime stays, unless it may be replaced. */
async function giveName({ growing }: DownloadFacts, to: string, { ifThere, keep }: ItemRun<DownloadFacts>): Promise<ItemOutcome> {
    if (ifThere === "replace") {
        await moveFile(growing, to);
    } else if (!(await moveToFreeName(growing, to))) {
        if (ifThere === "ask") {
            return "there";
        }
        await rm(growing, patiently);
        keep(undefined);
        return "skipped";
    }
    return "done";
}

/** Downloads a file in parts to a temporary file, and renames it when it is complete. */
export async function downloadSdkItem(
    provider: Pick<StorageProvider, "look" | "read">,
    holder: string,
    { path, size, etag, to }: DownloadItem,
    run: ItemRun<DownloadFacts>,
    slots: Slots,
): Promise<ItemOutcome> {
    return explained(to, async () => {
        if (run.facts?.whole !== undefined && run.facts.whole === (await numberOf(to))) {
            // The file was renamed, but the process ended before that was noted. The temporary name may still exist, too.
            await removeGrowing(run.facts);
            return "done";
        }
        const before = run.facts && (await isThere(run.facts.growing)) ? run.facts : undefined;
        if (before?.whole !== undefined) {
            return giveName(before, to, run);
        }
        if (run.ifThere !== "replace" && (await isThere(to))) {
            if (before && run.ifThere === "skip") {
                await removeGrowing(before);
            }
            return run.ifThere === "skip" ? "skipped" : "there";
        }
        await mkdir(dirname(to), { recursive: true });
        let facts: DownloadFacts = before ?? { growing: growingPath(to), size, etag, parts: [] };
        for (let changes = 0; ; changes++) {
            // Noted before the file is created, so that it is removed after a cancel.
            run.keep(facts);
            let told = 0;
            const progress: typeof run.progress = (bytes, hadArrived) => {
                told += bytes;
                run.progress(bytes, hadArrived);
            };
            try {
                await fetchParts(provider, holder, { path, to }, facts, { ...run, progress }, slots);
                break;
            } catch (error) {
                if (!hasChanged(error) || run.signal.aborted) {
                    throw error;
                }
                await removeGrowing(facts);
                run.keep(undefined);
                const now = await provider.look(holder, path, run.signal);
                if (!now || changes === mostChanges) {
                    const what = now ? "keeps changing on the service. Try again when nobody is writing to it" : "no longer exists";
                    throw new StorageRefusal(storageError(now ? "conflict" : "missing", `${nameOf(path)} ${what}.`));
                }
                run.progress(-told);
                facts = { growing: growingPath(to), size: now.size ?? 0, etag: now.etag, parts: [] };
            }
        }
        facts = { ...facts, parts: [], whole: await numberOf(facts.growing) };
        run.keep(facts);
        return giveName(facts, to, run);
    });
}

export const removeGrowing = ({ growing }: DownloadFacts): Promise<void> => rm(growing, patiently);
