import { dirname, join } from "node:path";
import { createTextFiles } from "../../desktop/safeFiles.ts";

const most = 8;

/** The folders from which the user has chosen something, the latest first. */
export interface RecentFolders {
    read(): Promise<string[]>;
    /** `path` is what was chosen in the folder. */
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
            // Nothing of worth is lost with an unreadable one.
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
