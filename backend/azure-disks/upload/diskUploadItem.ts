import { stat } from "node:fs/promises";
import { each } from "../../azure-storage/each.ts";
import { storageError, StorageRefusal } from "../../azure-storage/storageErrors.ts";
import type { ItemOutcome, ItemRun, TransferItem } from "../../azure-storage/transfers/transferItemSeams.ts";
import { CREATION_TAG } from "../../copyPolicy.ts";
import { explained } from "../../files/problems.ts";
import type { DiskUploadOrder } from "../diskOrders.ts";
import { subjectOf, type Disk, type DiskPort } from "../diskPort.ts";
import { isForGood } from "../diskRules.ts";
import { endAccess, makeOwn, removeOwn } from "../ownDisks.ts";
import { openGranted, type OpenDiskContent } from "../sdkDiskContent.ts";
import type { DiskPageWriter } from "./diskPageWriter.ts";
import { openLocalVhd, type LocalVhd } from "./localVhd.ts";

export interface DiskUploadItem extends TransferItem {
    /** Marks the new disk. */
    job: string;
}

export interface DiskUploadFacts {
    /** The size and time of the local file at the beginning. */
    size: number;
    changed: number;
    /** Everything before this position has arrived. */
    until: number;
    /** The upload is complete, and only the access to the disk has to be ended. */
    isWhole?: boolean;
}

/** The largest part that the service accepts. */
const partSize = 4 * 1024 ** 2;
const partsAtOnce = 6;
const empty = Buffer.alloc(partSize);
/** Between two notes of the progress. In milliseconds. */
const betweenNotes = 1000;

/** Returns the number of bytes that would be sent. */
export async function checkLocalVhd(path: string): Promise<{ size: number }> {
    const { size, close } = await openLocalVhd(path);
    await close();
    return { size };
}

const isUploading = ({ state }: Disk): boolean => state === "ReadyToUpload" || state === "ActiveUpload";

const bodyOf = ({ to, system }: DiskUploadOrder, uploadSizeBytes: number, job: string): object => ({
    location: to.region,
    sku: { name: to.sku },
    ...(to.zone && { zones: [to.zone] }),
    tags: { [CREATION_TAG]: job },
    properties: {
        creationData: { createOption: "Upload", uploadSizeBytes },
        ...(system && { osType: system.type, hyperVGeneration: system.generation }),
    },
});

function* placesFrom(first: number, size: number): Generator<number> {
    for (let place = first; place < size; place += partSize) {
        yield place;
    }
}

/** Writes everything from `first` on, except empty parts, and reports up to which position everything has arrived. */
async function writeParts(
    vhd: LocalVhd,
    writer: DiskPageWriter,
    first: number,
    { signal, repeat }: ItemRun<DiskUploadFacts>,
    arrived: (until: number) => void,
): Promise<void> {
    const open = new Set<number>();
    let begun = first;
    const send = async (from: number): Promise<void> => {
        signal.throwIfAborted();
        open.add(from);
        begun = Math.min(vhd.size, from + partSize);
        const bytes = await vhd.read(from, begun);
        if (!empty.subarray(0, bytes.length).equals(bytes)) {
            await repeat(() => writer.write(from, bytes, signal));
        }
        open.delete(from);
        arrived(Math.min(begun, ...open));
    };
    await each(placesFrom(first, vhd.size), send, partsAtOnce);
}

/** Uploads a local VHD as a managed disk. If the upload fails or is cancelled, its access ends and the unfinished disk is removed. */
export async function uploadDiskItem(
    port: DiskPort,
    open: OpenDiskContent,
    order: DiskUploadOrder,
    { job }: DiskUploadItem,
    run: ItemRun<DiskUploadFacts>,
): Promise<ItemOutcome> {
    const { signal } = run;
    const { ref } = order.to;
    let { facts } = run;
    let disk = await port.read(ref, signal);
    if (disk && disk.job !== job) {
        throw new StorageRefusal(storageError("conflict", `The ${subjectOf(ref)} already exists. Choose another name.`));
    }
    // Facts are noted before the disk is created and until it is complete. A power failure may lose the last ones.
    const isFinished = facts ? facts.isWhole : disk && !isUploading(disk);
    if (isFinished && disk) {
        // The file is no longer needed, and may have been deleted.
        await endAccess(port, disk);
        return "done";
    }
    const { size, mtimeMs: changed } = await explained(order.from, () => stat(order.from));
    const isSame = facts?.size === size && facts.changed === changed;
    if (disk && (!isSame || !isUploading(disk))) {
        // Someone has ended the upload too early, or the file has changed, so the data sent so far is useless.
        await removeOwn(port, ref, job);
        disk = undefined;
    }
    facts = disk && isSame ? facts! : { size, changed, until: 0 };
    run.keep(facts, true);

    const vhd = await openLocalVhd(order.from);
    try {
        if (!disk) {
            await makeOwn(port, { ref, job, body: bodyOf(order, vhd.size, job), signal });
        }
        const content = await openGranted(port, open, ref, "Write", signal);
        let { until } = facts;
        let noted = Date.now();
        run.progress(until, "before");
        await writeParts(vhd, content, until, run, (now) => {
            if (now > until) {
                run.progress(now - until);
                until = now;
            }
            if (Date.now() > noted + betweenNotes) {
                noted = Date.now();
                run.keep({ size, changed, until });
            }
        });
        const end = await stat(order.from);
        if (end.size !== size || end.mtimeMs !== changed) {
            throw new StorageRefusal(
                storageError(
                    "conflict",
                    "The file changed on this computer while it was being uploaded. Try again when no program is writing to it.",
                ),
            );
        }
    } catch (error) {
        if (isForGood(error, signal)) {
            await removeOwn(port, ref, job);
        }
        throw error;
    } finally {
        await vhd.close();
    }
    run.keep({ size, changed, until: vhd.size, isWhole: true }, true);
    await port.revoke(ref);
    return "done";
}
