import { readdir, readFile, rm } from "node:fs/promises";
import { join } from "node:path";
import type { ManifestRecovery, TransferManifest } from "./transferManifestRecovery.ts";

/** Says of a transfer that only its remains can be removed. */
export const CLEANUP_AVAILABLE = "cleanup-available";

export type Recovered = ManifestRecovery<typeof CLEANUP_AVAILABLE>;

export const manifestOf = (folder: string, id: string): string => join(folder, id, "transfer.json");

interface GuardedRecovery {
    /** The transfers that the last start left behind, by their ids. One that can't be read costs itself only. */
    recover(): Promise<Map<string, Recovered>>;
    /** Forgets a transfer with all that was kept of it. */
    forget(id: string): Promise<void>;
}

/** Takes up what lies in `folder`. */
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
            // One after the other: each open file counts.
            for (const id of (await readdir(folder).catch(() => [])).toSorted()) {
                recovered.set(id, await recoverOne(id));
            }
            return recovered;
        },
        forget: (id) => rm(join(folder, id), { recursive: true, force: true }),
    };
}
