import { tell } from "../pieces/toasts.tsx";
import type { GridModel } from "./gridModel.ts";
import type { SavedRow } from "./rowChanges.ts";

type Rows = GridModel["changes"]["rows"];

interface Save {
    /** The changes that are being saved, once they have been sent. */
    sent?: Rows;
    /** Whether the user has asked again and means changes that weren't sent. */
    isWantedAgain: boolean;
    end?: Promise<boolean>;
}

const saves = new WeakMap<GridModel, Save>();

export const isSaving = (model: GridModel): boolean => saves.has(model);

/** Removes saved changes, and tells the user if something that was changed during the save couldn't be kept. */
export function settleRows(model: GridModel, sent: Rows, saved: ReadonlyMap<string, SavedRow | null>): void {
    if (model.changes.settle(sent, saved)) {
        tell("What you changed during the save wasn't kept in every row, because some rows were deleted or can't be found again.", {
            failed: true,
        });
    }
}

/** Settles when nothing is being saved any more, and no question about a save is open. */
export async function saveEnded(model: GridModel): Promise<void> {
    await saves.get(model)?.end?.catch(() => {});
}

/** Settles when the changes that the user has made so far are complete and no longer being saved. */
export async function changesEnded(model: GridModel): Promise<void> {
    model.finishEditing();
    await saveEnded(model);
    await model.works.ended("changes");
}

/**
 * Saves a grid's changes, including the cell being edited, with `saveOnce`. It calls `send` to get the changes, and returns whether all of
 * them were saved. If the user asks again during a save, whatever has been changed since then is saved afterwards.
 */
export function save(model: GridModel, saveOnce: (send: () => Rows) => Promise<boolean>): Promise<boolean> {
    model.finishEditing();
    const running = saves.get(model);
    if (running?.end) {
        running.isWantedAgain ||= running.sent !== model.changes.rows || model.works.has("changes");
        return running.end;
    }
    if (model.changes.rows.size === 0 && !model.works.has("changes") && model.source.whyLocked === undefined) {
        return Promise.resolve(true);
    }
    const own: Save = { isWantedAgain: false };
    const send = (): Rows => {
        own.sent = model.changes.rows;
        return own.sent;
    };
    const run = async (): Promise<boolean> => {
        let isSaved = false;
        try {
            do {
                own.isWantedAgain = false;
                isSaved = await saveOnce(send);
            } while (isSaved && own.isWantedAgain);
        } finally {
            saves.delete(model);
            model.changed(0, 0);
        }
        return isSaved;
    };
    saves.set(model, own);
    own.end = run();
    return own.end;
}
