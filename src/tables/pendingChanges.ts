import { byName, type Conflict, type RowEdit, type Saved, type SaveOutcome } from "../../backend/table-explorer/requests.ts";
import { begunCell, mayUndo } from "../grid/editing.ts";
import { rowName, type RowChange, type SavedRow } from "../grid/rowChanges.ts";
import { isSaving, save, settleRows } from "../grid/saves.ts";
import { ask } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { tabTextSaved } from "../stores/workspaceStore.ts";
import { editOf } from "./keptChanges.ts";
import type { TableModel } from "./tableModel.ts";
import { tableRequests, until } from "./tableRequests.ts";

/** Changes by others to rows that are being edited here, by row name. */
const conflictsOf = new WeakMap<TableModel, ReadonlyMap<string, Conflict>>();
const refusals = new WeakMap<TableModel, Saved["refused"] & { change: RowChange | undefined }>();
const none: ReadonlyMap<string, Conflict> = new Map();

export const conflictsIn = (model: TableModel): ReadonlyMap<string, Conflict> => conflictsOf.get(model) ?? none;

/** The row that the database rejected during the last save, and why. Undefined once the user has changed it again. */
export function refusedIn(model: TableModel): Saved["refused"] {
    const refused = refusals.get(model);
    return refused && model.changes.rows.get(refused.name) === refused.change ? refused : undefined;
}

export const editsOf = (model: TableModel, rows: Iterable<[string, RowChange]> = model.changes.rows): RowEdit[] =>
    Array.from(rows, ([name, change]) => {
        const seen = change.isDeleted ? model.tableRows.rowNamed(name) : undefined;
        return { ...editOf(model, name, change), ...(seen && { seen }) };
    });

/** Replaces the saved rows with their current values in the database. Returns whether the shown rows are now the right ones. */
function putSaved(model: TableModel, edits: readonly RowEdit[], { rows }: Saved): boolean {
    const saved = new Map(rows.map((row) => [row.name, row]));
    const deleted = new Set(edits.filter(({ does }) => does === "delete").map(({ name }) => name));
    // The filter may have hidden a row only because of its old values.
    const hasHidden = model.isFiltered && edits.some(({ name, does }) => does === "update" && !model.tableRows.rowNamed(name));
    model.withoutRows(deleted, () => model.tableRows.remove(deleted));
    for (const { name, does } of edits) {
        const row = saved.get(name);
        // Not a changed row that isn't shown: its place is unknown.
        if (row && (does === "insert" || model.tableRows.rowNamed(name))) {
            model.tableRows.put(name, row.values, row.cut);
        }
    }
    return !hasHidden && edits.every(({ name, does }) => does === "delete" || saved.has(name));
}

/** Returns a saved row. `row` contains its current values, if they are known. Null if the row can't be identified any more. */
function savedRow(model: TableModel, { key, isNew, isDeleted, values }: RowChange, row?: Saved["rows"][number]): SavedRow | null {
    if (isDeleted || (isNew && !row)) {
        return null;
    }
    const cut = new Map(row?.cut);
    const typed = (column: number): string | null => values.get(column) ?? null;
    const value = (column: number): string | null => {
        const shown = row ? row.values[column]! : typed(column);
        return cut.has(column) ? (begunCell(model.source, column, shown!, cut.get(column)!) ?? typed(column)) : shown;
    };
    const newKey = model.shape.key.map((column, at) => (row || values.has(column) ? value(column) : key[at]!));
    return { name: rowName(newKey), key: newKey, value };
}

interface Outcome {
    /** Whether everything was saved. */
    isDone: boolean;
    /** Whether the rows have to be read again to show the saved values. */
    isUnseen: boolean;
}

function takeOutcome(model: TableModel, edits: readonly RowEdit[], changes: TableModel["changes"]["rows"], saved: Saved): Outcome {
    const { conflicts, refused } = saved;
    conflictsOf.set(model, new Map(conflicts.map((conflict) => [conflict.name, conflict])));
    if (refused) {
        refusals.set(model, { ...refused, change: changes.get(refused.name) });
    }
    const done = refused ? edits.filter(({ name }) => refused.stays?.includes(name)) : edits;
    if (conflicts.length > 0 || done.length === 0) {
        return { isDone: false, isUnseen: false };
    }
    // If no rows have been read yet, the saved ones would look like the entire table.
    const isSeen = !model.hasBegun || putSaved(model, done, saved);
    const rows = new Map(saved.rows.map((row) => [row.name, row]));
    settleRows(model, changes, new Map(done.map(({ name }) => [name, savedRow(model, changes.get(name)!, rows.get(name))])));
    model.total = undefined;
    model.takeRows();
    tell(`${counted(done.length)} saved.`);
    return { isDone: !refused, isUnseen: !isSeen };
}

