// What the folder tabs show. Lists live here, so that they outlast tabs that are taken down while others are in front.
import { create } from "zustand";
import { STORAGE_FOLDER_CHANNELS, type StorageFolderRequests } from "../../backend/azure-storage/folders/requests.ts";
import type { StorageItem } from "../../backend/azure-storage/storageItems.ts";
import { backend } from "../backend/index.ts";
import { onTabClosed } from "../stores/workspaceStore.ts";
import { comparerOf, folderIn, mergeItems, type FolderState, type ItemOrder } from "./folderState.ts";

export const storageFolders = backend.client<StorageFolderRequests>(STORAGE_FOLDER_CHANNELS);

export interface FolderList {
    /** Names what is listed: another folder or search has another key. */
    key: string;
    items: readonly StorageItem[];
    order: ItemOrder;
    /** "full" when there are more items than the window keeps. */
    state: "reading" | "whole" | "stopped" | "full" | "failed";
    /** How many items the reading has brought so far. */
    read: number;
    failure?: string;
    chosen: ReadonlySet<string>;
    /** The path of the item where the keys are, and of the one from which Shift reaches. */
    cursor?: string;
    anchor?: string;
}

/** More aren't kept in the window's memory. */
export const mostItems = 500_000;

const useLists = create<{ lists: ReadonlyMap<string, FolderList> }>(() => ({ lists: new Map() }));
const readings = new Map<string, { cancel: () => void }>();

const none: ReadonlySet<string> = new Set();

export const useFolderList = (tab: string): FolderList | undefined => useLists(({ lists }) => lists.get(tab));
export const folderListOf = (tab: string): FolderList | undefined => useLists.getState().lists.get(tab);

export function changeList(tab: string, change: Partial<FolderList>): void {
    const list = folderListOf(tab);
    if (list) {
        useLists.setState(({ lists }) => ({ lists: new Map(lists).set(tab, { ...list, ...change }) }));
    }
}

export const chosenItems = (tab: string): StorageItem[] => {
    const { items, chosen } = folderListOf(tab) ?? { items: [], chosen: none };
    return chosen.size === 0 ? [] : items.filter(({ path }) => chosen.has(path));
};

export const keyOf = (state: FolderState): string => JSON.stringify([state.holder, folderIn(state)]);

/**
 * Reads what the tab shows. Another folder shows its pages as they come. One that is read anew keeps what it has until all
 * is there, with its choice; `cursor` is where the keys begin.
 */
export async function readFolder(tab: string, state: FolderState, cursor?: string): Promise<void> {
    readings.get(tab)?.cancel();
    const key = keyOf(state);
    const before = folderListOf(tab);
    const isAnew = before?.key === key && before.items.length > 0;
    const { order } = state;
    const chosen = cursor === undefined ? none : new Set([cursor]);
    const list: FolderList = isAnew
        ? { ...before, state: "reading", read: 0, failure: undefined }
        : { key, items: [], order, state: "reading", read: 0, chosen, cursor, anchor: cursor };
    useLists.setState(({ lists }) => ({ lists: new Map(lists).set(tab, list) }));

    let items: readonly StorageItem[] = [];
    let end: Pick<FolderList, "state" | "failure"> = { state: "whole" };
    const reading = storageFolders.list(state.holder, folderIn(state));
    readings.set(tab, {
        cancel() {
            end = { state: "stopped" };
            reading.cancel();
        },
    });
    const own = readings.get(tab);
    const current = (): FolderList | undefined => (readings.get(tab) === own ? folderListOf(tab) : undefined);
    reading.onPart((page) => {
        const now = current();
        if (now && end.state === "whole") {
            items = mergeItems(isAnew ? items : now.items, page, comparerOf(now.order));
            changeList(tab, { read: items.length, ...(!isAnew && { items }) });
            if (items.length >= mostItems) {
                end = { state: "full" };
                reading.cancel();
            }
        }
    });
    try {
        await reading;
    } catch (error) {
        if (end.state === "whole") {
            end = { state: "failed", failure: (error as Error).message };
        }
    }
    const now = current();
    if (now) {
        readings.delete(tab);
        const isNew = isAnew && (end.state === "whole" || end.state === "full");
        // It may have been sorted meanwhile.
        changeList(tab, { ...end, ...(isNew && { items: items.toSorted(comparerOf(now.order)) }) });
    }
}

/** Ends a reading; what it has brought stays. */
export const stopReading = (tab: string): void => readings.get(tab)?.cancel();

export function sortList(tab: string, order: ItemOrder): void {
    const list = folderListOf(tab);
    if (list) {
        changeList(tab, { order, items: list.items.toSorted(comparerOf(order)) });
    }
}

onTabClosed(({ id }) => {
    readings.get(id)?.cancel();
    readings.delete(id);
    useLists.setState(({ lists }) => {
        const rest = new Map(lists);
        rest.delete(id);
        return { lists: rest };
    });
});
