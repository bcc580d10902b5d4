/*
 * Starts uploads, downloads and deletions, and offers the shared way to start any transfer order.
 * Each action gathers what it needs from the user first, and returns without starting anything if
 * the user cancels. Downloads and deletions also look at the stored files beforehand, so that the
 * question can give numbers. Once a transfer that changes storage has ended, the open folders are
 * brought up to date.
 */
import { createElement, lazy, Suspense } from "react";
import { changesProblem } from "../../backend/azure-storage/properties/propertyRules.ts";
import { nameOf, type StorageHolder, type StorageItem } from "../../backend/azure-storage/storageItems.ts";
import type { Transfer, TransferOrder } from "../../backend/azure-storage/transfers/transferManagerTypes.ts";
import { chooseFile, chooseFiles } from "../files/chooseFile.ts";
import { nameOfPath } from "../files/paths.ts";
import { sizeText } from "../files/fileFacts.ts";
import type { UploadOptions } from "../../backend/azure-storage/upload-options/blobTypesPort.ts";
import { ask } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { readOpenFolders, removeFromOpenFolders } from "../storage/folder/openFolders.ts";
import { countItems, tellFailure } from "../storage/folder/folderChanges.ts";
import { askPlan, planned, someOf } from "./askPlan.ts";
import { inTransfers, onTransferEnd, transferRequests } from "./transferStore.ts";

/** Starts a transfer, and calls `ended` when it has ended. */
export async function startTransfer(
    order: TransferOrder,
    title: string,
    target: string,
    ended: (transfer: Transfer) => void = () => {},
): Promise<void> {
    await inTransfers(async () => {
        const id = await transferRequests.start(order, title, target);
        // The id is known only after the backend has accepted the order, so the callback can't be
        // registered earlier. If starting fails, `ended` isn't called.
        onTransferEnd(id, ended);
    });
}

const titleOf = (items: readonly Pick<StorageItem, "path">[]): string =>
    items.length === 1 ? nameOf(items[0]!.path) : counted(items.length, "item");

/**
 * Loaded when the form is first rendered. `lazy` expects a default export, and the module has a
 * named one, so it is wrapped here.
 */
const UploadFields = lazy(async () => ({ default: (await import("./UploadFields.tsx")).UploadFields }));

/**
 * Leaves out the tier and the content type, which means the account's own tier and a type taken
 * from each file's name.
 */
const usual: UploadOptions = { ifThere: "ask", blobType: "block", metadata: {} };

export async function uploadInto(to: StorageHolder, folder: string, start = usual): Promise<void> {
    // Holds the latest options from outside the form. It begins with `start` because the form
    // reports edits only, and an untouched form reports nothing.
    let options = start;
    const fields = createElement(UploadFields, { holder: to, start, change: (changed) => (options = changed) });
    // The form goes into the file dialog as an extra part. Suspense shows nothing in its place
    // while its code loads.
    const from = await chooseFiles({
        title: `Upload into ${folder === "" ? to.name : nameOf(folder)}`,
        verb: "Upload",
        takesFolder: true,
        more: createElement(Suspense, null, fields),
    });
    // The dialog was cancelled; the options entered in it are dropped.
    if (!from) {
        return;
    }
    // Checked after the dialog has closed and before anything is sent, so a bad header or metadata
    // name stops the whole upload.
    const problem = changesProblem({ headers: { contentType: options.contentType }, metadata: options.metadata });
    if (problem !== undefined) {
        // Opens the dialog again with the options as entered, so only the files have to be chosen
        // once more.
        const again = { label: "Fix it", run: () => void uploadInto(to, folder, options) };
        tell(`Nothing was uploaded: ${problem}`, { failed: true, action: again });
        return;
    }
    const title = from.length === 1 ? nameOfPath(from[0]!) : counted(from.length, "item");
    await startTransfer({ kind: "upload", from, to, folder, options }, title, `${to.name}/${folder}`, () => readOpenFolders(to));
}

