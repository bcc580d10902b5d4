import { rm, truncate } from "node:fs/promises";

/**
 * The driver holds the files of a closed database until its statements are collected, some time later. Emptied, they take no
 * room until then. Where a file that is held can't be removed, the next start does so.
 */
export async function removeDatabaseFile(path: string): Promise<void> {
    await Promise.all([path, `${path}-wal`].map((file) => truncate(file).catch(() => {})));
    await Promise.all(["", "-wal", "-shm"].map((end) => rm(path + end, { force: true }).catch(() => {})));
}
