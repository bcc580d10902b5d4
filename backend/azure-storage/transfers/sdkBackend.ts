import type { Dirent } from "node:fs";
import { mkdir, opendir, stat } from "node:fs/promises";
import { basename, join } from "node:path";
import { platform } from "node:process";
import { explained, inWords } from "../../files/problems.ts";
import { copiedTree, copyFolder } from "../copiedTree.ts";
import { each, inOrder } from "../each.ts";
import { storageError, StorageRefusal } from "../storageErrors.ts";
import { isFolder, nameOf, outermost, type StorageItem, type StorageProvider } from "../storageItems.ts";
import type { TypedRunDeps } from "../upload-options/typedRunDeps.ts";
import { withUploadOptions } from "../upload-options/uploadOptionsBackend.ts";
import { createLocalPlaces, joinName, sharedFolder } from "./localPlaces.ts";
import { openLocalFile, type SendFacts, type SendFile } from "./sendFile.ts";
import type { Slots } from "./slots.ts";
import { downloadSdkItem, isThere, removeGrowing, type DownloadFacts, type DownloadItem } from "./sdkDownloadItem.ts";
import type { TransferBackend, TransferItem } from "./transferItemSeams.ts";
import type { DownloadOrder, UploadOrder } from "./transferManagerTypes.ts";

interface UploadItem extends TransferItem {
    /** The full local path. */
    from: string;
    /** The full path on the service. */
    to: string;
    /** Why it can't be uploaded. */
    problem?: string;
}

/** The number of items in a page of the plan. */
const found = 500;
/** The number of files that are checked at once. One after another, a large folder would take minutes. */
const lookedAt = 64;
const filesAtOnce = 16;

