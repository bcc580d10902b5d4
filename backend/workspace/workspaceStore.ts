import { mkdirSync } from "node:fs";
import { readdir, rename } from "node:fs/promises";
import { join } from "node:path";
import type { Handlers } from "../../desktop/requests.ts";
import { createTextFiles } from "../../desktop/safeFiles.ts";
import type { SavedWorkspace, WorkspaceRequests } from "./requests.ts";

const textEnding = ".txt";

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
    const files = createTextFiles();

    const textFile = (tabId: string): string => {
        if (!/^[\w-]{1,64}$/.test(tabId)) {
            throw new Error(`"${tabId}" can't be the id of a tab: it takes 1 to 64 letters, digits, "_" and "-".`);
        }
        return join(textFolder, tabId + textEnding);
    };

    return {
        async load() {
            await files.written();
            const json = await files.read(workspaceFile);
            const saved = json === undefined ? undefined : parseWorkspace(json);
            if (json !== undefined && !saved) {
                await rename(workspaceFile, `${workspaceFile}.unreadable`);
            }
            const workspace = saved ?? { tabs: [], closed: [], activeId: null };
            const listed = new Set([...workspace.tabs, ...workspace.closed].map(({ id }) => id));
            const texts = (await readdir(textFolder))
                .filter((file) => file.endsWith(textEnding))
                .map((file) => file.slice(0, -textEnding.length));
            return { workspace, unlisted: texts.filter((id) => !listed.has(id)) };
        },
        save: (workspace) => files.write(workspaceFile, JSON.stringify(workspace)),
        readText: async (tabId) => (await files.read(textFile(tabId))) ?? "",
        writeText: (tabId, text) => files.write(textFile(tabId), text),
        removeText: (tabId) => files.remove(textFile(tabId)),
    };
}
