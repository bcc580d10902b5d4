/*
 * Defines what a user can do in a folder tab as one table of commands, then adapts that table to
 * the form that a tab's commands have in general. `applies` and `run` both get the selected items
 * and a place, which the adapter builds anew from the tab's id and state on each call, so the
 * commands themselves store nothing. `applies` is the precondition of `run`: several commands use
 * `!` on values that exist only if it has returned true. The work itself is passed on to the
 * history functions, the list reading, the dialogs and the transfers.
 */
import { folderOf, outermost, type StorageHolder, type StorageItem } from "../../../backend/azure-storage/storageItems.ts";
import type { IconName } from "../../pieces/Icon.tsx";
import { isInLake } from "../acl/dataLakes.ts";
import { openAcl, openSignedAddress } from "../properties/storageDialogs.ts";
import { setTabState } from "../../stores/workspaceStore.ts";
import type { TabCommand } from "../../tabs/tabKind.ts";
import { chooseAll } from "./choosing.ts";
import { bringBackItems, makeFolder, moveItems, renameItem } from "./folderChanges.ts";
import { chosenItems, folderListOf, readFolder, stopReading } from "./folderLists.ts";
import { folderIn, goInto, shownIn, stepFolder, type FolderState } from "./folderState.ts";
import { openItem, showFolder } from "./openFolder.ts";
import { copyItems, pasteInto } from "../../transfers/copying.ts";
import { deleteItems, downloadItems, uploadInto } from "../../transfers/startTransfer.ts";

/** The folder that a command applies to. After a change, `readOpenFolders(holder)` updates the lists. */
export interface FolderPlace {
    tab: string;
    state: FolderState;
    holder: StorageHolder;
    /** The folder that the list shows. */
    folder: string;
}

/**
 * `run` doesn't repeat the check in `applies`, so a caller has to ask first, with the same items
 * and place. `folderTabCommands` removes deleted items before both calls unless `takesDeleted` is
 * set.
 */
export interface FolderCommand {
    label: string;
    keys?: readonly string[];
    /** Whether the keys work in the entire tab, not only in the list. */
    isEverywhere?: boolean;
    /** Adds a button to the toolbar, with a word or two if there is enough room. */
    button?: { icon: IconName; word?: string };
    /** The command's group in the context menu. Without one, it isn't in the menu. */
    group?: FolderCommandGroup;
    /** Whether the command accepts deleted items. */
    takesDeleted?: boolean;
    /** By default, the command applies to one or more items. */
    applies?: (items: readonly StorageItem[], place: FolderPlace) => boolean;
    run: (items: readonly StorageItem[], place: FolderPlace) => void;
}

/** The groups of the context menu, from top to bottom. */
export const commandGroups = ["open", "transfer", "change", "facts", "list"] as const;
/**
 * Derived from the array, so a group that is added there is accepted here, and a command with any
 * other group doesn't compile.
 */
export type FolderCommandGroup = (typeof commandGroups)[number];

/** The id of the tab's search field. */
export const searchFieldOf = (tab: string): string => `find-${tab}`;

/**
 * For commands that need no selection. Leaving out `applies` would not do, because the default
 * requires at least one item.
 */
const always = (): boolean => true;

/** A container doesn't list folders as deleted, but everything that was deleted from them can be restored. */
const mayBeRestored =
    ({ holder, state }: FolderPlace) =>
    ({ kind, isDeleted }: StorageItem): boolean =>
        isDeleted || (kind === "folder" && state.showsDeleted === true && !isInLake(holder));

