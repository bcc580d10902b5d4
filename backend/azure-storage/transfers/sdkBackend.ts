import { randomUUID } from "node:crypto";
import { open, opendir, readFile, stat, type FileHandle } from "node:fs/promises";
import { basename, join } from "node:path";
import { platform } from "node:process";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { folderOf, isFolder, nameOf } from "../storageItems.ts";
import type { FileProperties, FileWriter, Known } from "../upload-options/blobTypesPort.ts";
import type { TypedRunDeps } from "../upload-options/typedRunDeps.ts";
import { withUploadOptions } from "../upload-options/uploadOptionsBackend.ts";
import { createSlots } from "./slots.ts";
import { downloadSdkItem, removePart, type DownloadFacts, type DownloadItem } from "./sdkDownloadItem.ts";
import type { ItemOutcome, ItemRun, TransferBackend, TransferItem } from "./transferItemSeams.ts";
import type { DownloadOrder, UploadOrder } from "./transferManagerTypes.ts";

interface UploadItem extends TransferItem {
    /** The whole local path. */
    from: string;
    /** The whole path at the service. */
    to: string;
}

interface UploadFacts {
    /** Tells this upload's parts from those of others. */
    job: string;
    /** The local file's, as they were at the beginning. */
    size: number;
    changed: number;
    /** What was at the service then. */
    known: Known;
}

/** Items that are found are passed on so many at a time. */
const found = 500;
/** Small files need no parts. */
const smallFile = 4 * 1024 * 1024;
const filesAtOnce = 16;
const partsOfFile = 4;

/** What Windows can't have in names, and names that it keeps for devices. */
const refusedLetters = /[<>:"\\|?*\p{Cc}]/gu;
const refusedNames = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\..*)?$/i;
const isWindows = platform === "win32";
const longestName = 255;

/** Gives a path of the service one that this system can hold: one name for each of its parts, none of which leads elsewhere. */
export function applyLocalRename(path: string): string {
    return path
        .replace(/\/$/, "")
        .split("/")
        .map((part) => {
            let name = isWindows
                ? part.replaceAll(refusedLetters, "_").replace(/[. ]+$/, (end) => "_".repeat(end.length))
                : part.replaceAll("\0", "_");
            if (name === "" || name === "." || name === ".." || (isWindows && refusedNames.test(name))) {
                // None of these may lead elsewhere.
                name = `_${name.replaceAll(".", "_")}`;
            }
            const ending = /\.[^.]{1,10}$/.exec(name)?.[0] ?? "";
            const letters = Array.from(name.slice(0, name.length - ending.length));
            while (Buffer.byteLength(letters.join("") + ending) > longestName) {
                letters.pop();
            }
            name = letters.join("") + ending;
            return name;
        })
        .join("/");
}

async function* localFiles(path: string, to: string, shown: string): AsyncGenerator<UploadItem> {
    const { size } = await stat(path);
    const isDirectory = (await stat(path)).isDirectory();
    if (!isDirectory) {
        yield { from: path, to, path: shown, size };
        return;
    }
    for await (const entry of await opendir(path)) {
        if (entry.isFile() || entry.isDirectory() || entry.isSymbolicLink()) {
            const inner = join(path, entry.name);
            // A link into its own folder would never end.
            if (!entry.isSymbolicLink() || (await stat(inner).catch(() => undefined))?.isFile()) {
                yield* localFiles(inner, `${to}/${entry.name}`, `${shown}/${entry.name}`);
            }
        }
    }
}

async function* inPages<Item>(items: AsyncIterable<Item>): AsyncGenerator<Item[]> {
    let page: Item[] = [];
    for await (const item of items) {
        page.push(item);
        if (page.length === found) {
            yield page;
            page = [];
        }
    }
    yield page;
}

async function readPart(file: FileHandle, from: number, length: number): Promise<Uint8Array> {
    const bytes = Buffer.allocUnsafe(length);
    const { bytesRead } = await file.read(bytes, 0, length, from);
    if (bytesRead < length) {
        throw changedHere();
    }
    return bytes;
}

const changedHere = (): StorageRefusal =>
    new StorageRefusal(
        storageError("conflict", "The file changed on this computer while it was sent. Try it again when nobody writes to it."),
    );

