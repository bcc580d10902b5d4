// Transfers binary values between cells and files. The bytes never pass through the window.
import { wasCancelled } from "../../desktop/cancelled.ts";
import { FILE_VALUE } from "../../backend/table-explorer/requests.ts";
import { chooseFile } from "../files/chooseFile.ts";
import { writeDownload } from "../files/fileRequests.ts";
import { pictureType } from "../grid/viewer/valueForms.ts";
import type { MenuEntries } from "../pieces/menus.tsx";
import { tell, tellWork } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { laterFill } from "./laterFill.ts";
import type { TableModel } from "./tableModel.ts";
import { tableRequests } from "./tableRequests.ts";
import type { SavedValue } from "./tableRows.ts";

/**
 * The patterns are tried in order, and only if the bytes aren't a known picture. They expect
 * lower-case digits.
 */
const otherEndings: [start: RegExp, ending: string][] = [
    [/^25504446/, "pdf"],
    [/^504b0304/, "zip"],
    [/^1f8b/, "gz"],
];

/** Determines a file extension from the first bytes, given as hexadecimal digits. */
function endingOf(digits: string): string {
    // Takes two digits per byte, so "ff00" becomes 255 and 0. Empty text has no matches and gives
    // an empty array.
    const bytes = Uint8Array.from(digits.match(/../g) ?? [], (byte) => Number.parseInt(byte, 16));
    // A type such as "image/png" becomes "png", and unknown content gets "bin".
    return pictureType(bytes)?.replace("image/", "") ?? otherEndings.find(([start]) => start.test(digits))?.[1] ?? "bin";
}

async function takeFile(model: TableModel): Promise<void> {
    const { active } = model.selection;
    // Must come before the dialog is awaited, because `laterFill` remembers the row that is active
    // now and later refuses to fill a different one.
    const put = laterFill(model);
    // The selection counts columns as they are arranged on screen, and `order` translates that
    // position into an index in the table's shape.
    const { name } = model.shape.columns[model.columns.order[active.column]!]!;
    const chosen = await chooseFile({ title: `Load a file into ${name}`, verb: "Use this file" });
    if (chosen) {
        // The selection may have moved while the dialog was open, so the original cell is chosen
        // again before it is filled.
        model.choose(active, "cell", "new");
        // The cell only receives the marked path, not the content of the file.
        put(`${FILE_VALUE}${chosen.path}`);
    }
}

/**
 * Expects a value that isn't null, which `fileEntries` checks before it offers the entry.
 */
async function saveInFile(tab: string, { place, shape }: TableModel, column: number, { key, value, length }: SavedValue): Promise<void> {
    try {
        // The suggested name joins table, key and column: key 7 of "photos" with column "image"
        // gives "photos 7 image".
        await writeDownload([place.name, ...key, shape.columns[column]!.name].join(" "), endingOf(value!), async (file) => {
            const writing = tableRequests.valueToFile(tab, place, key, column, file);
            const shown = tellWork(`Writing ${file}`, () => writing.cancel());
            try {
                const bytes = await writing.onPart((written) => shown.update(`Writing ${file}`, written / length));
                tell(`${counted(bytes, "byte")} in ${file}`, {
                    action: { label: "Copy the path", run: () => void navigator.clipboard.writeText(file) },
                });
            } finally {
                shown.end();
            }
        });
    } catch (error) {
        // Cancelling is the user's own choice, so it isn't reported as a failure.
        if (!wasCancelled(error)) {
            tell((error as Error).message, { failed: true });
        }
    }
}

/** Menu entries for a binary value. */
export function fileEntries(tab: string, model: TableModel): MenuEntries {
    const { row, column: place } = model.selection.active;
    const column = model.columns.order[place]!;
    const isBinary = model.shape.columns[column]?.kind === "binary";
    // Without a key, the row that holds the value can't be identified.
    if (!isBinary || model.shape.key.length === 0) {
        return [];
    }
    // Rows from `savedRowCount` on have no saved value that could be written to a file.
    const saved = row < model.savedRowCount ? model.tableRows.savedAt(row, column) : undefined;
    return [
        model.source.key && { label: "Load from a file…", icon: "file", run: () => void takeFile(model) },
        saved && saved.value !== null && { label: "Save to a file", icon: "export", run: () => void saveInFile(tab, model, column, saved) },
        null,
    ];
}
