/*
 * Downloads a disk into a local file, reading either the disk itself or, if it is in use, a
 * temporary snapshot. Planning makes that choice and a job id once, and running and cleaning up
 * both rely on them. A run notes its access before requesting it, reads through a renewable grant,
 * and ends the access whether it succeeds or fails. A snapshot outlives a run only if the error
 * allows another attempt.
 */
import { randomUUID } from "node:crypto";
import { storageError, StorageRefusal } from "../../azure-storage/storageErrors.ts";
import type { StorageProvider } from "../../azure-storage/storageItems.ts";
import { downloadSdkItem, removeGrowing, type DownloadFacts } from "../../azure-storage/transfers/sdkDownloadItem.ts";
import { createSlots } from "../../azure-storage/transfers/slots.ts";
import type { TransferBackend, TransferItem } from "../../azure-storage/transfers/transferItemSeams.ts";
import type { DiskDownloadOrder } from "../diskOrders.ts";
import { diskCopySourceScopeOf, subjectOf, type Disk } from "../diskPort.ts";
import type { AzureDiskReference } from "../../diskReference.ts";
import { downloadRefusal, isForGood, readSource } from "../diskRules.ts";
import { endAccess, makeOwn, removeOwn } from "../ownDisks.ts";
import { openGranted } from "../sdkDiskContent.ts";
import { snapshotBody } from "../upload/diskCrossCopyItem.ts";
import type { DiskTransferTools } from "../upload/diskUploadBackend.ts";

interface DiskDownloadItem extends TransferItem {
    /** Marks the snapshot that the download may need. */
    job: string;
    /** The disk itself, or a snapshot of it if it is in use. */
    read: AzureDiskReference;
}

interface DiskDownloadFacts {
    /** Access to the content was requested and has to be ended. If this isn't set, the access belongs to someone else. */
    isGranted?: boolean;
    /**
     * Progress of the local file, kept beside the access note so that either can change alone.
     */
    file?: DownloadFacts;
}

/** Follows the content of each disk. In bytes. */
const footer = 512;

/**
 * Snapshots never count as in use, so they are read directly.
 */
const isInUse = ({ ref, usedBy, state }: Disk): boolean =>
    ref.kind === "disk" && (usedBy.length > 0 || state === "Attached" || state === "Reserved");

/** Downloads disks as VHD files. */
export const createDiskDownloadBackend = ({
    portOf,
    open,
}: DiskTransferTools): TransferBackend<DiskDownloadOrder, DiskDownloadItem, DiskDownloadFacts> => {
    // Created once per backend, so its runs share these slots instead of getting four each.
    const slots = createSlots(4);
    return {
        atOnce: 1,
        async *plan({ signIn, from }, signal) {
            const source = await readSource(await portOf(signIn), from, signal);
            const job = randomUUID();
            const read: AzureDiskReference = isInUse(source)
                ? { ...diskCopySourceScopeOf(from), kind: "snapshot", name: `pelquin-${job}` }
                : from;
            // A disk of 1,073,741,824 bytes is planned as 1,073,742,336.
            yield [{ path: from.name, size: source.size + footer, job, read }];
        },
        async run(order, { path, job, read }, run) {
            const { signal } = run;
            const port = await portOf(order.signIn);
            // Read again because the state may have changed since planning.
            const source = await readSource(port, order.from, signal);
            const refusal = downloadRefusal(source);
            if (refusal) {
                throw new StorageRefusal(refusal);
            }
            // Planning changes the kind only from disk to snapshot, so a different kind means a
            // snapshot made for this job.
            const isOther = read.kind !== order.from.kind;
            let facts = run.facts ?? {};
            // Merges into the earlier facts, so noting the file's progress doesn't lose
            // `isGranted`.
            const keep = (changed: DiskDownloadFacts, surely?: boolean): void => run.keep((facts = { ...facts, ...changed }), surely);
            // With `isGranted` set by an earlier run, an active access counts as this download's
            // own and doesn't stop it.
            if (!isOther && !facts.isGranted && source.state === "ActiveSAS") {
                throw new StorageRefusal(
                    storageError("conflict", `Someone else is reading the ${subjectOf(read)}. Download it when they have finished.`),
                );
            }
            // Noted before the request: if the program ends right after the grant, cleaning up
            // still knows to revoke it.
            keep({ isGranted: true }, true);
            // Stays true on success, so the snapshot is then removed as well.
            let isOver = true;
            try {
                if (isOther) {
                    const body = snapshotBody(source, source.location!, "Copy", source.ref, job);
                    await makeOwn(port, { ref: read, job, body, signal });
                }
                // `openGranted` awaits its first grant, so a refused access surfaces here, before
                // any content is read.
                const content = await openGranted(port, open, read, "Read", signal).catch((error: unknown) => {
                    if (isForGood(error, signal)) {
                        // Someone else was faster. Their access stays.
                        keep({ isGranted: false }, true);
                    }
                    throw error;
                });
                // The content is already bound to one disk, so holder and path are ignored.
                const provider: Pick<StorageProvider, "look" | "read"> = {
                    look: async () => ({ kind: "file", path, ...(await content.look(signal)) }),
                    read: (_holder, _path, ...part) => content.read(...part),
                };
                const item = { path, to: order.to, ...(await content.look(signal)) };
                const ofFile = { ...run, facts: facts.file, keep: (file?: DownloadFacts, surely?: boolean) => keep({ file }, surely) };
                return await downloadSdkItem(provider, "", item, ofFile, slots);
            } catch (error) {
                isOver = isForGood(error, signal);
                throw error;
            } finally {
                // `removeOwn` ends the access itself. After an error that permits a retry, only
                // the access ends, and `makeOwn` finds the snapshot again by its job.
                if (isOther && isOver) {
                    await removeOwn(port, read, job);
                } else if (facts.isGranted) {
                    // Reads the state anew, since `source` dates from before the grant.
                    await endAccess(port, await port.read(read));
                }
                // Reached only if the steps above succeed. Otherwise the note stays for cleaning
                // up.
                keep({ isGranted: false });
            }
        },
        async cleanUp({ signIn }, { job, read }, { isGranted, file }) {
            if (file) {
                await removeGrowing(file);
            }
            const port = await portOf(signIn);
            // A source that is read directly doesn't carry this job's random id, so it is left in
            // place.
            await removeOwn(port, read, job);
            if (isGranted) {
                await endAccess(port, await port.read(read));
            }
        },
    };
};
