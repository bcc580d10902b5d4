import { storageError, StorageRefusal } from "../storageErrors.ts";
import type { ArchivePriority, FileProperties, PropertiesPort, Tier } from "./propertiesPort.ts";

export interface TierChange {
    tier: Tier;
    /** Only for archived files. */
    priority?: ArchivePriority;
}

export interface TierOps {
    /** Returns whether anything had to be changed. */
    change(file: FileProperties, wanted: TierChange): Promise<boolean>;
}

const refuse = (message: string): never => {
    throw new StorageRefusal(storageError("conflict", message));
};

/** A file that is being restored from the archive already counts as being in its new tier. Another request can only speed it up. */
export const createTierOps = (port: PropertiesPort): TierOps => ({
    async change({ path, kind, tier: present, comingTier, priority: given }, { tier, priority }) {
        if (kind !== "block") {
            refuse(`It is ${kind === "page" ? "a page" : "an append"} blob, and only block blobs have tiers.`);
        }
        if (comingTier && comingTier !== tier) {
            refuse(`It is being moved from the archive to ${comingTier}, which can't be stopped. Change its tier when that is done.`);
        }
        const isQuicker = comingTier !== undefined && priority === "High" && given !== "High";
        if ((comingTier ?? present) === tier && !isQuicker) {
            return false;
        }
        await port.setTier(path, tier, present === "Archive" ? priority : undefined);
        return true;
    },
});
