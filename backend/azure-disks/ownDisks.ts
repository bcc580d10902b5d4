// Disks and snapshots that a transfer creates are marked with its id, so that a later start finds them even if its own notes are lost.
import { setTimeout as wait } from "node:timers/promises";
import { storageError, StorageRefusal } from "../azure-storage/storageErrors.ts";
import { subjectOf, type Disk, type DiskPort } from "./diskPort.ts";
import type { AzureDiskReference } from "../diskReference.ts";

/** Between two polls of a copy's progress, in milliseconds: at first, and at most. */
const pauses = { first: 500, longest: 15_000 };

interface Making {
    ref: AzureDiskReference;
    /** The transfer's id. */
    job: string;
    /** The request's body, including the mark. */
    body: object;
    signal: AbortSignal;
    /** Called with the share that has been copied, from 0 to 1. */
    progress?: (share: number) => void;
}

/** The share that has been copied, from 0 to 1. */
const shareOf = ({ completionPercent = 100 }: Disk): number => completionPercent / 100;

const hasFailed = ({ provisioningState, copyFailure }: Disk): boolean => provisioningState === "Failed" || copyFailure !== undefined;

/** Whether the service has copied everything into it. */
export const isWhole = (disk: Disk): boolean =>
    !hasFailed(disk) && shareOf(disk) >= 1 && (disk.provisioningState ?? "Succeeded") === "Succeeded";

/** Creates a disk or snapshot, or continues with the one that an earlier start created. Returns when it is complete. */
export async function makeOwn(port: DiskPort, { ref, job, body, signal, progress }: Making): Promise<Disk> {
    let disk = await port.read(ref, signal);
    if (disk && disk.job !== job) {
        throw new StorageRefusal(storageError("conflict", `The ${subjectOf(ref)} already exists. Choose another name.`));
    }
    if (disk?.provisioningState === "Failed") {
        await port.remove(ref);
        disk = undefined;
    }
    if (!disk) {
        await port.create(ref, body, signal);
        disk = await port.read(ref, signal);
    }
    for (let pause = pauses.first; ; pause = Math.min(2 * pause, pauses.longest)) {
        if (!disk || hasFailed(disk)) {
            const why = disk?.copyFailure === undefined ? "" : ` It says: ${disk.copyFailure}`;
            throw new StorageRefusal(
                storageError("conflict", `Azure couldn't create the ${subjectOf(ref)}.${why}`, { code: "DiskNotMade" }),
            );
        }
        progress?.(shareOf(disk));
        if (isWhole(disk)) {
            return disk;
        }
        await wait(pause, undefined, { signal });
        disk = await port.read(ref, signal);
    }
}

/** Ends the access to the disk's content, if any was granted. */
export async function endAccess(port: DiskPort, disk: Disk | undefined): Promise<void> {
    if (disk?.state?.startsWith("ActiveSAS") || disk?.state === "ActiveUpload") {
        await port.revoke(disk.ref);
    }
}

/**
 * Removes a disk or snapshot if this transfer created it. Ends its access first, since the service refuses otherwise. With `unlessWhole`, a
 * finished one stays: its source may have been deleted since.
 */
export async function removeOwn(port: DiskPort, ref: AzureDiskReference, job: string, unlessWhole?: "unless whole"): Promise<void> {
    const disk = await port.read(ref);
    if (disk?.job === job && !(unlessWhole && isWhole(disk))) {
        await endAccess(port, disk);
        await port.remove(ref);
    }
}
