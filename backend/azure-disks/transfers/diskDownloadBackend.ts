import { randomUUID } from "node:crypto";
import { serviceError } from "../../azure-storage/serviceErrors.ts";
import { storageError, StorageRefusal, type StorageError } from "../../azure-storage/storageErrors.ts";
import { downloadSdkItem, removePart, type DownloadFacts } from "../../azure-storage/transfers/sdkDownloadItem.ts";
import { createSlots } from "../../azure-storage/transfers/slots.ts";
import type { ItemRun, TransferBackend, TransferItem } from "../../azure-storage/transfers/transferItemSeams.ts";
import type { DiskDownloadOrder } from "../diskOrders.ts";
import { diskCopySourceScopeOf, subjectOf, type Disk } from "../diskPort.ts";
import type { AzureDiskReference } from "../../diskReference.ts";
import { downloadRefusal, readSource } from "../diskRules.ts";
import { endAccess, makeOwn, removeOwn } from "../ownDisks.ts";
import { openGranted } from "../sdkDiskContent.ts";
import { snapshotBody } from "../upload/diskCrossCopyItem.ts";
import type { DiskTransferTools } from "../upload/diskUploadBackend.ts";

interface DiskDownloadItem extends TransferItem {
    /** Marks the snapshot that the download may need. */
    job: string;
    /** What is read: the disk itself, or a snapshot of one that is in use. */
    read: AzureDiskReference;
}

/** Behind the content of each disk (bytes). */
const footer = 512;

const isInUse = ({ ref, usedBy, state }: Disk): boolean =>
    ref.kind === "disk" && (usedBy.length > 0 || state === "Attached" || state === "Reserved");

/** Downloads disks as VHD files. */
export const createDiskDownloadBackend = ({
    portOf,
    open,
}: DiskTransferTools): TransferBackend<DiskDownloadOrder, DiskDownloadItem, DownloadFacts> => {
    const slots = createSlots(4);
    return {
        atOnce: 1,
        mustCleanUp: true,
        async *plan({ signIn, from }, signal) {
            const source = await readSource(await portOf(signIn), from, signal);
            const job = randomUUID();
            const read: AzureDiskReference = isInUse(source)
                ? { ...diskCopySourceScopeOf(from), kind: "snapshot", name: `pelquin-${job}` }
                : from;
            yield [{ path: from.name, size: source.size + footer, job, read }];
        },
        async run(order, { path, job, read }, run) {
            const port = await portOf(order.signIn);
            const source = await readSource(port, order.from, run.signal);
            const refusal = downloadRefusal(source);
            if (refusal) {
                throw new StorageRefusal(refusal);
            }
            const isOther = read.kind !== order.from.kind;
            if (!isOther && !run.facts && source.state === "ActiveSAS") {
                throw new StorageRefusal(
                    storageError("conflict", `Somebody else is reading the ${subjectOf(read)}. Download it when they have finished.`),
                );
            }
            run.keep(run.facts ?? { etag: undefined, parts: [] }, true);
            let isOver = true;
            try {
                if (isOther) {
                    const body = snapshotBody(source, source.location!, "Copy", source.ref, job);
                    await makeOwn(port, { ref: read, job, body, signal: run.signal });
                }
                const content = await openGranted(port, open, read, "Read", run.signal);
                const item = { path, to: order.to, ...(await content.look(run.signal)) };
                const provider = {
                    read: (_holder: string, _path: string, from: number, until: number, etag: string | undefined, signal: AbortSignal) =>
                        content.read(from, until, etag, signal),
                };
                return await downloadSdkItem(provider, "", item, run as ItemRun<DownloadFacts>, slots);
            } catch (error) {
                const { category } = serviceError(error) as StorageError;
                isOver = !run.signal.aborted && category !== "unreachable";
                throw error;
            } finally {
                if (isOther && isOver) {
                    await removeOwn(port, read, job);
                } else {
                    await endAccess(port, await port.read(read));
                }
            }
        },
        async cleanUp({ signIn, to }, { job, read }) {
            const port = await portOf(signIn);
            await removePart(to);
            await removeOwn(port, read, job);
            await endAccess(port, await port.read(read));
        },
    };
};
