/*
 * Counts, creates, renames, moves and restores the items of a folder. The commands ask the user,
 * hand long work to helpers with a cancellable notice, and then bring open folders up to date:
 * with `changeOpenFolders` if the result is known, otherwise by reading them again. Helpers throw
 * their errors, which end up in the `tellFailure` around each command. Moves share the set
 * `underWay`, through which they keep out of each other's way.
 */
import { each } from "../../../backend/azure-storage/each.ts";
import type { StorageAmount } from "../../../backend/azure-storage/folders/requests.ts";
import {
    folderOf,
    isFolder,
    isSameHolder,
    nameOf,
    outermost,
    type StorageHolder,
    type StorageItem,
} from "../../../backend/azure-storage/storageItems.ts";
import { Cancelled, wasCancelled } from "../../../desktop/cancelled.ts";
import type { Failure } from "../../../desktop/requests.ts";
import { sizeText } from "../../files/fileFacts.ts";
import { ask, askValues } from "../../pieces/questions.tsx";
import { tell, tellWork } from "../../pieces/toasts.tsx";
import { counted } from "../../pieces/shownTimes.ts";
import { useTransfers } from "../../transfers/transferStore.ts";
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

/**
 * An empty file is known, too: its size is 0, not undefined.
 */
const isKnown = ({ kind, size, isLeased }: StorageItem): boolean => kind === "file" && size !== undefined && !isLeased;

/**
 * Counts the files and bytes in some items. For files, the list already has the numbers, except for leases, which Pelquin itself may hold.
 * Counting folders may take long, so it can be cancelled. It ends early when `most` files have been found.
 */
export async function countItems(holder: StorageHolder, items: readonly StorageItem[], most?: number): Promise<StorageAmount> {
    // A file inside a folder that is also selected would otherwise be counted twice.
    const chosen = outermost(items);
    const known = chosen.filter(isKnown);
    const asked = chosen.filter((item) => !isKnown(item)).map(({ path }) => path);
    const bytes = known.reduce((sum, { size = 0 }) => sum + size, 0);
    if (asked.length === 0) {
        // Leased files don't count as known, so there are none among these.
        return { files: known.length, bytes, leased: 0, held: 0 };
    }
    const title = itemsTitle(items);
    // `most` limits just what is asked for here; the known files come on top.
    const counting = storageFolders.count(holder, asked, most);
    const shown = tellWork(`Counting what is in ${title}`, () => counting.cancel());
    try {
        // Each part carries the total so far, not an increase. With 2 known files, reports of 500
        // and 900 show 502 and 902.
        const others = await counting.onPart(({ files }) =>
            shown.update(`Counting what is in ${title}: ${counted(known.length + files, "file")} so far`, 0),
        );
        // `leased` and `held` come from the request alone, since the known files have no leases.
        return { ...others, files: known.length + others.files, bytes: bytes + others.bytes };
    } finally {
        shown.end();
    }
}