/** Uploads and downloads. Both go on where they stood, by what the service and the disk have of them. */
export function createSdkBackend({ providerOf, writerOf }: TypedRunDeps): {
    upload: TransferBackend<UploadOrder, UploadItem, UploadFacts>;
    download: TransferBackend<DownloadOrder, DownloadItem, DownloadFacts>;
} {
    /** Parts of all files share them, so that the memory stays flat. */
    const slots = createSlots(8);

    /** Whether the file may be written, and what is there until then. */
    async function look(order: UploadOrder, to: string, run: ItemRun<UploadFacts>): Promise<{ known: Known } | { is: ItemOutcome }> {
        const there = await (await providerOf(order.to)).look(order.to.name, to, run.signal);
        if (there && run.ifThere !== "replace") {
            return { is: run.ifThere === "skip" ? "skipped" : "there" };
        }
        return { known: there?.etag ?? null };
    }

    /** An upload that was broken off may have come to its end at the service. */
    async function isThereAlready(order: UploadOrder, to: string, bytes: Uint8Array, signal: AbortSignal): Promise<boolean> {
        const provider = await providerOf(order.to);
        const there = await provider.look(order.to.name, to, signal);
        return (
            there?.size === bytes.length
            && Buffer.compare(bytes, await provider.read(order.to.name, to, 0, bytes.length, there.etag, signal)) === 0
        );
    }

    async function uploadParts(
        order: UploadOrder,
        { from, to }: UploadItem,
        writer: FileWriter,
        properties: FileProperties,
        run: ItemRun<UploadFacts>,
        facts: UploadFacts,
    ): Promise<void> {
        const { job, size, changed, known } = facts;
        const parts = Math.ceil(size / writer.partSize);
        const lengthOf = (part: number): number => Math.min(writer.partSize, size - part * writer.partSize);
        const arrived = run.facts ? await writer.arrived(to, job, run.signal) : new Set<number>();
        if (arrived.size === 0) {
            await writer.begin?.(to, job, size, run.signal);
        }
        arrived.forEach((part) => run.progress(lengthOf(part)));
        const waiting = Array.from({ length: parts }, (_, part) => part).filter((part) => !arrived.has(part));
        const file = await open(from, "r");
        try {
            const work = async (): Promise<void> => {
                for (let part = waiting.shift(); part !== undefined; part = waiting.shift()) {
                    run.signal.throwIfAborted();
                    const own = part;
                    await slots.within(async () => {
                        const bytes = await readPart(file, own * writer.partSize, lengthOf(own));
                        await writer.writePart(to, job, own, bytes, run.signal);
                    });
                    run.progress(lengthOf(own));
                }
            };
            await Promise.all(Array.from({ length: writer.isInOrder ? 1 : partsOfFile }, work));
        } finally {
            await file.close();
        }
        const now = await stat(from);
        if (now.size !== size || now.mtimeMs !== changed) {
            await writer.discard(to, job);
            throw changedHere();
        }
        await writer.finish(to, job, size, properties, known, run.signal);
    }

    const upload = withUploadOptions<UploadItem, UploadFacts>(
        {
            atOnce: filesAtOnce,
            async *plan({ from, folder }) {
                for (const path of from) {
                    yield* inPages(localFiles(path, folder + basename(path), basename(path)));
                }
            },
            async cleanUp(order, { to }, { job }) {
                await (await writerOf(order.to, order.options.blobType)).discard(to, job);
            },
        },
        async (order, item, properties, run) => {
            const { size, mtimeMs: changed } = await stat(item.from);
            const isSame = run.facts?.size === size && run.facts.changed === changed;
            let { facts } = run;
            if (!facts || !isSame) {
                const answer = await look(order, item.to, run);
                if ("is" in answer) {
                    return answer.is;
                }
                facts = { job: randomUUID(), size, changed, known: answer.known };
                run.facts = undefined;
            }
            const writer = await writerOf(order.to, properties.blobType);
            if (size <= smallFile) {
                const bytes = await readFile(item.from);
                if (!run.facts || !(await isThereAlready(order, item.to, bytes, run.signal))) {
                    run.keep(facts);
                    await writer.write(item.to, bytes, properties, facts.known, run.signal);
                }
                run.progress(size);
                return "done";
            }
            if (run.facts && (await writer.isFinished(item.to, facts.job, run.signal))) {
                return "done";
            }
            run.keep(facts, true);
            await uploadParts(order, item, writer, properties, run, facts);
            return "done";
        },
    );

    return {
        upload,
        download: {
            atOnce: filesAtOnce,
            async *plan({ from, items, to }, signal) {
                const provider = await providerOf(from);
                for (const item of items) {
                    const place = (path: string): string => join(to, applyLocalRename(path.slice(folderOf(item.path).length)));
                    if (!isFolder(item.path)) {
                        const file = await provider.look(from.name, item.path, signal);
                        if (!file) {
                            throw new StorageRefusal(
                                storageError("missing", `${nameOf(item.path)} is no longer there. Read the folder anew.`),
                            );
                        }
                        yield [{ path: item.path, size: file.size ?? 0, etag: file.etag, to: place(item.path) }];
                        continue;
                    }
                    for await (const found of provider.walk(from.name, item.path, signal)) {
                        yield found
                            .filter(({ path }) => !isFolder(path))
                            .map(({ path, size = 0, etag }) => ({ path, size, etag, to: place(path) }));
                    }
                }
            },
            run: async ({ from }, item, run) => downloadSdkItem(await providerOf(from), from.name, item, run, slots),
            cleanUp: async (_, item) => removePart(item.to),
        },
    };
}
