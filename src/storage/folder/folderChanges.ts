import type { StorageAmount } from "../../../backend/azure-storage/folders/requests.ts";
import {
    folderOf,
    isFolder,
    nameOf,
    outermost,
    type StorageHolder,
    type StorageItem,
} from "../../../backend/azure-storage/storageItems.ts";
import { wasCancelled } from "../../../desktop/cancelled.ts";
import { sizeText } from "../../files/fileFacts.ts";
import { askValues } from "../../pieces/questions.tsx";
import { tell, tellWork } from "../../pieces/toasts.tsx";
import { counted } from "../../pieces/shownTimes.ts";
import { historyRequests } from "../file/fileContents.ts";
import type { FolderPlace } from "./folderCommands.ts";
import { storageFolders } from "./folderLists.ts";
import { itemsTitle } from "./itemWords.ts";
import { changeOpenFolders, readOpenFolders } from "./openFolders.ts";

/** Runs an action and shows the error if it fails. If the user has cancelled it, no message is shown. */
export async function tellFailure(work: () => Promise<unknown>): Promise<void> {
    try {
        await work();
    } catch (error) {
        if (!wasCancelled(error)) {
            tell((error as Error).message, { failed: true });
        }
    }
}

const isKnown = ({ kind, size, isLeased }: StorageItem): boolean => kind === "file" && size !== undefined && !isLeased;

/**
 * Counts the files and bytes in some items. For files, the list already has the numbers, except for leases, which Pelquin itself may hold.
 * Counting folders may take long, so it can be cancelled.
 */
export async function countItems(holder: StorageHolder, items: readonly StorageItem[]): Promise<StorageAmount> {
    const chosen = outermost(items);
    const known = chosen.filter(isKnown);
    const asked = chosen.filter((item) => !isKnown(item)).map(({ path }) => path);
    const bytes = known.reduce((sum, { size = 0 }) => sum + size, 0);
    if (asked.length === 0) {
        return { files: known.length, bytes, leased: 0, held: 0 };
    }
    const title = itemsTitle(items);
    const counting = storageFolders.count(holder, asked);
    const shown = tellWork(`Counting what is in ${title}`, () => counting.cancel());
    try {
        const others = await counting.onPart(({ files }) =>
            shown.update(`Counting what is in ${title}: ${counted(known.length + files, "file")} so far`, 0),
        );
        return { ...others, files: known.length + others.files, bytes: bytes + others.bytes };
    } finally {
        shown.end();
    }
}

/** Explains what renaming involves if the service doesn't support it. */
async function priceOf(holder: StorageHolder, items: readonly StorageItem[]): Promise<{ files: number; text?: string }> {
    if (await storageFolders.isRenameAtomic(holder)) {
        return { files: 0 };
    }
    const { files, bytes } = await countItems(holder, items);
    const what = `${counted(files, "file")} (${sizeText(bytes)})`;
    return {
        files,
        text: `The service can't rename files. ${what} will be copied there, and the old ones deleted once the copies have been checked.`,
    };
}

async function moveItem(holder: StorageHolder, from: string, to: string, files: number): Promise<StorageItem | undefined> {
    const moving = storageFolders.rename(holder, from, to);
    const shown = tellWork(`Moving ${nameOf(from)}`, () => moving.cancel());
    try {
        await moving.onPart((done) =>
            shown.update(`Moving ${nameOf(from)}: ${done.toLocaleString("en")} of ${counted(files, "file")}`, done / files),
        );
    } catch (error) {
        // Some of the files may have been moved.
        readOpenFolders(holder);
        throw error;
    } finally {
        shown.end();
    }
    try {
        return await storageFolders.look(holder, to);
    } catch {
        // The item has been moved anyway, and the lists will show it once they can be read.
        readOpenFolders(holder);
        return undefined;
    }
}

export const bringBackItems = ({ holder }: FolderPlace, items: readonly StorageItem[]): Promise<void> =>
    tellFailure(async () => {
        try {
            for (const { path } of items) {
                await historyRequests.bringBack(holder, path);
            }
            tell(`${itemsTitle(items)} ${items.length === 1 ? "is" : "are"} back.`);
        } finally {
            readOpenFolders(holder);
        }
    });

const slashOf = (path: string): string => (isFolder(path) ? "/" : "");

export const makeFolder = (place: FolderPlace): Promise<void> =>
    tellFailure(async () => {
        const { holder, folder } = place;
        const given = await askValues({
            title: "What should the new folder be called?",
            fields: [{ name: "name", label: "Name" }],
            stay: "Don't create it",
            next: "Create the folder",
        });
        const name = given?.get("name")?.replaceAll(/^\/+|\/+$/g, "");
        if (name) {
            await storageFolders.makeFolder(holder, `${folder}${name}/`);
            // A name with slashes creates nested folders.
            changeOpenFolders(place, [], [{ kind: "folder", path: `${folder}${name.split("/", 1)[0]}/` }]);
        }
    });

export const renameItem = (place: FolderPlace, item: StorageItem): Promise<void> =>
    tellFailure(async () => {
        const { holder } = place;
        const { files, text } = await priceOf(holder, [item]);
        const before = nameOf(item.path);
        const given = await askValues({
            title: `What should ${before} be called?`,
            text,
            fields: [{ name: "name", label: "New name", value: before }],
            stay: "Keep its name",
            next: "Rename it",
        });
        const name = given?.get("name");
        if (name?.includes("/")) {
            tell(`${name} contains a slash, which separates folders. To put it into another folder, move it.`, { failed: true });
        } else if (name && name !== before) {
            const renamed = await moveItem(holder, item.path, folderOf(item.path) + name + slashOf(item.path), files);
            changeOpenFolders(place, [item.path], renamed ? [renamed] : []);
        }
    });

export const moveItems = (place: FolderPlace, items: readonly StorageItem[]): Promise<void> =>
    tellFailure(async () => {
        const { holder, folder } = place;
        const { files, text } = await priceOf(holder, items);
        const given = await askValues({
            title: `Where should ${itemsTitle(items)} go?`,
            text,
            fields: [{ name: "folder", label: `Folder in ${holder.name}`, value: folder, placeholder: `the top of ${holder.name}` }],
            stay: "Leave them here",
            next: "Move there",
        });
        const target = given?.get("folder")?.replaceAll(/^\/+|\/+$/g, "");
        if (target === undefined) {
            return;
        }
        const to = target === "" ? "" : `${target}/`;
        for (const { path } of items.filter((item) => folderOf(item.path) !== to)) {
            await moveItem(holder, path, to + nameOf(path) + slashOf(path), files);
            changeOpenFolders(place, [path], []);
        }
    });
