// Disks and snapshots that a transfer makes carry its mark, so that a later start finds them, whatever has been lost.
import { setTimeout as wait } from "node:timers/promises";
import { storageError, StorageRefusal } from "../azure-storage/storageErrors.ts";
import { subjectOf, type Disk, type DiskPort } from "./diskPort.ts";
import type { AzureDiskReference } from "../diskReference.ts";

/** Between two questions for how far a copy is (ms): at first, and at most. */
const pauses = { first: 500, longest: 15_000 };

interface Making {
    ref: AzureDiskReference;
    /** The transfer's id. */
    job: string;
    /** What the service is to make, the mark included. */
    body: object;
    signal: AbortSignal;
    /** Gets how much of it has been copied, from 0 to 1. */
    progress?: (share: number) => void;
}

/** How much of it has been copied, from 0 to 1. */
const shareOf = ({ completionPercent = 100 }: Disk): number => completionPercent / 100;

const hasFailed = ({ provisioningState, copyFailure }: Disk): boolean => provisioningState === "Failed" || copyFailure !== undefined;

/** Whether all is in it that the service was to copy there. */
export const isWhole = (disk: Disk): boolean =>
    !hasFailed(disk) && shareOf(disk) >= 1 && (disk.provisioningState ?? "Succeeded") === "Succeeded";

/** Makes a disk or snapshot, or goes on with the one that an earlier start has begun. Answers when all is in it. */
export async function makeOwn(port: DiskPort, { ref, job, body, signal, progress }: Making): Promise<Disk> {
    let disk = await port.read(ref, signal);
    if (disk && disk.job !== job) {
        throw new StorageRefusal(storageError("conflict", `There is a ${subjectOf(ref)} already. Choose another name.`));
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
                storageError("conflict", `Azure could not make the ${subjectOf(ref)}.${why}`, { code: "DiskNotMade" }),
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

/** Ends the access that was granted to its content, if any was. */
export async function endAccess(port: DiskPort, disk: Disk | undefined): Promise<void> {
    if (disk?.state?.startsWith("ActiveSAS") || disk?.state === "ActiveUpload") {
        await port.revoke(disk.ref);
    }
}

/**
 * Removes it if this transfer has made it. Access that was granted ends first, else the service refuses. With `unlessWhole` it only
 * removes what isn't finished: a copy may be all that is left of its source by now.
 */
export async function removeOwn(port: DiskPort, ref: AzureDiskReference, job: string, unlessWhole?: "unless whole"): Promise<void> {
    const disk = await port.read(ref);
    if (disk?.job === job && !(unlessWhole && isWhole(disk))) {
        await endAccess(port, disk);
        await port.remove(ref);
    }
}