/** All commands for folders. The toolbar, the menu, the keys and the list of commands (F1) are generated from them. */
export const folderCommands: Record<string, FolderCommand> = {
    folderBack: {
        label: "Back to the previous folder",
        keys: ["Alt+ArrowLeft"],
        isEverywhere: true,
        // `stepFolder` returns undefined if the history has nothing in that direction. The `!` in
        // `run` relies on this check.
        applies: (_, { state }) => stepFolder(state, -1) !== undefined,
        run: (_, { tab, state, folder }) => showFolder(tab, stepFolder(state, -1)!, folder),
    },
    folderForward: {
        label: "Forward to the next folder",
        keys: ["Alt+ArrowRight"],
        isEverywhere: true,
        applies: (_, { state }) => stepFolder(state, 1) !== undefined,
        run: (_, { tab, state, folder }) => showFolder(tab, stepFolder(state, 1)!, folder),
    },
    openItem: {
        label: "Open",
        keys: ["Enter"],
        takesDeleted: true,
        group: "open",
        // Exactly one item, which makes `item!` valid in `run`. Deleted items count here, because
        // the command takes them.
        applies: (items) => items.length === 1,
        run: ([item], place) => openItem(place, item!),
    },
    folderUp: {
        label: "Go to the folder above",
        keys: ["Backspace", "Alt+ArrowUp"],
        applies: (_, { folder }) => folder !== "",
        // `goInto` adds an entry to the history instead of stepping back in it, so "Back" leads to
        // the folder below again, and any forward history is discarded.
        run: (_, { tab, state, folder }) => showFolder(tab, goInto(state, folderOf(folder)), folder),
    },
    showInFolder: {
        label: "Show in its folder",
        group: "open",
        // Only for search results: in an ordinary list, the item's folder is the one already
        // shown.
        applies: (items, { state }) => items.length === 1 && shownIn(state).search !== undefined,
        run: ([item], { tab, state }) => showFolder(tab, goInto(state, folderOf(item!.path)), item!.path),
    },
    uploadItems: {
        label: "Upload…",
        button: { icon: "upload", word: "Upload…" },
        isEverywhere: true,
        group: "transfer",
        // Search results can come from several folders, so there is no upload while they are
        // shown. Pasting and making a folder have the same condition.
        applies: (_, { state }) => shownIn(state).search === undefined,
        // `void` because nothing waits for the promise: the command returns while the upload may
        // still be going on.
        run: (_, { holder, folder }) => void uploadInto(holder, folder),
    },
    downloadItems: {
        label: "Download…",
        button: { icon: "export", word: "Download…" },
        isEverywhere: true,
        group: "transfer",
        // Without `applies`, the default holds: at least one item that isn't deleted has to be
        // selected.
        run: (items, { holder }) => void downloadItems(holder, items),
    },
    copyItems: {
        label: "Copy",
        keys: ["Ctrl+C"],
        group: "transfer",
        run: (items, { holder }) =>
            void copyItems(
                holder,
                // A search may find a folder and also files in it.
                outermost(items).map(({ path }) => path),
            ),
    },
    pasteItems: {
        label: "Paste into this folder",
        keys: ["Ctrl+V"],
        group: "transfer",
        applies: (_, { state }) => shownIn(state).search === undefined,
        run: (_, { holder, folder }) => void pasteInto(holder, folder),
    },
    deleteItems: {
        label: "Delete…",
        keys: ["Delete"],
        group: "change",
        run: (items, { holder }) => void deleteItems(holder, items),
    },
    bringBackItems: {
        label: "Restore deleted items",
        group: "change",
        takesDeleted: true,
        // One item that can be restored is enough, and `run` leaves out the others with the same
        // test. If three files are selected and one of them is deleted, only that one is passed
        // on.
        applies: (items, place) => items.some(mayBeRestored(place)),
        run: (items, place) => void bringBackItems(place, items.filter(mayBeRestored(place))),
    },
    renameItem: {
        label: "Rename…",
        keys: ["F2"],
        group: "change",
        applies: (items) => items.length === 1,
        run: ([item], place) => void renameItem(place, item!),
    },
    moveItems: { label: "Move…", group: "change", run: (items, place) => void moveItems(place, items) },
    makeFolder: {
        label: "New folder…",
        keys: ["Ctrl+Shift+N"],
        isEverywhere: true,
        group: "list",
        applies: (_, { state }) => shownIn(state).search === undefined,
        run: (_, place) => void makeFolder(place),
    },
    searchFolder: {
        label: "Find below this folder",
        keys: ["Ctrl+F"],
        isEverywhere: true,
        applies: always,
        // Does nothing if the search field isn't in the document at the moment.
        run: (_, { tab }) => document.getElementById(searchFieldOf(tab))?.focus(),
    },
    showDeleted: {
        label: "Show or hide deleted files",
        isEverywhere: true,
        group: "list",
        // A search request doesn't include `showsDeleted`, so the switch would make no difference
        // to what a search finds.
        applies: (_, { state, holder }) => holder.kind === "container" && shownIn(state).search === undefined,
        // The value may be undefined, which counts as hidden, so the first run sets it to true. It
        // is part of `keyOf`, so the list gets another key and the next reading starts empty
        // instead of refreshing the old items.
        run: (_, { tab, state }) => setTabState(tab, { ...state, showsDeleted: !state.showsDeleted }),
    },
    chooseAllItems: { label: "Select all", keys: ["Ctrl+A"], group: "list", applies: always, run: (_, { tab }) => chooseAll(tab) },
    readFolder: {
        label: "Refresh the folder",
        button: { icon: "refresh" },
        keys: ["F5"],
        isEverywhere: true,
        group: "list",
        applies: always,
        // Without `goesOn`, even a stopped search begins again from 0. A reading that is still
        // going on in this tab is cancelled first.
        run: (_, { tab, state }) => void readFolder(tab, state),
    },
    stopFolder: {
        label: "Stop reading",
        keys: ["Alt+Break"],
        isEverywhere: true,
        // A tab without a list gives undefined here, so the command doesn't apply to it.
        applies: (_, { tab }) => folderListOf(tab)?.state === "reading",
        run: (_, { tab }) => stopReading(tab),
    },
    signItem: {
        label: "Signed address…",
        group: "facts",
        applies: (items) => items.length === 1,
        run: ([item], { holder }) => openSignedAddress({ account: holder.account, holder, path: item!.path }),
    },
    showAccessList: {
        label: "Access list…",
        group: "facts",
        // No selection is allowed, too: `run` then opens the access list of the folder that is
        // shown.
        applies: (items, { holder }) => items.length <= 1 && isInLake(holder),
        run: ([item], { holder, folder }) => openAcl({ holder, path: item?.path ?? folder }),
    },
    itemDetails: {
        label: "Show or hide the properties of the selected items",
        keys: ["Alt+Enter"],
        isEverywhere: true,
        applies: always,
        // Unlike `showsDeleted`, this isn't part of `keyOf`, so the list keeps its key.
        run: (_, { tab, state }) => setTabState(tab, { ...state, isPanelHidden: !state.isPanelHidden }),
    },
};

