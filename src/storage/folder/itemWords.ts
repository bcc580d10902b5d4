import { nameOf, type StorageHolder, type StorageItem } from "../../../backend/azure-storage/storageItems.ts";
import { sizeText } from "../../files/fileFacts.ts";
import { counted } from "../../pieces/shownTimes.ts";

/** The title of a folder's tab: the folder's name, or the container's for its root. */
export const folderTitle = (holder: StorageHolder, folder: string): string => (folder === "" ? holder.name : nameOf(folder));

/** "drafts", or "2 folders and 14 files" */
export function itemsTitle(items: readonly StorageItem[]): string {
    if (items.length === 1) {
        return nameOf(items[0]!.path);
    }
    const folders = items.filter(({ kind }) => kind === "folder").length;
    const files = items.length - folders;
    return [folders > 0 && counted(folders, "folder"), files > 0 && counted(files, "file")].filter(Boolean).join(" and ");
}

export const sizeOfAll = (items: readonly StorageItem[]): string => sizeText(items.reduce((sum, { size = 0 }) => sum + size, 0));

/** Warns about spaces around a name, which can't be seen. */
export const blanksAround = (name: string): string | undefined =>
    name !== name.trimStart() ? "begins with a space" : name !== name.trimEnd() ? "ends with a space" : undefined;
