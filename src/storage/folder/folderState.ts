import type { StorageHolder, StorageItem } from "../../../backend/azure-storage/storageItems.ts";

export type SortColumn = "name" | "size" | "changed" | "tier";

export interface ItemOrder {
    by: SortColumn;
    isDescending: boolean;
}

/** What the list shows: a folder, or the results of a search below it. */
export interface ShownFolder {
    folder: string;
    /** The part of a name to search for. */
    search?: string;
}

export interface FolderState {
    holder: StorageHolder;
    /** The history of what the tab has shown, including steps forward. */
    way: ShownFolder[];
    /** The current index in the history. */
    at: number;
    order: ItemOrder;
    isPanelHidden?: boolean;
    /** Whether deleted files that can be restored are listed as well. */
    showsDeleted?: boolean;
}

/** The maximum length of the history. */
const longestWay = 100;

const columns: readonly unknown[] = ["name", "size", "changed", "tier"] satisfies SortColumn[];

export const shownIn = ({ way, at }: FolderState): ShownFolder => way[at]!;
export const folderIn = (state: FolderState): string => shownIn(state).folder;

export const startIn = (holder: StorageHolder, folder = ""): FolderState => ({
    holder,
    way: [{ folder }],
    at: 0,
    order: { by: "name", isDescending: false },
});

/** Shows another folder, and discards the forward history. */
export function goInto(state: FolderState, folder: string): FolderState {
    const way = [...state.way.slice(0, state.at + 1), { folder }].slice(-longestWay);
    return { ...state, way, at: way.length - 1 };
}

/** Searches for a part of a name below the folder. "" shows the folder itself again. */
export const searchFor = (state: FolderState, search: string): FolderState => ({
    ...state,
    way: state.way.with(state.at, { folder: folderIn(state), ...(search !== "" && { search }) }),
});

/** Goes back with -1 and forward with 1. Undefined at either end of the history. */
export function stepFolder(state: FolderState, step: 1 | -1): FolderState | undefined {
    const at = state.at + step;
    return state.way[at] === undefined ? undefined : { ...state, at };
}

function restoreShown(stored: unknown): ShownFolder[] {
    const { folder, search } = (stored ?? {}) as Partial<Record<keyof ShownFolder, unknown>>;
    return typeof folder === "string" ? [{ folder, ...(typeof search === "string" && { search }) }] : [];
}

export function restoreFolderState(stored: unknown): FolderState {
    const { holder, way, at, order, isPanelHidden, showsDeleted } = (stored ?? {}) as Partial<Record<keyof FolderState, unknown>>;
    const { account, kind, name } = (holder ?? {}) as Partial<Record<keyof StorageHolder, unknown>>;
    const { by, isDescending } = (order ?? {}) as Partial<Record<keyof ItemOrder, unknown>>;
    const shown = Array.isArray(way) ? way.flatMap(restoreShown) : [];
    return {
        holder: { account: String(account ?? ""), kind: kind === "share" ? "share" : "container", name: String(name ?? "") },
        way: shown.length > 0 ? shown : [{ folder: "" }],
        at: typeof at === "number" && shown[at] ? at : 0,
        order: { by: columns.includes(by) ? (by as SortColumn) : "name", isDescending: isDescending === true },
        ...(isPanelHidden === true && { isPanelHidden }),
        ...(showsDeleted === true && { showsDeleted }),
    };
}

let collator: Intl.Collator | undefined;
/**
 * Numbers within names are sorted by value, and case is secondary. The collator takes a while to create, so it isn't created until it is
 * needed.
 */
const compare = (one: string, other: string): number => (collator ??= new Intl.Collator(undefined, { numeric: true })).compare(one, other);

const ways: Record<SortColumn, (one: StorageItem, other: StorageItem) => number> = {
    name: () => 0,
    size: (one, other) => (one.size ?? 0) - (other.size ?? 0),
    changed: (one, other) => (one.changed ?? 0) - (other.changed ?? 0),
    tier: (one, other) => compare(one.tier ?? "", other.tier ?? ""),
};

/** Folder paths are compared without their trailing slash. Otherwise "plans old" would come before "plans". */
const sortedBy = ({ kind, path }: StorageItem): string => (kind === "folder" ? path.slice(0, -1) : path);

/** Folders come first. Items that are otherwise equal are sorted by path, so that the order is always unique. */
export function comparerOf({ by, isDescending }: ItemOrder): (one: StorageItem, other: StorageItem) => number {
    const sign = isDescending ? -1 : 1;
    return (one, other) => {
        if (one.kind !== other.kind) {
            return one.kind === "folder" ? -1 : 1;
        }
        const order =
            ways[by](one, other) || compare(sortedBy(one), sortedBy(other)) || (one.path < other.path ? -1 : Number(one.path > other.path));
        return sign * order;
    };
}

/** A function call can't take many more arguments, and a search may find any number of files at once. */
const mostArguments = 50_000;

/** Merges a page into a sorted list. Most pages belong in only a few places, so entire runs of items are copied at once. */
export function mergeItems(
    sorted: readonly StorageItem[],
    page: readonly StorageItem[],
    comparer: ReturnType<typeof comparerOf>,
): StorageItem[] {
    const pieces: (readonly StorageItem[])[] = [];
    let taken = 0;
    for (const item of page.toSorted(comparer)) {
        const place = placeOf(sorted, item, comparer, taken);
        if (place > taken) {
            pieces.push(sorted.slice(taken, place));
            taken = place;
        }
        if (sorted[place]?.path === item.path) {
            // The user has added it while the list was being read.
            taken = place + 1;
        }
        pieces.push([item]);
    }
    pieces.push(sorted.slice(taken));
    let merged: StorageItem[] = [];
    for (let at = 0; at < pieces.length; at += mostArguments) {
        merged = merged.concat(...pieces.slice(at, at + mostArguments));
    }
    return merged;
}

/** The index of an item in a sorted list, or the index where it would be inserted. */
export function placeOf(sorted: readonly StorageItem[], item: StorageItem, comparer: ReturnType<typeof comparerOf>, from = 0): number {
    let [low, high] = [from, sorted.length];
    // Pages usually arrive in order.
    if (high > low && comparer(sorted[high - 1]!, item) < 0) {
        return high;
    }
    while (low < high) {
        const middle = (low + high) >> 1;
        if (comparer(sorted[middle]!, item) < 0) {
            low = middle + 1;
        } else {
            high = middle;
        }
    }
    return low;
}
