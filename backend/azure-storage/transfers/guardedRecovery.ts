import { readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import type { ManifestRecovery, TransferManifest } from "./transferManifestRecovery.ts";

/** Marks a transfer that can't continue. Only its remains can be removed. */
export const CLEANUP_AVAILABLE = "cleanup-available";

export type Recovered = ManifestRecovery<typeof CLEANUP_AVAILABLE>;

export const manifestOf = (folder: string, id: string): string => join(folder, id, "transfer.json");

interface GuardedRecovery {
    /** Returns the transfers that the last start left, by their ids. One that can't be read doesn't affect the others. */
    recover(): Promise<Map<string, Recovered>>;
    /** Removes a transfer and everything that was saved for it. */
    forget(id: string): Promise<void>;
}

/** Recovers the transfers in `folder`. */
export function createGuardedRecovery(folder: string): GuardedRecovery {
    async function recoverOne(id: string): Promise<Recovered> {
        try {
            return { manifest: JSON.parse(await readFile(manifestOf(folder, id), "utf8")) as TransferManifest };
        } catch {
            return { is: CLEANUP_AVAILABLE, why: "Its saved state can't be read, so it can't continue." };
        }
    }

    return {
        async recover() {
            const recovered = new Map<string, Recovered>();
            // Reads them one after another, to keep the number of open files small.
            for (const id of (await readdir(folder).catch(() => [])).toSorted()) {
                recovered.set(id, await recoverOne(id));
            }
            return recovered;
        },
        forget: (id) => rm(join(folder, id), { recursive: true, force: true }),
    };
}
