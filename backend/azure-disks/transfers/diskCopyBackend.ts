import { randomUUID } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import { storageError, StorageRefusal } from "../../azure-storage/storageErrors.ts";
import type { TransferBackend, TransferItem } from "../../azure-storage/transfers/transferItemSeams.ts";
import { copyApprovalOf, copyCreateOptions, copyDiskBody } from "../../copyPolicy.ts";
import type { DiskCopyOrder } from "../diskOrders.ts";
import { subjectOf, type Disk, type DiskPort } from "../diskPort.ts";
import { copyProblem, isForGood, readSource } from "../diskRules.ts";
import { isWhole, makeOwn, removeOwn } from "../ownDisks.ts";
import { copyCrossRegionItem, removeHelpers } from "../upload/diskCrossCopyItem.ts";
import type { DiskTransferTools } from "../upload/diskUploadBackend.ts";

interface DiskCopyItem extends TransferItem {
    /** Marks everything that the copy creates. */
    job: string;
}

/** Noted before anything is created in Azure. */
interface DiskCopyFacts {
    hasBegun: true;
}

/** Throws if the source or its protections differ from what the user agreed to copy. */
function refuseOthers(source: Disk, { approval, to }: DiskCopyOrder): void {
    const refusal = copyProblem(source, to.region);
    if (refusal) {
        throw new StorageRefusal(refusal);
    }
    if (!isDeepStrictEqual(copyApprovalOf(source), approval)) {
        throw new StorageRefusal(
            storageError("conflict", `The ${subjectOf(source.ref)} or its protections have changed since. Start the copy again.`),
        );
    }
}

/** Removes everything except a finished copy. */
async function removeUnfinished(port: DiskPort, order: DiskCopyOrder, job: string): Promise<void> {
    await removeOwn(port, order.to.ref, job, "unless whole");
    await removeHelpers(port, order, job);
}

/** Copies disks and snapshots into new disks. All of it happens in Azure, so a restart only checks the progress. */
export const createDiskCopyBackend = ({
    portOf,
}: Pick<DiskTransferTools, "portOf">): TransferBackend<DiskCopyOrder, DiskCopyItem, DiskCopyFacts> => ({
    atOnce: 1,
    async *plan({ signIn, from }, signal) {
        const { size } = await readSource(await portOf(signIn), from, signal);
        yield [{ path: from.name, size, job: randomUUID() }];
    },
    async run(order, { job, size }, run) {
        const { signal } = run;
        const port = await portOf(order.signIn);
        const { ref, region, ...kind } = order.to;
        const own = run.facts && (await port.read(ref, signal));
        if (own?.job === job && isWhole(own)) {
            // The copy was completed while Pelquin wasn't running. Its source is no longer needed and may have been deleted.
            await removeHelpers(port, order, job);
            return "done";
        }
        const source = await readSource(port, order.from, signal);
        let told = 0;
        const progress = (share: number): void => {
            run.progress(share * size - told);
            told = share * size;
        };
        refuseOthers(source, order);
        run.keep({ hasBegun: true }, true);
        try {
            if (region === source.location) {
                await makeOwn(port, { ref, job, body: copyDiskBody(copyCreateOptions(source, kind, source.ref), job), signal, progress });
            } else {
                await copyCrossRegionItem(port, source, order, job, signal, progress);
            }
            progress(1);
            return "done";
        } catch (error) {
            if (isForGood(error, signal)) {
                await removeUnfinished(port, order, job);
            }
            throw error;
        }
    },
    cleanUp: async (order, { job }) => removeUnfinished(await portOf(order.signIn), order, job),
});
