/*
 * Carries out what can be done to the contents of one file: make one current, bring deleted ones
 * back, take a snapshot, delete one or save one to disk. The actions that alter the file start a
 * request and hand its promise to change, which waits for it, tells the outcome and reads the file
 * again. Saving leaves the storage as it is, so it goes past change and shows its own progress.
 */
import type { FileContent } from "../../backend/azure-storage/history/historyPort.ts";
import type { SoftDeletePolicy } from "../../backend/azure-storage/history/policy/softDeletePolicy.ts";
import { nameOf, type StorageHolder } from "../../backend/azure-storage/storageItems.ts";
import { wasCancelled } from "../backend/connection.ts";
import { sizeText } from "../files/fileFacts.ts";
import { downloadPath } from "../files/fileRequests.ts";
import { ask } from "../pieces/questions.tsx";
import { tell, tellWork } from "../pieces/toasts.tsx";
import { counted } from "../results/shownTimes.ts";
import { shownMoment } from "../storage/moments.ts";
import { contentName } from "./contentWords.ts";
import { historyRequests, readFile } from "./fileContents.ts";

export interface FilePlace {
    holder: StorageHolder;
    path: string;
}

/** Does something to a file, tells how it ended, and reads the file again. */
async function change({ holder, path }: FilePlace, work: Promise<void>, done: string, more?: Parameters<typeof tell>[1]): Promise<void> {
    // The caller has already started the request. A rejection becomes a failed toast here and
    // doesn't reach the caller.
    try {
        await work;
        tell(done, more);
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
    // Runs after success and failure alike, so the list is read again even when the request
    // failed.
    await readFile(holder, path);
}

export async function makeCurrent(place: FilePlace, content: FileContent, present: FileContent | undefined): Promise<void> {
    const { holder, path } = place;
    const { version, snapshot } = content;
    const name = nameOf(path);
    // The etag of the present content goes along as `known`; it is undefined where there is no
    // present content.
    const copying = historyRequests.promote({ holder, path, content: { version, snapshot }, known: present?.etag });
    await change(
        place,
        copying,
        `${name} holds what its ${content.snapshot === undefined ? "version" : "snapshot"} of ${shownMoment(content.written)} does.`,
    );
}

/**
 * The count serves the wording alone: the request names just the file, not single items. One item
 * "is" back, two "are".
 */
export const bringBackDeleted = (place: FilePlace, count: number): Promise<void> =>
    change(
        place,
        historyRequests.undelete(place.holder, place.path),
        `${counted(count, "deleted item")} of ${nameOf(place.path)} ${count === 1 ? "is" : "are"} back.`,
    );

export const bringBackFile = (place: FilePlace): Promise<void> =>
    change(place, historyRequests.bringBack(place.holder, place.path), `${nameOf(place.path)} is back.`);

export const makeSnapshot = (place: FilePlace): Promise<void> =>
    change(place, historyRequests.makeSnapshot(place.holder, place.path), `What ${nameOf(place.path)} holds now stays as a snapshot.`);

/** Asks only where nothing brings it back; else the way back is offered. `others` are deleted already and would come along. */
export async function removeContent(
    place: FilePlace,
    content: FileContent,
    policy: SoftDeletePolicy | undefined,
    others: number,
): Promise<void> {
    const { holder, path } = place;
    const { version, snapshot } = content;
    const name = contentName(content);
    // No policy means that it isn't known what the account does; a policy without days means that
    // deleted items aren't kept. Both lead to the question, each with its own wording. With days
    // set, the deletion starts at once.
    if (policy?.days === undefined) {
        const choice = await ask({
            title: `Delete the ${name.replace(/^./, (letter) => letter.toLowerCase())}?`,
            text: `${policy ? "The account doesn't keep deleted items" : "It can't be told whether the account keeps deleted items"}, so this one of ${nameOf(path)} may be gone for good. The file itself and its other contents stay.`,
            stay: "Keep it",
            choices: [{ id: "delete", label: `Delete ${sizeText(content.size)}`, kind: "danger" }],
        });
        // Deleting is the single choice offered, so any answer means yes. Without one, nothing is
        // sent or read again.
        if (!choice) {
            return;
        }
    }
    // Undeleting works on the whole file. The way back is therefore offered when this content
    // alone would return: with days set and 0 others it is, with 2 others it isn't. That is also
    // why the count given is 1.
    const canReturn = policy?.days !== undefined && others === 0;
    await change(
        place,
        historyRequests.remove(holder, path, { version, snapshot }),
        `${name} is deleted.`,
        canReturn ? { action: { label: "Bring it back", run: () => void bringBackDeleted(place, 1) } } : {},
    );
}

/** Into the user's downloads. */
export async function saveContent({ holder, path }: FilePlace, content: FileContent): Promise<void> {
    const { version, snapshot, isCurrent, written, size } = content;
    const name = nameOf(path);
    // "report.final.csv" splits at the last dot into "report.final" and "csv". "README" and ".env"
    // don't match, so the whole name is the stem and the ending is "bin".
    const [, stem = name, ending = "bin"] = /^(.+)\.([^.]+)$/s.exec(name) ?? [];
    try {
        // A content that isn't current gets its moment into the file name, with dots for colons,
        // which Windows doesn't allow there.
        const file = await downloadPath(isCurrent ? stem : `${stem} ${shownMoment(written, true).replaceAll(":", ".")}`, ending);
        const saving = historyRequests.save(holder, path, isCurrent ? {} : { version, snapshot }, file);
        const shown = tellWork(`Writing ${file}`, () => saving.cancel());
        try {
            // The toast takes a fraction: 5 done of a size of 20 gives 0.25.
            await saving.onPart((done) => shown.update(`Writing ${file}`, done / size));
            tell(`${sizeText(size)} in ${file}`, {
                action: { label: "Copy the path", run: () => void navigator.clipboard.writeText(file) },
            });
        } finally {
            // Runs before the outer catch, so the progress is gone by the time a failure is told.
            shown.end();
        }
    } catch (error) {
        // Cancelling is the user's own wish and ends without a message.
        if (!wasCancelled(error)) {
            tell((error as Error).message, { failed: true });
        }
    }
}
