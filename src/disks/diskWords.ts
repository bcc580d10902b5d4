/*
 * Turns the raw fields of a disk or snapshot into text for people: its state, its type, the totals
 * of a list, and the reason a name is refused. The functions keep no state, so they can be called
 * in any order. A code that the tables don't know is shown as it is.
 */
import type { Disk } from "../../backend/azure-disks/diskPort.ts";
import { azureDiskResourceId } from "../../backend/diskReference.ts";
import { sizeText } from "../files/fileFacts.ts";
import { counted } from "../pieces/shownTimes.ts";

export const diskId = ({ ref }: Disk): string => azureDiskResourceId(ref);

const states: Record<string, string> = {
    Attached: "In use",
    Reserved: "Its machine is off",
    Unattached: "Free",
    ActiveSAS: "Being read",
    ActiveSASFrozen: "Being read",
    ReadyToUpload: "Waiting for its upload",
    ActiveUpload: "Being uploaded",
    Frozen: "Frozen",
};

/** The progress from 0 to 1 while the disk's data is still arriving. */
export const copiedShare = ({ completionPercent = 100 }: Disk): number | undefined =>
    completionPercent < 100 ? completionPercent / 100 : undefined;

export function stateText({ ref, state = "", copyFailure }: Disk): string {
    // A failed copy wins over whatever state the disk reports.
    if (copyFailure !== undefined) {
        return "Copy failed";
    }
    // "Unattached" reads "Ready" for a snapshot but "Free" for a disk. An unknown state is shown
    // unchanged. A missing or empty one becomes "Ready", which needs `||`, because `??` would let
    // the empty string through.
    return ref.kind === "snapshot" && state === "Unattached" ? "Ready" : (states[state] ?? (state || "Ready"));
}

/** The types that a new disk can have. */
export const diskTypes: Readonly<Record<string, string>> = {
    Premium_LRS: "Premium SSD",
    StandardSSD_LRS: "Standard SSD",
    Standard_LRS: "Standard HDD",
    Premium_ZRS: "Premium SSD in three zones",
    StandardSSD_ZRS: "Standard SSD in three zones",
};

/**
 * Kept apart from diskTypes, so that these get a name without counting as types for a new disk.
 */
const otherTypes: Readonly<Record<string, string>> = { PremiumV2_LRS: "Premium SSD v2", UltraSSD_LRS: "Ultra disk" };

export const typeText = (sku: string): string => diskTypes[sku] ?? otherTypes[sku] ?? sku;

/** "4 disks, 2 snapshots, 3.1 TB" */
export function summaryOf(disks: readonly Disk[]): string {
    // Whatever isn't a snapshot counts as a disk: 6 entries with 2 snapshots give "4 disks, 2
    // snapshots".
    const snapshots = disks.filter(({ ref }) => ref.kind === "snapshot").length;
    const size = disks.reduce((sum, disk) => sum + disk.size, 0);
    return `${counted(disks.length - snapshots, "disk")}, ${counted(snapshots, "snapshot")}, ${sizeText(size)}`;
}

/** Why Azure wouldn't accept the name. Undefined if it would. */
export const nameProblem = (name: string): string | undefined =>
    /^[a-z\d](?:[\w.-]{0,78}\w)?$/i.test(name)
        ? undefined
        : "A name has up to 80 letters, digits, dots, hyphens and underscores. It begins with a letter or digit and doesn't end with a dot or hyphen.";