/**
 * The default for commands without `applies`. It sees the items after the deleted ones were
 * removed, so a selection of deleted files alone counts as empty for most commands.
 */
const isAny = (items: readonly StorageItem[]): boolean => items.length > 0;
const itemsFor = (tab: string, takesDeleted = false): readonly StorageItem[] =>
    takesDeleted ? chosenItems(tab) : chosenItems(tab).filter(({ isDeleted }) => !isDeleted);
/**
 * `holder` and `folder` are both derived from `state`, so the three can't disagree in a place that
 * is made here.
 */
const placeOf = (tab: string, state: FolderState): FolderPlace => ({ tab, state, holder: state.holder, folder: folderIn(state) });

/** The same commands in the form that the window expects from a tab. */
export const folderTabCommands: Record<string, TabCommand<FolderState>> = Object.fromEntries(
    Object.entries(folderCommands).map(([id, { label, keys, isEverywhere, takesDeleted, applies = isAny, run }]) => [
        id,
        {
            label,
            keys,
            keysIn: isEverywhere ? undefined : ".item-list",
            // With one deleted and one other file selected, "Rename…" gets one item and applies,
            // while "Open" takes deleted items, gets two and doesn't.
            applies: (tab: string, state: FolderState) => applies(itemsFor(tab, takesDeleted), placeOf(tab, state)),
            // The selection is looked up again, so the command acts on what is selected when it
            // runs, not on what was selected when `applies` was asked.
            run: (tab: string, state: FolderState) => run(itemsFor(tab, takesDeleted), placeOf(tab, state)),
        },
    ]),
);