/** Explains what renaming involves if the service doesn't support it. */
async function priceOf(holder: StorageHolder, items: readonly StorageItem[]): Promise<{ files: number; text?: string }> {
    // If renaming takes a single step, counting is skipped and no explanation is needed. The 0
    // tells `moveAll` to count items instead of files.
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

/** Adds how many items were changed before the failure. */
const withPart = (error: unknown, done: number, all: number, word: string): unknown =>
    all === 1 || wasCancelled(error)
        ? error
        : new Error(`${done.toLocaleString("en")} of ${counted(all, "item")} ${word}. ${(error as Error).message}`, { cause: error });

/**
 * Both paths start at the top of the holder. Those of folders end with a slash, on which comparing
 * by prefix relies: without it, "a/b" would also match "a/bc".
 */
interface Move {
    from: string;
    to: string;
}

/**
 * Moves that have begun and not ended yet, whichever folder they were started from. Entries are
 * added and removed by `moveAll`.
 */
const underWay = new Set<{ holder: StorageHolder; moves: readonly Move[] }>();

/** A second move of the same files would leave two copies of them. */
function checkMoves(holder: StorageHolder, moves: readonly Move[]): void {
    // The same path in another container or share is a different file, so those moves don't
    // matter.
    const others = [...underWay].flatMap((one) => (isSameHolder(one.holder, holder) ? one.moves : []));
    const paths = new Set(others.map(({ from }) => from));
    const folders = [...paths].filter(isFolder);
    // Finds the same path, something within a folder that is being moved, or a folder from which
    // something is being moved. While "a/" is moving, "a/b.txt" is refused, and the other way
    // round.
    const busy = moves.find(
        ({ from }) =>
            paths.has(from)
            || folders.some((folder) => from.startsWith(folder))
            || (isFolder(from) && others.some((other) => other.from.startsWith(from))),
    );
    if (busy) {
        throw new Error(`${nameOf(busy.from)} is still being moved. Wait until that is done, or cancel it.`);
    }
}

/** Moves items, several at once. `files` is the number of files in them, or 0 if the service moves a folder in a single step. */
async function moveAll(holder: StorageHolder, moves: readonly Move[], files: number): Promise<void> {
    checkMoves(holder, moves);
    const own = { holder, moves };
    // There is no `await` between the check and this line, so two moves of the same files can't
    // both pass the check.
    underWay.add(own);
    const what = moves.length === 1 ? nameOf(moves[0]!.from) : counted(moves.length, "item");
    // Progress is counted in files if they are copied, and in items if the service renames in one
    // step.
    const total = files === 0 ? counted(moves.length, "item") : counted(files, "file");
    const cancelled = new AbortController();
    const shown = tellWork(`Moving ${what}`, () => cancelled.abort(new Cancelled()));
    let done = 0;
    let moved = 0;
    // With `files` at 0, the share is taken of the items: one of three moves is a third.
    const add = (more: number): void => {
        done += more;
        shown.update(`Moving ${what}: ${done.toLocaleString("en")} of ${total}`, done / (files || moves.length));
    };
    try {
        await each(moves, async ({ from, to }) => {
            // Stops the moves that haven't begun when the user cancels. Those already running are
            // cancelled by the listener below.
            cancelled.signal.throwIfAborted();
            const moving = storageFolders.rename(holder, from, to);
            const cancel = (): void => moving.cancel();
            cancelled.signal.addEventListener("abort", cancel);
            let doneHere = 0;
            try {
                // `now` is the total for this item, while `done` covers all of them, so just the
                // difference is added: reports of 3 and then 8 add 3 and 5.
                await moving.onPart((now) => {
                    add(now - doneHere);
                    doneHere = now;
                });
            } finally {
                // A finished move has nothing left to cancel.
                cancelled.signal.removeEventListener("abort", cancel);
            }
            // For a move in one step, the item itself is the unit of progress.
            if (files === 0) {
                add(1);
            }
            // Counts items even where `done` counts files, since the message about a partial
            // failure speaks of items.
            moved++;
        });
    } catch (error) {
        // Some of the files may have been moved.
        readOpenFolders(holder);
        throw withPart(error, moved, moves.length, "moved");
    } finally {
        // Has to happen after a failure as well, or these files would count as being moved from
        // then on and couldn't be moved again.
        underWay.delete(own);
        shown.end();
    }
}

/** What is deleted later wouldn't be restored. */
const isDeleting = (holder: StorageHolder): boolean =>
    useTransfers
        .getState()
        .transfers.some(
            ({ deletesFrom, state }) => deletesFrom && isSameHolder(deletesFrom, holder) && (state === "counting" || state === "running"),
        );

/** Returns the paths of all deleted files in some folders. */
async function deletedIn(holder: StorageHolder, folders: readonly StorageItem[]): Promise<string[]> {
    const paths: string[] = [];
    // The folders are searched one after another, each with its own notice, while the number in it
    // covers all folders so far.
    for (const { path } of folders) {
        const reading = historyRequests.deletedIn(holder, path);
        const text = `Looking for deleted files in ${nameOf(path)}`;
        const shown = tellWork(text, () => reading.cancel());
        try {
            await reading.onPart((found) => {
                // Here a part contains just the newly found paths, unlike the running totals of
                // `countItems`, so they are collected.
                paths.push(...found);
                shown.update(`${text}: ${counted(paths.length, "item")} so far`, 0);
            });
        } finally {
            shown.end();
        }
    }
    return paths;
}

/** Each file takes several requests, and distant services need a while for each of them. */
const restoredAtOnce = 32;

/** Restores deleted items, and everything that was deleted from the other ones. */
export const bringBackItems = ({ holder }: FolderPlace, chosen: readonly StorageItem[]): Promise<void> =>
    tellFailure(async () => {
        const title = itemsTitle(chosen);
        // Whatever isn't deleted itself is searched for deleted files within it.
        const folders = chosen.filter(({ isDeleted }) => !isDeleted);
        if (folders.length > 0 && isDeleting(holder)) {
            throw new Error(`Files are still being deleted from ${holder.name}. Wait until that is done, or pause it.`);
        }
        const within = await deletedIn(holder, folders);
        // Selected items that are deleted are restored by their own path, without a search.
        const items = [...chosen.filter(({ isDeleted }) => isDeleted).map(({ path }) => path), ...within];
        if (items.length === 0) {
            tell(`Nothing that was deleted from ${title} can be restored.`);
            return;
        }
        // Asks just if something was searched, because the user hasn't seen how much that found.
        // Deleted items that were selected one by one need no question.
        const isSure =
            folders.length === 0
            || (await ask({
                title: `Restore ${counted(items.length, "item")}?`,
                text: `This is everything that was ever deleted from ${itemsTitle(folders)} and that the account still keeps.`,
                stay: "Don't restore them",
                choices: [{ id: "restore", label: `Restore ${counted(items.length, "item")}`, kind: "next" }],
            }));
        if (!isSure) {
            return;
        }
        let isCancelled = false;
        let failure: Error | undefined;
        let done = 0;
        const shown = tellWork(`Restoring ${title}`, () => (isCancelled = true));
        try {
            await each(
                items,
                async (path) => {
                    // After cancelling, restores that are already running may finish, but no
                    // further one begins.
                    if (isCancelled) {
                        throw new Cancelled();
                    }
                    try {
                        await historyRequests.bringBack(holder, path);
                        done++;
                    } catch (error) {
                        // Archived files, for example, can't be restored, but the others can.
                        const { category = "", message } = error as Failure;
                        // Just these two categories concern a single file. Another error ends the
                        // whole run.
                        if (!["conflict", "missing"].includes(category)) {
                            throw error;
                        }
                        // Keeps the first such error and goes on. If one of five files can't be
                        // restored, the other four still are, and the error is thrown after that.
                        failure ??= new Error(`${nameOf(path)}: ${message}`, { cause: error });
                    }
                    shown.update(`Restoring ${title}: ${done.toLocaleString("en")} so far`, done / items.length);
                },
                restoredAtOnce,
            );
            if (failure) {
                throw failure;
            }
            tell(`${title} ${chosen.length === 1 ? "is" : "are"} back.`);
        } catch (error) {
            throw withPart(error, done, items.length, "restored");
        } finally {
            shown.end();
            // Also needed after a failure or a cancellation, as some items may be back by then.
            readOpenFolders(holder);
        }
    });

/**
 * `nameOf` leaves out the slash at the end of a folder's path, so it has to be added again when a
 * new path is built from a name.
 */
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
        // Slashes at both ends are removed, so "/a/b/" becomes "a/b". Those in between stay: the
        // request creates "a/b/", and the open folder gets "a/" as its new row.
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
        // Determined before the question, so that the user knows about copying before choosing a
        // name. For a folder, this may mean counting its files first.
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
            // Just the last part changes: "docs/old/" with the name "new" becomes "docs/new/".
            const to = folderOf(item.path) + name + slashOf(item.path);
            await moveAll(holder, [{ from: item.path, to }], files);
            // The item has been renamed even if it can't be read now.
            const renamed = await storageFolders.look(holder, to).catch(() => undefined);
            // If the new item couldn't be read, the old row is still removed, and reading the
            // folders again finds the renamed one.
            changeOpenFolders(place, [item.path], renamed ? [renamed] : []);
            if (!renamed) {
                readOpenFolders(holder);
            }
        }
    });

