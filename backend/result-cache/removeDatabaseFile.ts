import { rm, truncate } from "node:fs/promises";

/**
 * The driver keeps the files of a closed database open until its statements are garbage-collected. They are emptied so that they take up no
 * space until then. A file that can't be removed now is removed at the next start.
 */
export async function removeDatabaseFile(path: string): Promise<void> {
    await Promise.all([path, `${path}-wal`].map((file) => truncate(file).catch(() => {})));
    await Promise.all(["", "-wal", "-shm", "-journal"].map((end) => rm(path + end, { force: true }).catch(() => {})));
}
