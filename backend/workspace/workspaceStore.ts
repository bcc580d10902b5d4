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

const isTab = (value: unknown): value is SavedTab => {
    const { id, kind, title } = (value ?? {}) as Partial<SavedTab>;
    return typeof id === "string" && typeof kind === "string" && typeof title === "string";
};

const isWorkspace = (value: unknown): value is SavedWorkspace => {
    const { tabs, closed } = (value ?? {}) as Partial<SavedWorkspace>;
    return Array.isArray(tabs) && Array.isArray(closed);
};

/** A tab that can't be read costs itself only; its text, if it has one, comes back as unlisted. */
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

/** Costs no more than one copy of the text when the last place comes first, as editors tell it. */
function changed(before: string, changes: TextChange[]): string {
    let start = before;
    let behind: string[] = [];
    for (const { from, to, text } of changes) {
        if (to > start.length) {
            start += behind.toReversed().join("");
            behind = [];
        }
        behind.push(start.slice(to), text);
        start = start.slice(0, from);
    }
    return start + behind.toReversed().join("");
}

/** What the system says when it can't write, in words for the user. */
const refusals: Record<string, (folder: string) => string> = {
    ENOSPC: (folder) => `The disk of ${folder} is full.`,
    EDQUOT: (folder) => `Your disk quota for ${folder} is used up.`,
    EACCES: (folder) => `You have no right to write into ${folder}.`,
    EPERM: (folder) => `You have no right to write into ${folder}.`,
    EROFS: (folder) => `${folder} is on a disk that can only be read.`,
    ENOENT: (folder) => `A part of ${folder} has been removed.`,
};

/** Keeps the work tabs in one file of the folder and the text of each, and the text's history, in files of their own. */
export function createWorkspaceStore(folder: string): Handlers<WorkspaceRequests> {
    const workspaceFile = join(folder, "workspace.json");
    const textFolder = join(folder, "texts");
    mkdirSync(textFolder, { recursive: true, mode: 0o700 });
    const files = createTextFiles({ keepsFailed: true });
    const histories = createHistories();
    /** A change needs the text that was written before it; the next one needn't wait for the disk. */
    const turns = createTurns();

    const fileOf = (tabId: string, ending: string): string => {
        if (typeof tabId !== "string" || !/^[\w-]{1,64}$/.test(tabId)) {
            throw new Error(`"${tabId}" can't be the id of a tab: it takes 1 to 64 letters, digits, "_" and "-".`);
        }
        return join(textFolder, tabId + ending);
    };

    const write = (path: string, text: string): Promise<void> =>
        files.write(path, text).catch((error: NodeJS.ErrnoException) => {
            const { code = "" } = error;
            throw refusals[code] ? Object.assign(new Error(refusals[code](folder), { cause: error }), { code }) : error;
        });

    const readText = async (tabId: string): Promise<string> => (await files.read(fileOf(tabId, textEnding))) ?? "";

    return {
        async load() {
            await files.written();
            const json = await files.read(workspaceFile);
            const saved = json === undefined ? undefined : parseWorkspace(json);
            if (json !== undefined && !saved) {
                await moveFile(workspaceFile, `${workspaceFile}.unreadable`);
            }
            const workspace = saved ?? { tabs: [], closed: [], activeId: null };
            const listed = new Set([...workspace.tabs, ...workspace.closed].map(({ id }) => id));
            const names = await readdir(textFolder);
            const unlisted = (ending: string): string[] =>
                names
                    .filter((name) => name.endsWith(ending))
                    .map((name) => name.slice(0, -ending.length))
                    .filter((id) => !listed.has(id));
            const texts = unlisted(textEnding);
            const ownerless = unlisted(historyEnding).filter((id) => !texts.includes(id));
            await Promise.all(ownerless.map((id) => histories.remove(fileOf(id, historyEnding))));
            return { workspace, unlisted: texts };
        },
        save(workspace) {
            if (!isWorkspace(workspace)) {
                throw new TypeError("A workspace has a list of tabs and one of closed tabs. This one was not saved.");
            }
            return write(workspaceFile, JSON.stringify(workspace));
        },
        readText: (tabId) => turns.take(tabId, () => readText(tabId)),
        async writeText(tabId, text) {
            const file = fileOf(tabId, textEnding);
            const writing = await turns.take(tabId, async () => ({ done: write(file, text) }));
            await writing.done;
        },
        async changeText(tabId, changes, length) {
            const file = fileOf(tabId, textEnding);
            const writing = await turns.take(tabId, async () => {
                const before = await readText(tabId);
                if (before.length !== length) {
                    throw new Error(`The saved text has ${before.length} characters, and the changed one had ${length}. Write it whole.`);
                }
                return { done: write(file, changed(before, changes)) };
            });
            await writing.done;
        },
        async removeText(tabId) {
            await Promise.all([files.remove(fileOf(tabId, textEnding)), histories.remove(fileOf(tabId, historyEnding))]);
        },
        readHistory: (tabId) => histories.read(fileOf(tabId, historyEnding)),
        writeHistory: (tabId, bytes, from = 0) => histories.write(fileOf(tabId, historyEnding), bytes, from),
    };
}