export const moveItems = (place: FolderPlace, chosen: readonly StorageItem[]): Promise<void> =>
    tellFailure(async () => {
        const { holder, folder } = place;
        // A search may find a folder and also files in it.
        const items = outermost(chosen);
        const { files, text } = await priceOf(holder, items);
        const given = await askValues({
            title: `Where should ${itemsTitle(items)} go?`,
            text,
            fields: [{ name: "folder", label: `Folder in ${holder.name}`, value: folder, placeholder: `the top of ${holder.name}` }],
            stay: "Leave them here",
            next: "Move there",
        });
        // An empty string means the top of the holder and is a valid answer, so it is told apart
        // from undefined, which ends the command.
        const target = given?.get("folder")?.replaceAll(/^\/+|\/+$/g, "");
        if (target === undefined) {
            return;
        }
        const to = target === "" ? "" : `${target}/`;
        // Items that are already in the target folder are left out, since their old and new paths
        // would be the same.
        const moves = items
            .filter(({ path }) => folderOf(path) !== to)
            .map(({ path }) => ({ from: path, to: to + nameOf(path) + slashOf(path) }));
        const goals = new Set<string>();
        // A search can find "a/x.txt" and "b/x.txt", which would both become "c/x.txt". This is
        // checked before the first move, so nothing has to be undone.
        for (const { to: goal } of moves) {
            if (goals.has(goal)) {
                throw new Error(
                    `Nothing was moved: several of the selected items are called ${nameOf(goal)}. Move them to different folders.`,
                );
            }
            goals.add(goal);
        }
        await moveAll(holder, moves, files);
        // Takes the old paths out of the open folders. The items at their new paths aren't passed
        // along.
        changeOpenFolders(
            place,
            moves.map(({ from }) => from),
            [],
        );
    });
