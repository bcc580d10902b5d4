import type { FileHeader, FileProperties } from "./propertiesPort.ts";

/** The values that several files have for one name. */
export interface Shared {
    /** Missing if the values differ. */
    value?: string;
    /** The number of files that have a value. */
    files: number;
}

/** What many files have in common, and where they differ. */
export interface Summary {
    files: number;
    /** In bytes. */
    size: number;
    gone: number;
    /** The number of files in each tier, by its name. */
    tiers: Record<string, number>;
    /** The number of files being restored from the archive, by their new tier. */
    comingTiers: Record<string, number>;
    /** The number of files that can't have their own tier. */
    withoutTier: number;
    headers: Partial<Record<FileHeader, Shared>>;
    metadata: Record<string, Shared>;
    /** Missing until a file has some. */
    tags?: Record<string, Shared>;
    /** Whether there are more names of metadata or tags than these. */
    hasMoreNames: boolean;
    /** The complete properties if only one file was found. */
    only?: FileProperties;
    /** The etag of each file when it was read, by its path. Missing if there are many files. */
    etags?: Record<string, string>;
}

/** Longer lists would be useless, and files may have a different name for each day. */
const mostNames = 200;
const mostEtags = 200;

export const emptySummary = (): Summary => ({
    files: 0,
    size: 0,
    gone: 0,
    tiers: {},
    comingTiers: {},
    withoutTier: 0,
    headers: {},
    metadata: {},
    hasMoreNames: false,
    etags: {},
});

/** Returns whether there was room for all names. */
function share(known: Record<string, Shared>, given: Record<string, string>): boolean {
    let hasRoom = true;
    for (const [name, value] of Object.entries(given)) {
        const shared = Object.hasOwn(known, name) ? known[name] : undefined;
        if (shared) {
            shared.files++;
            if (shared.value !== value) {
                delete shared.value;
            }
        } else if (Object.keys(known).length < mostNames) {
            known[name] = { value, files: 1 };
        } else {
            hasRoom = false;
        }
    }
    return hasRoom;
}

const countOne = (counts: Record<string, number>, name: string): void => {
    counts[name] = (counts[name] ?? 0) + 1;
};

export function addToSummary(summary: Summary, files: readonly FileProperties[]): void {
    for (const file of files) {
        summary.files++;
        summary.size += file.size;
        if (file.comingTier) {
            countOne(summary.comingTiers, file.comingTier);
        } else if (file.tier !== undefined) {
            countOne(summary.tiers, file.tier);
        }
        if (file.kind !== "block") {
            summary.withoutTier++;
        }
        share(summary.headers, file.headers);
        const hasRoom = share(summary.metadata, file.metadata);
        const hasRoomForTags = !file.tags || share((summary.tags ??= {}), file.tags);
        summary.hasMoreNames ||= !hasRoom || !hasRoomForTags;
        summary.only = summary.files === 1 ? file : undefined;
        if (summary.files > mostEtags) {
            delete summary.etags;
        } else {
            summary.etags![file.path] = file.etag;
        }
    }
}
