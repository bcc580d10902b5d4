/*
 * Copies a disk or snapshot to another region by way of temporary snapshots. A disk first gets a
 * snapshot beside it, while a source that is already a snapshot skips that step. From there a
 * second snapshot is made in the target region, and the final item is created from that one. Each
 * step is awaited before the next, because its result is the next one's source. The job marks
 * everything that is created.
 */
import { serviceError } from "../../azure-storage/serviceErrors.ts";
import { storageError, StorageRefusal, type StorageError } from "../../azure-storage/storageErrors.ts";
import { copyCreateOptions, copyDiskBody, CREATION_TAG } from "../../copyPolicy.ts";
import type { DiskCopyOrder } from "../diskOrders.ts";
import { diskCopySourceScopeOf, type Disk, type DiskPort } from "../diskPort.ts";
import { azureDiskResourceId, type AzureDiskReference } from "../../diskReference.ts";
import { makeOwn, removeOwn } from "../ownDisks.ts";

/** Shown when the service stopped a copy before it was complete. */
export const COPY_STOPPED_NOTICE =
    "Azure stopped the copy before everything had reached the other region. What had been created for it has been removed; try again.";

/** The temporary snapshots of a copy: one in the source's resource group, and one in the other region. */
function helpersOf({ from, to }: DiskCopyOrder, job: string): { near: AzureDiskReference; far: AzureDiskReference } {
    // The names follow from the job alone, so they can be worked out again later without having
    // been saved: job "7" gives pelquin-7 and pelquin-7-far. The ending keeps the two apart when
    // source and target are in the same resource group.
    const name = `pelquin-${job}`;
    return {
        near: { ...diskCopySourceScopeOf(from), kind: "snapshot", name },
        far: { ...diskCopySourceScopeOf(to.ref), kind: "snapshot", name: `${name}-far` },
    };
}

/** A temporary snapshot, with the same protections as its source. */
export const snapshotBody = (
    source: Disk,
    region: string,
    createOption: "Copy" | "CopyStart",
    from: AzureDiskReference,
    job: string,
): object => ({
    location: region,
    sku: { name: "Standard_LRS" },
    tags: { [CREATION_TAG]: job },
    properties: {
        creationData: { createOption, sourceResourceId: azureDiskResourceId(from) },
        incremental: true,
        ...(source.encryption?.diskEncryptionSet && {
            encryption: { type: source.encryption.type, diskEncryptionSetId: source.encryption.diskEncryptionSet },
        }),
        ...(source.dataAccessAuthMode && { dataAccessAuthMode: source.dataAccessAuthMode }),
        networkAccessPolicy: source.networkAccessPolicy ?? "AllowAll",
        publicNetworkAccess: source.publicNetworkAccess ?? "Enabled",
    },
});

/**
 * Needs only the order and the job. The near snapshot is passed on even if the source was itself a
 * snapshot and none was made, so a missing one must not count as a failure here.
 */
export async function removeHelpers(port: DiskPort, order: DiskCopyOrder, job: string): Promise<void> {
    const { near, far } = helpersOf(order, job);
    await removeOwn(port, far, job);
    await removeOwn(port, near, job);
}

/** Copies a disk to another region. The data goes directly between the regions, never through this computer. */
export async function copyCrossRegionItem(
    port: DiskPort,
    source: Disk,
    order: DiskCopyOrder,
    job: string,
    signal: AbortSignal,
    progress: (share: number) => void,
): Promise<void> {
    const { region, ref, ...kind } = order.to;
    const { near, far } = helpersOf(order, job);
    try {
        const isSnapshot = source.ref.kind === "snapshot";
        const begin = isSnapshot ? source.ref : near;
        if (!isSnapshot) {
            const body = snapshotBody(source, source.location!, "Copy", source.ref, job);
            await makeOwn(port, { ref: near, job, body, signal });
        }
        // `CopyStart` is how Azure copies a snapshot between regions, which goes on in the
        // background. Of the three steps, only this one reports progress.
        await makeOwn(port, { ref: far, job, body: snapshotBody(source, region, "CopyStart", begin, job), signal, progress });
        // The location comes after the spread, so the target region wins over any that the options
        // contain.
        const options = { ...copyCreateOptions(source, kind, far), location: region };
        await makeOwn(port, { ref, job, body: copyDiskBody(options, job), signal });
    } catch (error) {
        // The translated error only serves to recognize the code. Everything else is thrown on as
        // it came.
        const refused = serviceError(error) as StorageError;
        if (refused.code === "DiskNotMade") {
            throw new StorageRefusal(storageError("conflict", `${COPY_STOPPED_NOTICE} ${refused.message}`, { code: refused.code }));
        }
        throw error;
    }
    // Reached only after success. When a step fails, the error leaves first, and removing the
    // helpers is up to the caller.
    await removeHelpers(port, order, job);
}
