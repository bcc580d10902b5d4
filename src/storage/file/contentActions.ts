/*
 * Carries out what can be done with a file's contents: making one current, restoring, taking a
 * snapshot, deleting and saving. Whatever changes the file goes through `change`, which reports an
 * error and reads the file again, so callers only get a boolean. Saving changes nothing in the
 * storage, so it goes its own way, with progress and a way to cancel.
 */
import type { FileContent } from "../../../backend/azure-storage/history/historyPort.ts";
import type { SoftDeletePolicy } from "../../../backend/azure-storage/history/policy/softDeletePolicy.ts";
import { nameOf, type StorageHolder } from "../../../backend/azure-storage/storageItems.ts";
import { wasCancelled } from "../../../desktop/cancelled.ts";
import { sizeText } from "../../files/fileFacts.ts";
import { writeDownload } from "../../files/fileRequests.ts";
import { ask } from "../../pieces/questions.tsx";
import { tell, tellWork } from "../../pieces/toasts.tsx";
import { shownMoment } from "../moments.ts";
import { contentName } from "./contentWords.ts";
import { historyRequests, readFile } from "./fileContents.ts";

export interface FilePlace {
    holder: StorageHolder;
    path: string;
}

/** Changes a file, then reads it again to show the result. Returns whether the change succeeded. */
async function change({ holder, path }: FilePlace, work: Promise<void>): Promise<boolean> {
    // The work has already started when it is passed in. Its rejection is turned into false here,
    // so callers check the result instead of catching an error.
    const isDone = await work.then(
        () => true,
        (error: Error) => {
            tell(error.message, { failed: true });
            return false;
        },
    );
    // Also done after a failure, so the page shows the state the service is really in. Because it
    // is awaited, whatever the caller does next comes after the new read.
    await readFile(holder, path);
    return isDone;
}

export function makeCurrent(place: FilePlace, content: FileContent, present: FileContent | undefined): Promise<boolean> {
    const { version, snapshot } = content;
    // `known` is the etag of the current content that was listed, or undefined if the file is
    // deleted.
    return change(place, historyRequests.promote({ ...place, content: { version, snapshot }, known: present?.etag }));
}

/**
 * For deleted versions and snapshots of a file. It takes no single content, because all of them
 * return together.
 */
export const bringBackDeleted = (place: FilePlace): Promise<boolean> => change(place, historyRequests.undelete(place.holder, place.path));

/**
 * For a file that is itself deleted.
 */
export const bringBackFile = (place: FilePlace): Promise<boolean> => change(place, historyRequests.bringBack(place.holder, place.path));

export const makeSnapshot = (place: FilePlace): Promise<boolean> => change(place, historyRequests.makeSnapshot(place.holder, place.path));

/**
 * Only asks for confirmation if the deletion can't be undone. Otherwise offers to undo it. `others` have already been deleted and would be
 * restored as well.
 */
export async function removeContent(
    place: FilePlace,
    content: FileContent,
    policy: SoftDeletePolicy | undefined,
    others: number,
): Promise<void> {
    const { holder, path } = place;
    const { version, snapshot } = content;
    const name = contentName(content);
    // True both for an unknown policy and for one that keeps nothing, and the question tells these
    // two apart. With `days` at 7, the deletion starts without a question.
    if (policy?.days === undefined) {
        const choice = await ask({
            title: `Delete the ${name.replace(/^./, (letter) => letter.toLowerCase())}?`,
            text: `${policy ? "The account doesn't keep deleted items" : "It isn't known whether the account keeps deleted items"}, so this part of the history of ${nameOf(path)} may be permanently lost. The file itself and its other contents stay.`,
            stay: "Keep it",
            choices: [{ id: "delete", label: `Delete ${sizeText(content.size)}`, kind: "danger" }],
        });
        // Closing the question without a choice leaves everything as it is.
        if (!choice) {
            return;
        }
    }
    const isDone = await change(place, historyRequests.remove(holder, path, { version, snapshot }));
    // Undoing restores all deleted items of the file. With two deleted earlier, it would bring
    // back three, so the offer is only made if there were none before.
    if (isDone && policy?.days !== undefined && others === 0) {
        tell(`${name} deleted.`, { action: { label: "Restore it", run: () => void bringBackDeleted(place) } });
    }
}

/** Saves the content to the user's downloads folder. */
export async function saveContent({ holder, path }: FilePlace, content: FileContent): Promise<void> {
    const { version, snapshot, isCurrent, written, size } = content;
    const name = nameOf(path);
    // Splits at the last dot: "a.b.txt" gives "a.b" and "txt". Names such as "README" or
    // ".profile" don't match, as both sides of the dot need a character, so the whole name becomes
    // the stem and the ending is "bin".
    const [, stem = name, ending = "bin"] = /^(.+)\.([^.]+)$/s.exec(name) ?? [];
    try {
        // An older content gets its time in the name, which sets it apart from the current one.
        // Colons become dots because Windows doesn't allow them in file names.
        await writeDownload(isCurrent ? stem : `${stem} ${shownMoment(written, true).replaceAll(":", ".")}`, ending, async (file) => {
            const saving = historyRequests.save(holder, path, isCurrent ? {} : { version, snapshot }, file);
            const shown = tellWork(`Writing ${file}`, () => saving.cancel());
            try {
                // Progress is a fraction: 1 MiB of 4 MiB gives 0.25.
                await saving.onPart((done) => shown.update(`Writing ${file}`, done / size));
                tell(`${sizeText(size)} in ${file}`, {
                    action: { label: "Copy the path", run: () => void navigator.clipboard.writeText(file) },
                });
            } finally {
                // Removes the progress message on success, failure and cancellation alike.
                shown.end();
            }
        });
    } catch (error) {
        // Cancelling is the user's own decision, so it isn't reported as an error.
        if (!wasCancelled(error)) {
            tell((error as Error).message, { failed: true });
        }
    }
}
