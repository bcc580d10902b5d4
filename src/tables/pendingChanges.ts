import { byName, type Conflict, type RowEdit, type Saved } from "../../backend/table-explorer/requests.ts";
import type { RowChange } from "../grid/rowChanges.ts";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { editOf } from "./keptChanges.ts";
import type { TableModel } from "./tableModel.ts";
import { tableRequests, until } from "./tableRequests.ts";

/** What somebody else did to rows that are to be changed here, by the rows' names. */
const conflictsOf = new WeakMap<TableModel, ReadonlyMap<string, Conflict>>();
const refusals = new WeakMap<TableModel, Saved["refused"] & { change: RowChange | undefined }>();
const none: ReadonlyMap<string, Conflict> = new Map();
const saving = new WeakMap<TableModel, Promise<boolean>>();

export const conflictsIn = (model: TableModel): ReadonlyMap<string, Conflict> => conflictsOf.get(model) ?? none;

/** The row that the database refused when the changes were saved last, and why, until the user has changed it again. */
export function refusedIn(model: TableModel): Saved["refused"] {
    const refused = refusals.get(model);
    return refused && model.changes.rows.get(refused.name) === refused.change ? refused : undefined;
}

export const isSaving = (model: TableModel): boolean => saving.has(model);

export const editsOf = (model: TableModel, rows: Iterable<[string, RowChange]> = model.changes.rows): RowEdit[] =>
    Array.from(rows, ([name, change]) => {
        const seen = change.isDeleted ? model.tableRows.rowNamed(name) : undefined;
        return { ...editOf(model, name, change), ...(seen && { seen }) };
    });

/** Puts the rows as the database has them now in their places. Answers whether all of them are known. */
function putSaved(model: TableModel, edits: readonly RowEdit[], { rows }: Saved): boolean {
    const saved = new Map(rows.map((row) => [row.name, row]));
    model.tableRows.remove(new Set(edits.filter(({ does }) => does === "delete").map(({ name }) => name)));
    for (const { name, does } of edits) {
        const row = saved.get(name);
        // One that was changed where no filter shows it stays out of sight.
        if (row && (does === "insert" || model.tableRows.rowNamed(name))) {
            model.tableRows.put(name, row.values, row.cut);
        }
    }
    return edits.every(({ name, does }) => does === "delete" || saved.has(name));
}

interface Outcome {
    /** Whether nothing of what was to be saved still waits. */
    isDone: boolean;
    /** Whether the rows have to be read again to show what was saved. */
    isUnseen: boolean;
}

function takeOutcome(model: TableModel, edits: readonly RowEdit[], changes: TableModel["changes"]["rows"], saved: Saved): Outcome {
    const { conflicts, refused } = saved;
    conflictsOf.set(model, new Map(conflicts.map((conflict) => [conflict.name, conflict])));
    refusals.delete(model);
    if (refused) {
        refusals.set(model, { ...refused, change: changes.get(refused.name) });
    }
    const done = refused ? edits.filter(({ name }) => refused.stays?.includes(name)) : edits;
    if (conflicts.length > 0 || done.length === 0) {
        return { isDone: false, isUnseen: false };
    }
    // Where no rows were wanted yet, these alone would pass for all.
    const isSeen = !model.hasBegun || putSaved(model, done, saved);
    // Rows that were added or marked while it was being saved still wait.
    const names = new Set(done.map(({ name }) => name));
    model.changes.restore(new Map([...model.changes.rows].filter(([name, change]) => !names.has(name) || changes.get(name) !== change)));
    model.total = undefined;
    model.takeRows();
    tell(`${counted(done.length)} saved.`);
    return { isDone: !refused, isUnseen: !isSeen };
}

async function saveOnce(tab: string, model: TableModel): Promise<boolean> {
    model.tableRows.isSaving = true;
    const outcome = await model.work(
        "Saving",
        async (signal, say) => {
            const changes = model.changes.rows;
            const edits = editsOf(model);
            if (edits.length === 0) {
                return { isDone: true, isUnseen: false };
            }
            const all = counted(edits.length);
            say(`Saving ${all}`);
            const saving = tableRequests
                .save(tab, model.place, edits)
                .onPart((done) => say(`Saving ${done.toLocaleString("en")} of ${all}`));
            // Stopped too late it is saved all the same, and is taken for that.
            return takeOutcome(model, edits, changes, await until(signal, saving));
        },
        "changes",
    );
    model.tableRows.isSaving = false;
    if (outcome?.isUnseen) {
        await model.refresh();
    }
    return outcome?.isDone === true;
}

/** Saves what waits, an open cell included. Asked again meanwhile it saves nothing twice. */
export function saveChanges(tab: string, model: TableModel): Promise<boolean> {
    model.finishEditing();
    const running = saving.get(model);
    if (running || (model.changes.rows.size === 0 && !model.works.has("changes"))) {
        return running ?? Promise.resolve(true);
    }
    const run = saveOnce(tab, model).finally(() => {
        saving.delete(model);
        model.changed(0, 0);
    });
    saving.set(model, run);
    return run;
}

function settle(model: TableModel, name: string): void {
    conflictsOf.set(model, new Map([...conflictsIn(model)].filter(([other]) => other !== name)));
    model.takeRows();
}

/** The values that the row has now, in the place of those that were read. */
function takeTheirs(model: TableModel, conflict: Conflict): void {
    if (conflict.now) {
        model.tableRows.renew(conflict.name, conflict);
    } else {
        model.tableRows.remove(new Set([conflict.name]));
    }
}

/** Gives up the own change of a row, and shows what the row is now. */
export function keepTheirs(model: TableModel, conflict: Conflict): void {
    model.changes.forget(conflict.name);
    takeTheirs(model, conflict);
    settle(model, conflict.name);
}

/** The own change stays, and may now take the place of what somebody else has written. */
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

/** Takes all changes back, and offers the way back from that. */
export function undoAll(model: TableModel): void {
    const rows: ReadonlyMap<string, RowChange> = model.changes.rows;
    model.changes.clear();
    conflictsOf.delete(model);
    model.changed();
    tell(`${counted(rows.size, "change")} taken back.`, {
        action: {
            label: rows.size === 1 ? "Bring it back" : "Bring them back",
            run() {
                model.changes.restore(new Map([...rows, ...model.changes.rows]));
                model.changed();
            },
        },
    });
}
