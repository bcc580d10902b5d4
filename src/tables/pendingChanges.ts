import { byName, type Conflict, type RowEdit, type Saved } from "../../backend/table-explorer/requests.ts";
import type { RowChange } from "../grid/rowChanges.ts";
import { ask } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { tabTextSaved } from "../stores/workspaceStore.ts";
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

/** So long a disk may take that must know of a save before the database does (ms). One that is full keeps nobody from saving. */
const diskPatience = 3000;

/** Keeps the id of a save with the waiting changes, so that a reloaded window can ask what became of it. */
async function keepSave(tab: string, model: TableModel, id: string): Promise<void> {
    model.tableRows.save = id;
    model.changed(0, 0);
    await Promise.race([tabTextSaved(tab), new Promise((resolve) => setTimeout(resolve, diskPatience))]);
}

/** What became of the save is known, and the changes are kept accordingly. */
async function forgetSave(tab: string, model: TableModel): Promise<void> {
    const id = model.tableRows.save!;
    model.tableRows.save = undefined;
    model.changed(0, 0);
    await tabTextSaved(tab);
    await tableRequests.forgetSave(id);
}

const endSave = (tab: string, model: TableModel): unknown => forgetSave(tab, model).catch(() => {});

/** Finds out what became of a save whose answer was lost. What is saved waits no more. Answers the new rows of which nobody knows. */
async function findOut(tab: string, model: TableModel, signal?: AbortSignal): Promise<string[]> {
    const { save } = model.tableRows;
    const { saved, unclear } =
        save === undefined ? { saved: [], unclear: [] } : await until(signal, tableRequests.outcome(tab, model.place, save));
    if (save === undefined || model.tableRows.save !== save) {
        // Another question was answered first.
        return [];
    }
    if (saved.length > 0) {
        const names = new Set(saved);
        model.changes.restore(new Map([...model.changes.rows].filter(([name]) => !names.has(name))));
        model.changed();
        tell(`${counted(saved.length)} of ${model.place.name} had been saved already.`);
    }
    if (unclear.length === 0) {
        endSave(tab, model);
    }
    return unclear;
}

function unclearText({ length }: readonly string[]): string {
    const [were, they] = length === 1 ? ["was", "it is"] : ["were", "they are"];
    return `The connection was lost while ${counted(length, "new row")} ${were} being saved. Nobody knows whether ${they} in the table.`;
}

/** For a newly opened or refreshed table: the window or the connection may have been lost during its last save. */
export async function learnOutcome(tab: string, model: TableModel): Promise<void> {
    if (model.tableRows.save !== undefined && !isSaving(model)) {
        // Without an answer the changes stay locked, and the next save asks again.
        const unclear = await findOut(tab, model).catch(() => []);
        if (unclear.length > 0) {
            tell(`${unclearText(unclear)} Look there before you save again.`, { failed: true });
        }
    }
}

/** Nothing else can be saved before it is known what became of the last save. Answers whether that is so. */
async function settleSave(tab: string, model: TableModel): Promise<boolean> {
    const { rows } = model.changes;
    const unclear = await model.work("Finding out what was saved", (signal) => findOut(tab, model, signal), "changes");
    if (model.changes.rows !== rows) {
        await model.refresh();
    }
    if (!unclear || unclear.length === 0) {
        return unclear !== undefined;
    }
    const isOne = unclear.length === 1;
    const choice = await ask({
        title: `Save ${counted(unclear.length, "new row")} again?`,
        text: `${unclearText(unclear)} Look for ${isOne ? "it" : "them"} first: what is saved again may be there twice.`,
        stay: "Look first",
        choices: [
            { id: "drop", label: isOne ? "It is there: don't save it" : "They are there: don't save them" },
            { id: "save", label: isOne ? "It is missing: save it" : "They are missing: save them" },
        ],
    });
    if (choice === "drop") {
        model.changes.restore(new Map([...model.changes.rows].filter(([name]) => !unclear.includes(name))));
    }
    if (choice) {
        endSave(tab, model);
    }
    return choice !== undefined;
}

async function saveOnce(tab: string, model: TableModel): Promise<boolean> {
    if (model.tableRows.save !== undefined && !(await settleSave(tab, model))) {
        return false;
    }
    model.tableRows.isSaving = true;
    /** Told also if the user has stopped the save. */
    let unknown: string | undefined;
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
            const id = crypto.randomUUID();
            await keepSave(tab, model, id);
            signal.throwIfAborted();
            const saving = tableRequests
                .save(tab, model.place, edits, id)
                .onPart((done) => say(`Saving ${done.toLocaleString("en")} of ${all}`));
            try {
                // Stopped too late it is saved all the same, and is taken for that.
                const taken = takeOutcome(model, edits, changes, await until(signal, saving));
                endSave(tab, model);
                return taken;
            } catch (error) {
                say("Finding out what was saved");
                const unclear = await findOut(tab, model, signal).catch(() => [...model.changes.rows.keys()]);
                if (unclear.length > 0) {
                    unknown = `${(error as Error).message} Save again to find out whether the changes are there.`;
                    throw error;
                }
                const left = edits.filter(({ name }) => model.changes.rows.has(name));
                if (left.length === edits.length) {
                    const [why] = (error as Error).message.split(" Nothing was saved.");
                    throw new Error(`${why!.replace(/\.?$/, ".")} Nothing was saved.`, { cause: error });
                }
                return { isDone: left.length === 0, isUnseen: true };
            }
        },
        "changes",
    );
    model.tableRows.isSaving = false;
    model.problem = unknown ?? model.problem;
    if (outcome?.isUnseen) {
        await model.refresh();
    }
    return outcome?.isDone === true;
}

/** Saves what waits, an open cell included. Asked again meanwhile it saves nothing twice. */
export function saveChanges(tab: string, model: TableModel): Promise<boolean> {
    model.finishEditing();
    const running = saving.get(model);
    const isIdle = model.changes.rows.size === 0 && model.tableRows.save === undefined && !model.works.has("changes");
    if (running || isIdle) {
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
