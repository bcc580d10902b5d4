import { dirname, join } from "node:path";
import { createTextFiles } from "../../desktop/safeFiles.ts";

const most = 8;

/** The folders from which the user has chosen files, the latest first. */
export interface RecentFolders {
    read(): Promise<string[]>;
    /** `path` is the chosen file or folder. */
    add(path: string): Promise<void>;
}

export function createRecentFolders(userData: string): RecentFolders {
    const files = createTextFiles();
    const file = join(userData, "recent-folders.json");

    async function read(): Promise<string[]> {
        try {
            const saved: unknown = JSON.parse((await files.read(file)) ?? "[]");
            return Array.isArray(saved) ? saved.filter((folder) => typeof folder === "string") : [];
        } catch {
            // If the list can't be read, nothing important is lost.
            return [];
        }
    }
    return {
        read,
        async add(path) {
            const folder = dirname(path);
            const others = (await read()).filter((other) => other !== folder);
            await files.write(file, JSON.stringify([folder, ...others].slice(0, most)));
        },
    };
}
