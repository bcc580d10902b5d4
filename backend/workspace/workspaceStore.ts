/*
 * Keeps the user's work tabs on disk and answers the requests to read and change them. Ids of tabs
 * become file names through one check, and the workspace and texts are written through one
 * function that rewords the system's errors. Reads and changes of a tab's text take turns by its
 * id, while histories are left to their own module. Loading compares the workspace with the files
 * in the folder, so texts that no tab claims are reported and not lost.
 */
import { mkdirSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { Handlers } from "../../desktop/requests.ts";
import { createTextFiles, moveFile } from "../../desktop/safeFiles.ts";
import { createTurns } from "../../desktop/turns.ts";
import type { SavedTab, SavedWorkspace, TextChange, WorkspaceRequests } from "./requests.ts";
import { createHistories } from "./tabHistories.ts";

const textEnding = ".txt";
const historyEnding = ".history";

/**
 * Checks just the three fields every tab needs. `state` is passed on unchecked, and `?? {}` lets
 * `null` fail the test instead of throwing.
 */
const isTab = (value: unknown): value is SavedTab => {
    const { id, kind, title } = (value ?? {}) as Partial<SavedTab>;
    return typeof id === "string" && typeof kind === "string" && typeof title === "string";
};

const isWorkspace = (value: unknown): value is SavedWorkspace => {
    const { tabs, closed } = (value ?? {}) as Partial<SavedWorkspace>;
    return Array.isArray(tabs) && Array.isArray(closed);
};

/** Leaves out a tab that can't be read. Its text, if it has one, is then reported as unlisted. */
function parseWorkspace(json: string): SavedWorkspace | undefined {
    try {
        const saved: unknown = JSON.parse(json);
        return isWorkspace(saved)
            ? { tabs: saved.tabs.filter(isTab), closed: saved.closed.filter(isTab), activeId: saved.activeId ?? null }
            : undefined;
    } catch {
        return undefined;
    }
}

/** Copies the text only once if the changes go from the end to the start, as editors report them. */
function changed(before: string, changes: TextChange[]): string {
    // `start` is the untouched front of the text, and `behind` holds the pieces after it, last
    // piece first. With "abcdef", replacing 4 to 5 by "X" leaves "abcd" and ["f", "X"]. Replacing
    // 1 to 2 by "Y" then leaves "a" and ["f", "X", "cd", "Y"], which joins in reverse to "aYcdXf".
    let start = before;
    let behind: string[] = [];
    for (const { from, to, text } of changes) {
        // Positions count in the text as the earlier changes left it. One that reaches past
        // `start` lies in the pieces, so they are joined first. Up to that length, `start` equals
        // the changed text and no joining is needed.
        if (to > start.length) {
            start += behind.toReversed().join("");
            behind = [];
        }
        behind.push(start.slice(to), text);
        start = start.slice(0, from);
    }
    return start + behind.toReversed().join("");
}

/** Messages for the system's errors when writing, in the user's terms. */
const refusals: Record<string, (folder: string) => string> = {
    ENOSPC: (folder) => `The disk of ${folder} is full.`,
    EDQUOT: (folder) => `Your disk quota for ${folder} is used up.`,
    EACCES: (folder) => `You don't have permission to write to ${folder}.`,
    EPERM: (folder) => `You don't have permission to write to ${folder}.`,
    EROFS: (folder) => `${folder} is on a read-only disk.`,
    ENOENT: (folder) => `A part of ${folder} has been removed.`,
};

/** The folder with the text of each open or closed tab. */
export const textFolderIn = (userData: string): string => join(userData, "texts");

/** Stores the work tabs in one file, and the text and undo history of each tab in separate files. */
export function createWorkspaceStore(folder: string): Handlers<WorkspaceRequests> {
    const workspaceFile = join(folder, "workspace.json");
    const textFolder = textFolderIn(folder);
    // Does nothing if the folder exists. Otherwise it is created for its owner alone, where the
    // system has such modes.
    mkdirSync(textFolder, { recursive: true, mode: 0o700 });
    const files = createTextFiles({ keepsFailed: true });
    const histories = createHistories();
    /** Orders the changes, since each one needs the text before it. The next one doesn't have to wait for the disk. */
    const turns = createTurns();

    const fileOf = (tabId: string, ending: string): string => {
        // Without dots and slashes an id can't leave the folder. The type is checked as well
        // because the pattern would turn `undefined` into the word "undefined" and accept it.
        if (typeof tabId !== "string" || !/^[\w-]{1,64}$/.test(tabId)) {
            throw new Error(`"${tabId}" can't be the id of a tab: an id has 1 to 64 letters, digits, "_" and "-".`);
        }
        return join(textFolder, tabId + ending);
    };

    const write = (path: string, text: string): Promise<void> =>
        files.write(path, text).catch((error: NodeJS.ErrnoException) => {
            const { code = "" } = error;
            // Known codes get a message with the folder, and keep the code and the first error as
            // the cause. Other errors go on unchanged.
            throw refusals[code] ? Object.assign(new Error(refusals[code](folder), { cause: error }), { code }) : error;
        });

    // A tab without a file has an empty text. `changeText` calls this directly, since it already
    // has the tab's turn and would wait for itself if it asked for another.
    const readText = async (tabId: string): Promise<string> => (await files.read(fileOf(tabId, textEnding))) ?? "";

    return {
        async load() {
            // The list of names below comes straight from the disk, so writes under way have to
            // finish first.
            await files.written();
            const json = await files.read(workspaceFile);
            const saved = json === undefined ? undefined : parseWorkspace(json);
            // No file at all is normal at the first start. A file that can't be read is moved
            // away, or the next save would overwrite it.
            if (json !== undefined && !saved) {
                await moveFile(workspaceFile, `${workspaceFile}.unreadable`);
            }
            const workspace = saved ?? { tabs: [], closed: [], activeId: null };
            // Closed tabs count, too, so their texts and histories are kept.
            const listed = new Set([...workspace.tabs, ...workspace.closed].map(({ id }) => id));
            const names = await readdir(textFolder);
            const unlisted = (ending: string): string[] =>
                names
                    .filter((name) => name.endsWith(ending))
                    .map((name) => name.slice(0, -ending.length))
                    .filter((id) => !listed.has(id));
            const texts = unlisted(textEnding);
            // A history goes only if its tab and its text are both gone. With an unlisted "b.txt",
            // "b.history" stays, so the text can still come back with its history.
            const ownerless = unlisted(historyEnding).filter((id) => !texts.includes(id));
            await Promise.all(ownerless.map((id) => histories.remove(fileOf(id, historyEnding))));
            return { workspace, unlisted: texts };
        },
        save(workspace) {
            // Only the two lists are checked before saving. Single tabs are checked when they are
            // loaded.
            if (!isWorkspace(workspace)) {
                throw new TypeError("A workspace needs a list of tabs and a list of closed tabs. This one was not saved.");
            }
            return write(workspaceFile, JSON.stringify(workspace));
        },
        readText: (tabId) => turns.take(tabId, () => readText(tabId)),
        async writeText(tabId, text) {
            const file = fileOf(tabId, textEnding);
            // The promise is wrapped in an object because an async function would otherwise wait
            // for it, and the turn would last until the disk is done. So the turn ends once the
            // write has started, and the caller still waits for it below and learns of a failure.
            const writing = await turns.take(tabId, async () => ({ done: write(file, text) }));
            await writing.done;
        },
        async changeText(tabId, changes, length) {
            const file = fileOf(tabId, textEnding);
            const writing = await turns.take(tabId, async () => {
                const before = await readText(tabId);
                // Positions fit just one text. If the caller's had 12 characters and the saved one
                // has 10, applying the changes would garble it, so nothing is written. The length
                // is a cheap test and can't tell two texts of equal length apart.
                if (before.length !== length) {
                    throw new Error(
                        `The saved text has ${before.length} characters, but the changes are for a text with ${length}. Write the complete text.`,
                    );
                }
                return { done: write(file, changed(before, changes)) };
            });
            await writing.done;
        },
        async removeText(tabId) {
            await Promise.all([files.remove(fileOf(tabId, textEnding)), histories.remove(fileOf(tabId, historyEnding))]);
        },
        readHistory: (tabId) => histories.read(fileOf(tabId, historyEnding)),
        // Without `from` the history is replaced from its first byte. With it, the bytes before
        // `from` stay and the rest is replaced.
        writeHistory: (tabId, bytes, from = 0) => histories.write(fileOf(tabId, historyEnding), bytes, from),
    };
}
