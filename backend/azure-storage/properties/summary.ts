import type { FileHeader, FileProperties } from "./propertiesPort.ts";

/** What several files have under one name. */
export interface Shared {
    /** Missing where it differs. */
    value?: string;
    /** How many have one at all. */
    files: number;
}

/** What many files have in common, and where they differ. */
export interface Summary {
    files: number;
    /** In bytes. */
    size: number;
    gone: number;
    /** How many files are in each tier, by its name. */
    tiers: Record<string, number>;
    /** How many are on their way out of the archive, by the tier that they go to. */
    comingTiers: Record<string, number>;
    /** How many of them can have no tier of their own. */
    withoutTier: number;
    headers: Partial<Record<FileHeader, Shared>>;
    metadata: Record<string, Shared>;
    /** Missing as long as none of them shows any. */
    tags?: Record<string, Shared>;
    /** There are more names of metadata or tags than these. */
    hasMoreNames: boolean;
    /** The only file that was found, whole. */
    only?: FileProperties;
    /** What each file had when it was read, by its path; missing when there are many. */
    etags?: Record<string, string>;
}

/** Nobody reads longer lists, and files may have names for each day. */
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

/** Answers whether there was room for all. */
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
