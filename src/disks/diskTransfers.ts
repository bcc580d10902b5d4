/*
 * Starts copies, uploads and downloads of managed disks. A copy or upload first opens a dialog,
 * whose form later calls the matching start function; a download goes from a check straight to
 * choosing a file. All three end by handing a description of the job to the shared transfer
 * starter, with a callback that reads the list of disks again.
 */
import type { NewDisk } from "../../backend/azure-disks/diskOrders.ts";
import type { Disk } from "../../backend/azure-disks/diskPort.ts";
import type { DiskCopyApproval } from "../../backend/copyPolicy.ts";
import { wasCancelled } from "../../desktop/cancelled.ts";
import { chooseFile } from "../files/chooseFile.ts";
import { nameOfPath } from "../files/paths.ts";
import { tell, tellWork } from "../pieces/toasts.tsx";
import { useStorageDialog } from "../storage/properties/storageDialogs.ts";
import { startTransfer } from "../transfers/startTransfer.ts";
import { diskRequests, readDisks, type DiskPlace } from "./diskStore.ts";

/** Opens the form for a copy. */
export const copyDisk = (place: DiskPlace, disk: Disk): void => useStorageDialog.setState({ open: { is: "copyDisk", place, disk } });

/**
 * The approval has to come from the plan for this disk and target region; it travels with the
 * order to the backend.
 */
export async function startCopy(place: DiskPlace, { ref: from }: Disk, to: NewDisk, approval: DiskCopyApproval): Promise<void> {
    await startTransfer(
        { kind: "diskCopy", signIn: place.signIn, from, to, approval },
        to.ref.name,
        `copy of ${from.name}`,
        () => void readDisks(place),
    );
}

/** Lets the user choose a file. Refuses files that Azure would only reject after hours of uploading. */
export async function uploadVhd(place: DiskPlace): Promise<void> {
    const chosen = await chooseFile({ title: "Upload a VHD as a managed disk", verb: "Choose" });
    // Nothing happens if no file was chosen. The dialog opens only after the check has passed,
    // because the check also supplies the size it shows.
    if (chosen) {
        try {
            const { size } = await diskRequests.checkVhd(chosen.path);
            useStorageDialog.setState({ open: { is: "uploadDisk", place, path: chosen.path, size } });
        } catch (error) {
            tell((error as Error).message, { failed: true });
        }
    }
}

/**
 * An undefined system stands for a disk that contains only data.
 */
export async function startUpload(
    place: DiskPlace,
    from: string,
    to: NewDisk,
    system: { type: "Windows" | "Linux"; generation: "V1" | "V2" } | undefined,
): Promise<void> {
    await startTransfer(
        { kind: "diskUpload", signIn: place.signIn, from, to, system },
        nameOfPath(from),
        `disk ${to.ref.name}`,
        () => void readDisks(place),
    );
}

export async function downloadDisk(place: DiskPlace, { ref }: Disk): Promise<void> {
    // The callback uses a constant assigned on the next line. That works as long as it runs later,
    // when the user cancels; called at once, it would throw.
    const asked = tellWork(`Checking whether ${ref.name} can be downloaded`, () => looking.cancel());
    const looking = diskRequests.downloadProblem(place.signIn, ref);
    try {
        // Ends the progress message whether the check succeeds, fails or is cancelled, and before
        // the file chooser opens.
        const problem = await looking.finally(asked.end);
        // A text is the reason why the disk can't be downloaded; undefined means that it can.
        if (problem !== undefined) {
            tell(problem, { failed: true });
            return;
        }
        const chosen = await chooseFile({ title: `Download ${ref.name} as a VHD`, verb: "Download", newName: `${ref.name}.vhd` });
        if (chosen) {
            await startTransfer(
                { kind: "diskDownload", signIn: place.signIn, from: ref, to: chosen.path, ifThere: chosen.state ? "replace" : "ask" },
                nameOfPath(chosen.path),
                chosen.path,
                () => void readDisks(place),
            );
        }
    } catch (error) {
        // A cancelled check ends silently, since the user asked for it. Other errors are shown.
        if (!wasCancelled(error)) {
            tell((error as Error).message, { failed: true });
        }
    }
}