/** Characters that Windows doesn't allow in names, and names that it reserves for devices. */
const refusedLetters = /[<>:"\\|?*\p{Cc}]/gu;
const refusedNames = /^(?:con|prn|aux|nul|com\d|lpt\d)(?:\..*)?$/i;
const isWindows = platform === "win32";

/**
 * Converts a path on the service to one that this system allows. Each part becomes one name, and none of them can lead to another folder.
 */
export function applyLocalRename(path: string): string {
    return path
        .replace(/\/$/, "")
        .split("/")
        .map((part) => {
            let name = isWindows
                ? part.replaceAll(refusedLetters, "_").replace(/[. ]+$/, (end) => "_".repeat(end.length))
                : part.replaceAll("\0", "_");
            if (name === "" || name === "." || name === ".." || (isWindows && refusedNames.test(name))) {
                // These names could lead to another folder.
                name = `_${name.replaceAll(".", "_")}`;
            }
            const ending = /\.[^.]{1,10}$/.exec(name)?.[0] ?? "";
            return joinName(name.slice(0, name.length - ending.length), ending);
        })
        .join("/");
}

type Found = Pick<UploadItem, "from" | "to" | "path">;

/** Reads the size of a file. If it can't be uploaded, it gets a problem, so that it is reported instead of being skipped silently. */
async function lookAt(found: Found, entry: Dirent): Promise<UploadItem> {
    const unsent = (problem: string): UploadItem => ({ ...found, size: 0, problem });
    try {
        const facts = await stat(found.from);
        // The link may lead to a folder that contains it, which would never end.
        if (facts.isDirectory()) {
            return unsent("This is a link to a folder. Such links aren't followed: upload the folder itself.");
        }
        // Reading a pipe would wait for ever.
        return facts.isFile()
            ? { ...found, size: facts.size }
            : unsent("This link leads to a device or a pipe, which has no content to send.");
    } catch (error) {
        return unsent(entry.isSymbolicLink() ? "This link leads to nothing." : (inWords(found.from, error) as Error).message);
    }
}

/** Returns everything in a folder, or the folder itself if it is empty. */
async function* filesIn(folder: Found): AsyncGenerator<UploadItem> {
    const inFolder = ({ name }: Dirent): Found => ({
        from: join(folder.from, name),
        to: `${folder.to}/${name}`,
        path: `${folder.path}/${name}`,
    });
    let files: Promise<UploadItem>[] = [];
    let isEmpty = true;
    try {
        for await (const entry of await opendir(folder.from)) {
            isEmpty = false;
            if (entry.isDirectory()) {
                yield* filesIn(inFolder(entry));
            } else if (entry.isFile() || entry.isSymbolicLink()) {
                files.push(lookAt(inFolder(entry), entry));
            }
            if (files.length === lookedAt) {
                yield* await Promise.all(files);
                files = [];
            }
        }
    } catch (error) {
        isEmpty = false;
        yield { ...folder, size: 0, problem: `This folder can't be read. ${(inWords(folder.from, error) as Error).message}` };
    }
    yield* await Promise.all(files);
    if (isEmpty) {
        yield { from: folder.from, to: `${folder.to}/`, path: `${folder.path}/`, size: 0 };
    }
}

async function* localFiles(chosen: Found): AsyncGenerator<UploadItem> {
    const facts = await stat(chosen.from);
    if (facts.isDirectory()) {
        yield* filesIn(chosen);
    } else {
        yield { ...chosen, size: facts.size };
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

/** Returns all files and empty folders of a download, each with its local path. */
export async function* filesToDownload(
    { from, items, to }: Pick<DownloadOrder, "from" | "items" | "to">,
    provider: Pick<StorageProvider, "look" | "walk">,
    signal: AbortSignal,
): AsyncGenerator<{ file: StorageItem; to: string }[]> {
    const place = createLocalPlaces(to, sharedFolder(items.map(({ path }) => path)), applyLocalRename);
    const paths = outermost(items).map(({ path }) => path);
    for (const folder of paths.filter(isFolder)) {
        for await (const found of copiedTree(provider, from.name, folder, signal)) {
            yield found.map((file) => ({ file, to: place(file.path) }));
        }
    }
    const files = paths.filter((path) => !isFolder(path));
    const look = async (path: string): Promise<StorageItem> => {
        const file = await provider.look(from.name, path, signal);
        if (!file) {
            throw new StorageRefusal(storageError("missing", `${nameOf(path)} no longer exists. Refresh the folder.`));
        }
        return file;
    };
    for await (const found of inOrder(files, look)) {
        yield found.map((file) => ({ file, to: place(file.path) }));
    }
}

/** Uploads and downloads files. Both continue after an interruption with what is already on the service or the disk. */
export function createSdkBackend(
    { providerOf, writerOf }: TypedRunDeps,
    sendFile: SendFile,
    slots: Slots,
): {
    upload: TransferBackend<UploadOrder, UploadItem, SendFacts>;
    download: TransferBackend<DownloadOrder, DownloadItem, DownloadFacts>;
} {
    const upload = withUploadOptions<UploadItem, SendFacts>(
        {
            atOnce: filesAtOnce,
            async *plan({ from, folder }) {
                for (const path of from) {
                    yield* inPages(localFiles({ from: path, to: folder + basename(path), path: basename(path) }));
                }
            },
            async cleanUp(order, { to }, { job }) {
                await (await writerOf(order.to, order.options.blobType, false)).discard(to, job);
            },
        },
        async (order, item, properties, run) => {
            if (isFolder(item.to)) {
                return copyFolder(await providerOf(order.to), order.to.name, item.to, run.signal);
            }
            // The user may have solved the problem since.
            if (item.problem !== undefined && !(await stat(item.from).catch(() => undefined))?.isFile()) {
                throw new Error(item.problem);
            }
            const file = await openLocalFile(item.from);
            try {
                return await sendFile(file, order.to, item.to, properties, run);
            } finally {
                await file.close();
            }
        },
    );

    return {
        upload,
        download: {
            atOnce: filesAtOnce,
            async *plan(order, signal) {
                for await (const found of filesToDownload(order, await providerOf(order.from), signal)) {
                    const items = found.map(({ file: { path, size = 0, etag }, to }): DownloadItem => ({ path, size, etag, to }));
                    if (order.ifThere === "replace") {
                        await each(items, async (item) => void (item.isFree = !(await isThere(item.to, order.looked))));
                    }
                    yield items;
                }
            },
            async run({ from }, item, run) {
                if (isFolder(item.path)) {
                    await explained(item.to, () => mkdir(item.to, { recursive: true }));
                    return "made";
                }
                return downloadSdkItem(await providerOf(from), from.name, item, run, slots);
            },
            cleanUp: (_order, _item, facts) => removeGrowing(facts),
        },
    };
}
