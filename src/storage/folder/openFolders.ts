// Updates all open folders of a container or share after a change, wherever it was made.
import { isFolder, isSameHolder, type StorageHolder, type StorageItem } from "../../../backend/azure-storage/storageItems.ts";
import { useWorkspaceStore } from "../../stores/workspaceStore.ts";
import type { FolderPlace } from "./folderCommands.ts";
import { changeItems, folderListOf, keyOf, readFolder } from "./folderLists.ts";
import { restoreFolderState, shownIn, type FolderState } from "./folderState.ts";

/** Tabs that haven't been active yet read their folder when they first are. */
export const openFoldersOf = (holder: StorageHolder): { tab: string; state: FolderState }[] =>
    useWorkspaceStore
        .getState()
        .tabs.filter(({ id, kind }) => kind === "folder" && folderListOf(id))
        .map(({ id, state }) => ({ tab: id, state: restoreFolderState(state) }))
        .filter(({ state }) => isSameHolder(state.holder, holder));

export function readOpenFolders(holder: StorageHolder): void {
    for (const { tab, state } of openFoldersOf(holder)) {
        void readFolder(tab, state);
    }
}

/** Removes deleted items, with everything in them, from all open folders. Searches aren't repeated: they may take minutes. */
export function removeFromOpenFolders(holder: StorageHolder, gone: readonly string[]): void {
    const paths = new Set(gone);
    const folders = gone.filter(isFolder);
    for (const { tab, state } of openFoldersOf(holder)) {
        const { items, state: reading } = folderListOf(tab)!;
        const removed = items.flatMap(({ path }) => (paths.has(path) || folders.some((folder) => path.startsWith(folder)) ? path : []));
        if (removed.length > 0) {
            changeItems(tab, removed, []);
        }
        if (shownIn(state).search === undefined || reading === "reading") {
            void readFolder(tab, state);
        }
    }
}

/**
 * Removes and adds items in all open folders. The tab where the change was made shows it immediately, unless it shows another folder now.
 */
export function changeOpenFolders({ tab, state, holder }: FolderPlace, gone: readonly string[], come: readonly StorageItem[]): void {
    for (const open of openFoldersOf(holder)) {
        if (open.tab === tab && folderListOf(tab)?.key === keyOf(state)) {
            changeItems(tab, gone, come);
        } else {
            void readFolder(open.tab, open.state);
        }
    }
}