/** The changes of the latest save. Its response may have been lost, and the user may have changed the same rows since. */
const sentIn = new WeakMap<TableModel, TableModel["changes"]["rows"]>();

/** How long to wait until the id of a save is on disk (ms). A full disk must not prevent saving. */
const diskPatience = 3000;

/** Stores the id of a save with the unsaved changes, so that a reloaded window can ask for its outcome. */
async function keepSave(tab: string, model: TableModel, id: string): Promise<void> {
    model.tableRows.save = id;
    model.changed(0, 0);
    await Promise.race([tabTextSaved(tab), new Promise((resolve) => setTimeout(resolve, diskPatience))]);
}

/** Removes the id of a save whose outcome is known, after the remaining changes have been stored. */
async function forgetSave(tab: string, model: TableModel): Promise<void> {
    const id = model.tableRows.save!;
    model.tableRows.save = undefined;
    model.changed(0, 0);
    await tabTextSaved(tab);
    await tableRequests.forgetSave(id);
}

const endSave = (tab: string, model: TableModel): unknown => forgetSave(tab, model).catch(() => {});

/**
 * Asks for the outcome of a save whose response was lost, and removes the changes that were saved. `unclear` contains the new rows whose
 * outcome is unknown.
 */
async function findOut(tab: string, model: TableModel, signal?: AbortSignal): Promise<SaveOutcome> {
    // A reloaded window only knows the latest changes.
    const sent = sentIn.get(model) ?? model.changes.rows;
    const { save } = model.tableRows;
    const nothing = { saved: [], unclear: [] };
    const outcome = save === undefined ? nothing : await until(signal, tableRequests.outcome(tab, model.place, save));
    if (save === undefined || model.tableRows.save !== save || model.tableRows.isReplaced) {
        // Another request has already settled it, or the table has been opened again and asks for itself.
        return nothing;
    }
    const { saved, unclear } = outcome;
    if (saved.length > 0) {
        const rows = saved.flatMap((name) => (sent.has(name) ? [[name, savedRow(model, sent.get(name)!)] as const] : []));
        settleRows(model, sent, new Map(rows));
        model.changed();
        tell(`${counted(saved.length)} of ${model.place.name} had already been saved.`);
    }
    if (unclear.length === 0) {
        endSave(tab, model);
    }
    return outcome;
}

function unclearText({ length }: readonly string[]): string {
    const [were, they] = length === 1 ? ["was", "it is"] : ["were", "they are"];
    return `The connection was lost while ${counted(length, "new row")} ${were} being saved. It isn't known whether ${they} in the table.`;
}

/** Called for newly opened and refreshed tables, since the window or the connection may have been lost during their last save. */
export async function learnOutcome(tab: string, model: TableModel): Promise<void> {
    if (model.tableRows.save !== undefined && !isSaving(model)) {
        // If there is no response, the changes stay locked, and the next save asks again.
        const { unclear } = await findOut(tab, model).catch(() => ({ unclear: [] }));
        if (unclear.length > 0) {
            tell(`${unclearText(unclear)} Check the table before you save again.`, { failed: true });
        }
    }
}

/** Settles the outcome of the previous save, without which nothing else can be saved. Returns whether it is settled. */
async function settleSave(tab: string, model: TableModel): Promise<boolean> {
    const { rows } = model.changes;
    const { unclear } = (await model.work("Finding out what was saved", (signal) => findOut(tab, model, signal), "saves")) ?? {};
    if (model.changes.rows !== rows) {
        await model.refresh();
    }
    if (!unclear || unclear.length === 0) {
        return unclear !== undefined;
    }
    const isOne = unclear.length === 1;
    const choice = await ask({
        title: `Save ${counted(unclear.length, "new row")} again?`,
        text: `${unclearText(unclear)} Check the table first, since saving ${isOne ? "it" : "them"} again may create ${isOne ? "a duplicate" : "duplicates"}.`,
        stay: "Check first",
        choices: [
            { id: "drop", label: isOne ? "It's there: don't save it" : "They're there: don't save them" },
            { id: "save", label: isOne ? "It's missing: save it" : "They're missing: save them" },
        ],
    });
    if (choice === "drop") {
        settleRows(model, sentIn.get(model) ?? model.changes.rows, new Map(unclear.map((name) => [name, null])));
    }
    if (choice) {
        endSave(tab, model);
    }
    if (choice === "drop") {
        // Shows the rows that are in the table.
        await model.refresh();
    }
    return choice !== undefined;
}

