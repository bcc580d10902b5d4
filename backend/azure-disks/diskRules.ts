import { serviceError } from "../azure-storage/serviceErrors.ts";
import { storageError, StorageRefusal, type StorageError } from "../azure-storage/storageErrors.ts";
import { passes } from "../azure-storage/transfers/patience.ts";
import { copyRefusal } from "../copyPolicy.ts";
import { entraDiskDataRefusal, subjectOf, type Disk, type DiskPort } from "./diskPort.ts";
import type { AzureDiskReference } from "../diskReference.ts";

/** Returns why the source can't be copied to the region, or nothing. */
export function copyProblem(source: Disk, region: string): StorageError | undefined {
    const crossRegion = region !== source.location;
    const refusal = copyRefusal(source, { crossRegion });
    if (!refusal && crossRegion && source.ref.kind === "snapshot" && !source.isIncremental) {
        return storageError(
            "unsupported",
            `The ${subjectOf(source.ref)} is a full snapshot, and Azure copies only incremental ones to other regions. Copy it to a disk within its region, then copy that.`,
            { code: "CopyFullSnapshot" },
        );
    }
    return refusal;
}

/** Returns why the disk's content can't be downloaded, or nothing. */
export function downloadRefusal(source: Disk): StorageError | undefined {
    const { ref, networkAccessPolicy = "AllowAll", publicNetworkAccess, state, completionPercent = 100 } = source;
    const refuse = (category: StorageError["category"], text: string): StorageError =>
        storageError(category, `The ${subjectOf(ref)} ${text}`);
    // A snapshot of a disk wouldn't have the disk's protections, so no way around them is offered.
    if (networkAccessPolicy !== "AllowAll" || publicNetworkAccess === "Disabled") {
        return refuse("unsupported", "doesn't allow access to its data over the network. Change that in its network settings first.");
    }
    if (state === "ReadyToUpload" || state === "ActiveUpload") {
        return refuse("conflict", "is still being uploaded. Download it once that is finished.");
    }
    if (ref.kind === "snapshot" && completionPercent < 100) {
        return refuse("conflict", `is still copying (${Math.floor(completionPercent)} %). Download it once that is finished.`);
    }
    return entraDiskDataRefusal(source);
}

/** Whether a transfer has failed for good. Otherwise it continues later, with everything that it has created so far. */
export const isForGood = (error: unknown, signal: AbortSignal): boolean => !signal.aborted && !passes(serviceError(error));

export async function readSource(port: DiskPort, ref: AzureDiskReference, signal: AbortSignal): Promise<Disk> {
    const source = await port.read(ref, signal);
    if (!source) {
        throw new StorageRefusal(storageError("missing", `The ${subjectOf(ref)} no longer exists. Refresh the list.`));
    }
    return source;
}
