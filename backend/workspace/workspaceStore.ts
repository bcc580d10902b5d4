import { mkdirSync } from "node:fs";
import { open, readFile, readdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import type { Handlers } from "../../desktop/requests.ts";
import type { SavedWorkspace, WorkspaceRequests } from "./requests.ts";

const textEnding = ".txt";

/** A reader finds the old text or the new one, never a part, even when the machine loses its power. */
async function replaceFile(path: string, text: string): Promise<void> {
    const fresh = `${path}.new`;
    const file = await open(fresh, "w", 0o600);
    try {
        await file.writeFile(text);
        await file.sync();
    } finally {
        await file.close();
    }
    await rename(fresh, path);
}

async function readIfThere(path: string): Promise<string | undefined> {
    try {
        return await readFile(path, "utf8");
    } catch (error) {
        if ((error as NodeJS.ErrnoException).code === "ENOENT") {
            return undefined;
        }
        throw error;
    }
}

function parseWorkspace(json: string): SavedWorkspace | undefined {
    try {
        const { tabs, closed, activeId } = JSON.parse(json) as Partial<SavedWorkspace>;
        return Array.isArray(tabs) && Array.isArray(closed) ? { tabs, closed, activeId: activeId ?? null } : undefined;
    } catch {
        return undefined;
    }
}

/** Keeps the work tabs in one file of the folder and the text of each in a file of its own. */
export function createWorkspaceStore(folder: string): Handlers<WorkspaceRequests> {
    const workspaceFile = join(folder, "workspace.json");
    const textFolder = join(folder, "texts");
    mkdirSync(textFolder, { recursive: true, mode: 0o700 });
    let lastWrite = Promise.resolve();

    /** Writes one thing after the other, in the order in which they were asked for. */
    const inTurn = (write: () => Promise<void>): Promise<void> => {
        const written = lastWrite.then(write);
        lastWrite = written.catch(() => {});
        return written;
    };
    const textFile = (tabId: string): string => {
        if (!/^[\w-]{1,64}$/.test(tabId)) {
            throw new Error(`"${tabId}" can't be the id of a tab: it takes 1 to 64 letters, digits, "_" and "-".`);
        }
        return join(textFolder, tabId + textEnding);
    };

    return {
        async load() {
            await lastWrite;
            const json = await readIfThere(workspaceFile);
            const saved = json === undefined ? undefined : parseWorkspace(json);
            if (json !== undefined && !saved) {
                await rename(workspaceFile, `${workspaceFile}.unreadable`);
            }
            const workspace = saved ?? { tabs: [], closed: [], activeId: null };
            const listed = new Set([...workspace.tabs, ...workspace.closed].map(({ id }) => id));
            const texts = (await readdir(textFolder)).filter((file) => file.endsWith(textEnding)).map((file) => file.slice(0, -textEnding.length));
            return { workspace, unlisted: texts.filter((id) => !listed.has(id)) };
        },
        save: (workspace) => inTurn(() => replaceFile(workspaceFile, JSON.stringify(workspace))),
        readText: async (tabId) => {
            await lastWrite;
            return await readIfThere(textFile(tabId)) ?? "";
        },
        writeText: (tabId, text) => {
            const file = textFile(tabId);
            return inTurn(() => replaceFile(file, text));
        },
        removeText: (tabId) => {
            const file = textFile(tabId);
            return inTurn(() => rm(file, { force: true }));
        },
    };
}
