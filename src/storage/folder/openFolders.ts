// Updates all open folders of a container or share after a change, wherever it was made.
import { isSameHolder, type StorageHolder, type StorageItem } from "../../../backend/azure-storage/storageItems.ts";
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

/**
 * Removes items, with everything in them, from all open folders, and reads these again. Searches aren't repeated: they may take minutes. The
 * tab where the change was made shows the items in `come` immediately, unless it shows another folder now.
 */
function change(holder: StorageHolder, gone: readonly string[], come: readonly StorageItem[] = [], here?: FolderPlace): void {
    for (const { tab, state } of openFoldersOf(holder)) {
        const list = folderListOf(tab)!;
        const isHere = tab === here?.tab && list.key === keyOf(here.state);
        changeItems(tab, gone, isHere ? come : []);
        if (list.state === "reading" || (!isHere && shownIn(state).search === undefined)) {
            void readFolder(tab, state);
        }
    }
}

export const removeFromOpenFolders = (holder: StorageHolder, gone: readonly string[]): void => change(holder, gone);

export const changeOpenFolders = (place: FolderPlace, gone: readonly string[], come: readonly StorageItem[]): void =>
    change(place.holder, gone, come, place);
