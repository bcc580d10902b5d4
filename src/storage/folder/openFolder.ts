import { folderOf, type StorageHolder, type StorageItem } from "../../../backend/azure-storage/storageItems.ts";
import { activateTab, openTab, setTabState, setTabSubject, useWorkspaceStore } from "../../stores/workspaceStore.ts";
import { openFile } from "../file/fileTab.tsx";
import { readFolder } from "./folderLists.ts";
import { folderIn, goInto, restoreFolderState, searchFor, shownIn, startIn, type FolderState } from "./folderState.ts";
import { folderTitle } from "./itemWords.ts";

const kind = "folder";

const isSame = (one: StorageHolder, other: StorageHolder): boolean =>
    one.account === other.account && one.kind === other.kind && one.name === other.name;

/** Shows a container, a share or one of its folders, in an existing tab if there is one. */
export function openFolder(holder: StorageHolder, folder = ""): void {
    const open = useWorkspaceStore.getState().tabs.find((tab) => {
        const state = tab.kind === kind ? restoreFolderState(tab.state) : undefined;
        return state && isSame(state.holder, holder) && folderIn(state) === folder && shownIn(state).search === undefined;
    });
    if (open) {
        activateTab(open.id);
    } else {
        const state = startIn(holder, folder);
        const tab = openTab(kind, "Folder", state);
        setTabSubject(tab, folderTitle(holder, folder));
        // Reading starts while the page's code is still loading.
        void readFolder(tab, state);
    }
}

/** Shows another folder in a tab. The item that contains `from` becomes active, if the folder has one. */
export function showFolder(tab: string, state: FolderState, from: string): void {
    const folder = folderIn(state);
    setTabState(tab, state);
    setTabSubject(tab, folderTitle(state.holder, folder));
    const [inside] = from.startsWith(folder) ? (/^[^/]*\/?/.exec(from.slice(folder.length)) ?? []) : [];
    void readFolder(tab, state, inside ? { cursor: folder + inside } : {});
}

/** Searches for a part of a name below the tab's folder. "" shows the folder again. */
export function searchFolder(tab: string, state: FolderState, search: string): void {
    const next = searchFor(state, search);
    if (shownIn(next).search !== shownIn(state).search) {
        setTabState(tab, next);
        void readFolder(tab, next);
    }
}

/** Opens a folder in the same tab, or a file in its own tab. */
export function openItem({ tab, state }: { tab: string; state: FolderState }, { kind: what, path }: StorageItem): void {
    if (what === "folder") {
        showFolder(tab, goInto(state, path), folderOf(path));
    } else {
        openFile(state.holder, path);
    }
}
