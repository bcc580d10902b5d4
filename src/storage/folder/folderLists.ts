// The lists in the folder tabs. They are stored here because a tab's components are removed while another tab is active.
import { create } from "zustand";
import { STORAGE_FOLDER_CHANNELS, type StorageFolderRequests } from "../../../backend/azure-storage/folders/requests.ts";
import { STORAGE_SEARCH_CHANNELS, type StorageSearchRequests } from "../../../backend/azure-storage/search/requests.ts";
import { isFolder, type StorageItem } from "../../../backend/azure-storage/storageItems.ts";
import type { Failure } from "../../../desktop/requests.ts";
import { backend } from "../../backend/index.ts";
import { onTabClosed } from "../../stores/workspaceStore.ts";
import { comparerOf, mergeItems, shownIn, type FolderState, type ItemOrder } from "./folderState.ts";

export const storageFolders = backend.client<StorageFolderRequests>(STORAGE_FOLDER_CHANNELS);
const storageSearch = backend.client<StorageSearchRequests>(STORAGE_SEARCH_CHANNELS);

export interface FolderList {
    /** Identifies what is listed. Another folder or search has a different key. */
    key: string;
    items: readonly StorageItem[];
    order: ItemOrder;
    /** "full" if there are more items than the window can store. */
    state: "reading" | "whole" | "stopped" | "full" | "failed";
    /** How many items have been read, or searched, so far. */
    read: number;
    failure?: string;
    chosen: ReadonlySet<string>;
    /** The selection, if the user selected everything while the list was being read. Items that arrive later are then selected, too. */
    allChosen?: ReadonlySet<string>;
    /** The path of the active item, and of the one where a selection with Shift starts. */
    cursor?: string;
    anchor?: string;
}

/** More items would use too much of the window's memory. */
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

export const pathsIn = (items: readonly StorageItem[]): ReadonlySet<string> => new Set(items.map(({ path }) => path));

/** Replaces the items of a list that is being read. */
function takeItems({ chosen, allChosen }: FolderList, items: readonly StorageItem[]): Partial<FolderList> {
    const all = chosen === allChosen ? pathsIn(items) : undefined;
    return { items, ...(all && { chosen: all, allChosen: all }) };
}

/** Cached, because every command asks for the selected items to check whether it applies. */
const chosenOf = new WeakMap<FolderList["chosen"], { among: FolderList["items"]; chosen: StorageItem[] }>();

export function chosenItems(tab: string): readonly StorageItem[] {
    const { items, chosen } = folderListOf(tab) ?? { items: [], chosen: none };
    const known = chosenOf.get(chosen);
    if (known?.among === items) {
        return known.chosen;
    }
    const found = chosen.size === 0 ? [] : items.filter(({ path }) => chosen.has(path));
    chosenOf.set(chosen, { among: items, chosen: found });
    return found;
}

export const keyOf = ({ holder, way, at, showsDeleted = false }: FolderState): string => JSON.stringify([holder, way[at], showsDeleted]);

/**
 * Requests what the tab shows. `from` is how far a search had come that should continue. `take` gets each page, and how many items have been
 * processed so far.
 */
function ask(state: FolderState, from: number, take: (page: StorageItem[], looked: number) => void): { cancel(): void } & Promise<void> {
    const { holder } = state;
    const { folder, search } = shownIn(state);
    if (search !== undefined) {
        return storageSearch.search({ holder, folder, part: search }, from).onPart(({ found, looked }) => take(found, looked));
    }
    let read = 0;
    return storageFolders.list(holder, folder, state.showsDeleted ?? false).onPart((page) => take(page, (read += page.length)));
}

/**
 * Reads what the tab shows. The pages of a new folder appear as they arrive. During a refresh, the previous items and the selection stay
 * until everything has arrived. A stopped search can be continued. `cursor` is the item that becomes active.
 */
export async function readFolder(
    tab: string,
    state: FolderState,
    { cursor, goesOn = false }: { cursor?: string; goesOn?: boolean } = {},
): Promise<void> {
    readings.get(tab)?.cancel();
    const key = keyOf(state);
    const before = folderListOf(tab);
    const isAnew = !goesOn && before?.key === key && before.items.length > 0;
    const { order } = state;
    const chosen = cursor === undefined ? none : new Set([cursor]);
    const list: FolderList =
        before && (isAnew || goesOn)
            ? { ...before, state: "reading", read: 0, failure: undefined }
            : { key, items: [], order, state: "reading", read: 0, chosen, cursor, anchor: cursor };
    useLists.setState(({ lists }) => ({ lists: new Map(lists).set(tab, list) }));

    let items = goesOn ? list.items : [];
    let end: Pick<FolderList, "state" | "failure"> & { items?: [] } = { state: "whole" };
    const current = (): FolderList | undefined => (readings.get(tab) === own ? folderListOf(tab) : undefined);
    const reading = ask(state, goesOn ? (before?.read ?? 0) : 0, (page, read) => {
        const now = current();
        // Pages that were sent before a search stopped still belong to it: it continues after them.
        if (now && end.state !== "full") {
            if (read === 0) {
                // The search can't continue and begins again.
                items = [];
            }
            // If the user has sorted the list in the meantime, `now.items` has the new order.
            items = mergeItems(isAnew || items.length === 0 ? items : now.items, page, comparerOf(now.order));
            changeList(tab, { read, ...(!isAnew && takeItems(now, items)) });
            if (items.length >= mostItems) {
                end = { state: "full" };
                reading.cancel();
            }
        }
    });
    const own = {
        cancel() {
            end = { state: "stopped" };
            reading.cancel();
        },
    };
    readings.set(tab, own);
    try {
        await reading;
    } catch (error) {
        if (end.state === "whole") {
            const { message, category } = error as Failure;
            end = { state: "failed", failure: message, ...(category === "missing" && { items: [] }) };
        }
    }
    const now = current();
    if (now) {
        readings.delete(tab);
        // A stopped search continues from here, so its list can't stay the previous one.
        const isNew = isAnew && end.state !== "failed" && (end.state !== "stopped" || shownIn(state).search !== undefined);
        changeList(tab, { ...end, ...(isNew && takeItems(now, items.toSorted(comparerOf(now.order)))), allChosen: undefined });
    }
}

/** Removes items from a list, with everything in them, and adds others, which are then selected, without reading the list again. */
export function changeItems(tab: string, gone: readonly string[], come: readonly StorageItem[]): void {
    const list = folderListOf(tab);
    if (list) {
        const away = new Set([...gone, ...come.map(({ path }) => path)]);
        const folders = gone.filter(isFolder);
        const isAway = ({ path }: StorageItem): boolean => away.has(path) || folders.some((folder) => path.startsWith(folder));
        const rest = list.items.filter((item) => !isAway(item));
        if (rest.length === list.items.length && come.length === 0) {
            return;
        }
        const items = mergeItems(rest, come, comparerOf(list.order));
        if (gone.length > 0 && list.chosen.size > 0 && !gone.some((path) => list.chosen.has(path))) {
            // The user has selected other items in the meantime.
            changeList(tab, { items });
            return;
        }
        const cursor = come[0]?.path ?? items[list.items.findIndex(isAway)]?.path;
        changeList(tab, { items, chosen: new Set(come.map(({ path }) => path)), cursor, anchor: cursor });
    }
}

/** Stops reading. The items that have arrived stay. */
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
