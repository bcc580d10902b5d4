/*
 * Connects the upload of VHD files to the general transfers. Planning yields a single item per
 * order with a fresh job, and running or cleaning up that item opens the port of the order's
 * sign-in again.
 */
import { randomUUID } from "node:crypto";
import { basename } from "node:path";
import type { TransferBackend } from "../../azure-storage/transfers/transferItemSeams.ts";
import type { DiskUploadOrder } from "../diskOrders.ts";
import type { DiskPort } from "../diskPort.ts";
import { endAccess, removeOwn } from "../ownDisks.ts";
import type { OpenDiskContent } from "../sdkDiskContent.ts";
import { checkLocalVhd, uploadDiskItem, type DiskUploadFacts, type DiskUploadItem } from "./diskUploadItem.ts";

/** What the backends for disks need. */
export interface DiskTransferTools {
    /** Opens the disks that a sign-in can access. */
    portOf(signIn: string): Promise<DiskPort>;
    open: OpenDiskContent;
}

/** Uploads local VHD files as managed disks. */
export const createDiskUploadBackend = ({
    portOf,
    open,
}: DiskTransferTools): TransferBackend<DiskUploadOrder, DiskUploadItem, DiskUploadFacts> => ({
    atOnce: 1,
    // The file is checked before the item is yielded, so one that Azure wouldn't accept fails
    // here, before a disk exists.
    async *plan({ from }) {
        yield [{ path: basename(from), job: randomUUID(), ...(await checkLocalVhd(from)) }];
    },
    run: async (order, item, run) => uploadDiskItem(await portOf(order.signIn), open, order, item, run),
    // A whole disk stays and only loses its open access. An unfinished one is removed, with the
    // job to identify it.
    async cleanUp({ signIn, to }, { job }, { isWhole }) {
        const port = await portOf(signIn);
        await (isWhole ? endAccess(port, await port.read(to.ref)) : removeOwn(port, to.ref, job));
    },
});
