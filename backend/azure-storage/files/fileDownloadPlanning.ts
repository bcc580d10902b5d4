/*
 * Adds up what a download order would do on this computer without fetching content. It walks the
 * pages of files to download and checks the files of a page several at once, all adding to one
 * shared plan. Progress is reported after each page.
 */
import { relative, sep } from "node:path";
import { each } from "../each.ts";
import { isFolder, type StorageProvider } from "../storageItems.ts";
import { sharedFolder } from "../transfers/localPlaces.ts";
import type { DownloadPlan } from "../transfers/requests.ts";
import { filesToDownload } from "../transfers/sdkBackend.ts";
import { isThere } from "../transfers/sdkDownloadItem.ts";
import type { DownloadOrder } from "../transfers/transferManagerTypes.ts";

/**
 * Only the named examples stop here, the counts go on.
 */
const mostNamed = 5;

/** Checks what a download would do, before anything is written to this computer. */
export async function planFileDownload(
    order: Pick<DownloadOrder, "from" | "items" | "to">,
    provider: Pick<StorageProvider, "walk" | "look">,
    signal: AbortSignal,
    onProgress: (files: number) => Promise<void>,
): Promise<DownloadPlan> {
    const plan: DownloadPlan = { files: 0, bytes: 0, archived: 0, renamed: [], renamedCount: 0, there: 0, firstThere: [] };
    // Cutting this prefix makes a service path comparable with the local path below the target
    // folder.
    const shared = sharedFolder(order.items.map(({ path }) => path)).length;
    for await (const found of filesToDownload(order, provider, signal)) {
        await each(found, async ({ file: { path, size = 0, tier }, to }) => {
            signal.throwIfAborted();
            if (isFolder(path)) {
                return;
            }
            const name = path.slice(shared);
            const local = relative(order.to, to).replaceAll(sep, "/");
            plan.files++;
            plan.bytes += size;
            plan.archived += Number(tier === "Archive");
            // The old count is compared, so counts 0 to 4 add a name and the sixth only counts.
            if (local !== name && plan.renamedCount++ < mostNamed) {
                plan.renamed.push(`${name} becomes ${local}`);
            }
            if ((await isThere(to)) && plan.there++ < mostNamed) {
                plan.firstThere.push(local);
            }
        });
        await onProgress(plan.files);
    }
    return plan;
}