async function saveOnce(tab: string, model: TableModel, send: () => TableModel["changes"]["rows"]): Promise<boolean> {
    if (model.tableRows.save !== undefined && !(await settleSave(tab, model))) {
        return false;
    }
    model.tableRows.isSaving = true;
    /** A message that is shown even if the user has cancelled the save. */
    let unknown: string | undefined;
    const outcome = await model.work(
        "Saving",
        async (signal, say) => {
            const changes = send();
            const edits = editsOf(model);
            if (edits.length === 0) {
                return { isDone: true, isUnseen: false };
            }
            const all = counted(edits.length);
            say(`Saving ${all}`);
            const id = crypto.randomUUID();
            sentIn.set(model, changes);
            refusals.delete(model);
            await keepSave(tab, model, id);
            signal.throwIfAborted();
            const saving = tableRequests
                .save(tab, model.place, edits, id)
                .onPart((done) => say(`Saving ${done.toLocaleString("en")} of ${all}`));
            try {
                // If the cancellation came too late, the changes have been saved and are treated as such.
                const taken = takeOutcome(model, edits, changes, await until(signal, saving));
                endSave(tab, model);
                return taken;
            } catch (error) {
                say("Finding out what was saved");
                const outcome = await findOut(tab, model, signal).catch(() => undefined);
                if (!outcome || outcome.unclear.length > 0) {
                    unknown = `${(error as Error).message} Save again to find out whether the changes are there.`;
                    throw error;
                }
                if (outcome.saved.length === 0) {
                    const [why] = (error as Error).message.split(" Nothing was saved.");
                    const known = outcome.isUnknown ? "Save again to find out whether the changes are there." : "Nothing was saved.";
                    throw new Error(`${why!.replace(/\.?$/, ".")} ${known}`, { cause: error });
                }
                return { isDone: outcome.saved.length === edits.length, isUnseen: true };
            }
        },
        "saves",
    );
    model.tableRows.isSaving = false;
    model.problem = unknown ?? model.problem;
    if (outcome?.isUnseen) {
        await model.refresh();
    }
    return outcome?.isDone === true;
}

/** Saves all changes, including the cell being edited. */
export const saveChanges = (tab: string, model: TableModel): Promise<boolean> => save(model, (send) => saveOnce(tab, model, send));

function settle(model: TableModel, name: string): void {
    conflictsOf.set(model, new Map([...conflictsIn(model)].filter(([other]) => other !== name)));
    model.takeRows();
}

/** Replaces the row's values with the current ones from the database. */
function takeTheirs(model: TableModel, conflict: Conflict): void {
    if (conflict.now) {
        model.tableRows.renew(conflict.name, conflict);
    } else {
        const gone = new Set([conflict.name]);
        model.withoutRows(gone, () => model.tableRows.remove(gone));
    }
}

/** Discards the user's change to a row and shows the row's current values. */
export function keepTheirs(model: TableModel, conflict: Conflict): void {
    if (!mayUndo(model)) {
        return;
    }
    model.changes.forget(conflict.name);
    takeTheirs(model, conflict);
    settle(model, conflict.name);
}

/** Keeps the user's change. The next save may overwrite what others have written. */
export function keepMine(model: TableModel, conflict: Conflict): void {
    const { name } = conflict;
    const [now, cut] = [byName(conflict.now ?? {}), byName(conflict.cut ?? {})];
    const change = model.changes.rows.get(name);
    if (change) {
        const before = new Map(
            [...change.before].map(([column, value]) => {
                const called = model.shape.columns[column]!.name;
                return [column, called in now ? (cut[called]?.whole ?? now[called]!) : value];
            }),
        );
        model.changes.rows = new Map(model.changes.rows).set(name, { ...change, before });
    }
    takeTheirs(model, conflict);
    settle(model, name);
}

/** Undoes all changes, with an option to restore them. */
export function undoAll(model: TableModel): void {
    const rows: ReadonlyMap<string, RowChange> = model.changes.rows;
    model.changes.clear();
    conflictsOf.delete(model);
    model.changed();
    tell(`${counted(rows.size, "change")} undone.`, {
        action: {
            label: rows.size === 1 ? "Restore it" : "Restore them",
            run() {
                model.changes.restore(new Map([...rows, ...model.changes.rows]));
                model.changed();
            },
        },
    });
}