export async function downloadItems(from: StorageHolder, items: readonly StorageItem[]): Promise<void> {
    // Looks at the selected items themselves. Archived files further down in a selected folder are
    // counted by the plan, and `askPlan` mentions them.
    const archived = items.filter(({ tier }) => tier === "Archive");
    if (archived.length > 0) {
        // One archived item stops the whole download. Without choices, the question can only be
        // dismissed.
        await ask({
            title: `${titleOf(archived)} can't be read yet`,
            text: "Archived files have to be moved to another tier first, which takes hours. The tier is in the panel below the list.",
            stay: "Don't download",
            choices: [],
        });
        return;
    }
    const chosen = await chooseFile({ title: `Download ${titleOf(items)}`, verb: "Download", takesFolder: "only" });
    if (!chosen) {
        return;
    }
    await tellFailure(async () => {
        // The same selection goes into the plan and later into the order, so what was checked is
        // what gets downloaded.
        const wanted = { from, items: items.map(({ kind, path }) => ({ kind, path })), to: chosen.path };
        // Taken before the check, so that it isn't later than the state the plan describes.
        const looked = Date.now();
        const plan = await planned("downloaded", transferRequests.planDownload(wanted));
        const { renamed, renamedCount } = plan;
        const ifThere = await askPlan(
            `Download ${titleOf(items)} into ${nameOfPath(chosen.path)}?`,
            "Download",
            plan,
            renamedCount > 0 ? [`This computer can't hold these names as they are: ${someOf(renamed, renamedCount)}.`] : [],
        );
        if (ifThere) {
            // Needs no callback for the end, since a download changes nothing in the open storage
            // folders.
            await startTransfer({ kind: "download", ...wanted, ifThere, looked }, titleOf(items), chosen.path);
        }
    });
}

export async function deleteItems(from: StorageHolder, items: readonly StorageItem[]): Promise<void> {
    await inTransfers(async () => {
        const looked = Date.now();
        const { files, bytes, leased, held } = await countItems(from, items);
        // Files leased by others stay; the user's own leases don't prevent deletion. With 10
        // files, 5 leased and 2 of those held by the user, 3 stay and the button offers to delete
        // 7.
        const staying = leased - held;
        // At most ten names are listed. For 14 items the text ends with "and 4 more".
        const names = items.slice(0, 10).map(({ path }) => nameOf(path));
        // If every file would stay, there is no choice to delete, only to keep them. An empty
        // folder has no files at all and can still be deleted.
        const choice = await ask({
            title: `Delete ${titleOf(items)} from ${from.name}?`,
            text: [
                files === 0 ? "It contains no files." : `${counted(files, "file")}, ${sizeText(bytes)}.`,
                ...(items.length > 1
                    ? [`${names.join(", ")}${items.length > names.length ? ` and ${items.length - names.length} more` : ""}.`]
                    : []),
                ...(staying > 0
                    ? [
                          `${counted(staying, "file")} will stay, because somebody else holds ${staying === 1 ? "its lease" : "their leases"}.`,
                      ]
                    : []),
                ...(held > 0
                    ? [`${counted(held, "file")} ${held === 1 ? "has a lease" : "have leases"} that you hold, which doesn't prevent this.`]
                    : []),
                from.kind === "share"
                    ? "They can only be restored from a snapshot of the share or from a backup."
                    : "They can only be restored if the account keeps deleted files for a while.",
            ].join(" "),
            stay: "Keep them",
            choices:
                files > 0 && files === staying
                    ? []
                    : [
                          {
                              id: "delete",
                              label: `Delete ${files === 0 ? titleOf(items) : counted(files - staying, "file")}`,
                              kind: "danger",
                          },
                      ],
        });
        if (choice) {
            // The etag goes along for each item, unlike in a download, so the order carries the
            // version that was listed.
            const wanted = items.map(({ kind, path, etag }) => ({ kind, path, etag }));
            const gone = items.map(({ path }) => path);
            // After a complete deletion the paths can be taken out of the open folders without
            // asking the service. In any other end state some items may be left, so the folders
            // are read again.
            await startTransfer({ kind: "delete", from, items: wanted, looked }, titleOf(items), from.name, ({ state }) =>
                state === "done" ? removeFromOpenFolders(from, gone) : readOpenFolders(from),
            );
        }
    });
}
