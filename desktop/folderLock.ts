import { join } from "node:path";
import { DatabaseSync } from "@photostructure/sqlite";

const busy = 5;

/**
 * Locks a folder for this process; undefined if another process has the lock. The system itself keeps the lock: a stopped or busy process
 * still has it, a killed one doesn't. Node can't ask for such a lock, but SQLite can, on every system.
 */
export function lockFolder(folder: string): { release: () => void } | undefined {
    const database = new DatabaseSync(join(folder, "lock"), { timeout: 0 });
    try {
        // Nothing is written, so this works on a full disk.
        database.exec("PRAGMA journal_mode = MEMORY; BEGIN EXCLUSIVE");
        return { release: () => database.close() };
    } catch (error) {
        database.close();
        if ((error as { errcode?: number }).errcode === busy) {
            return undefined;
        }
        throw error;
    }
}
