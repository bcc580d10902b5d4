/*
 * Keeps the imports that run or have ended, by the id of their tab, and starts, reports and
 * forgets them. startImport sends the request, and the progress comes back through followImports,
 * which hands each change to take. There the map in useRuns is replaced, an ended import is noted
 * in its tab, and the step from under way to ended is reported. The runs are kept apart from the
 * tabs, so an import can outlast its tab. Callers should start one only if whyNotNow returns
 * undefined, because startImport relies on a connection and a file that has been read.
 */
import { create } from "zustand";
import type { LeftOutRow } from "../../backend/data-import/importTypes.ts";
import type { ImportChange, ImportRun } from "../../backend/data-import/requests.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { writeDownload } from "../files/fileRequests.ts";
import { nameOfPath } from "../files/paths.ts";
import { databaseOf } from "../metaInfo/metaInfoStore.ts";
import { ask } from "../pieces/questions.tsx";
import { tell } from "../pieces/toasts.tsx";
import { counted } from "../pieces/shownTimes.ts";
import { onTabClosed, setTabState, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { modelInFront, refreshTable } from "../tables/openTables.ts";
import { restoreTableState } from "../tables/tableState.ts";
import { openTableTab } from "../tables/openTableTab.ts";
import { draftOf, isPlanned } from "./importDrafts.ts";
import { filePlan, rowPlaces } from "./importPlan.ts";
import { importProblem, openColumn, openNumberColumn } from "./importProblems.ts";
import { importRequests } from "./importRequests.ts";
import { restoreImport, type ImportState } from "./importState.ts";
import { newTableName, schemaOf } from "./importTarget.ts";

/** An import and the first rows that it left out. */
export interface ShownRun {
    run: ImportRun;
    listed: readonly LeftOutRow[];
}

/**
 * Changes put a new map in place of the old one, since zustand compares references to find out who
 * has to render again.
 */
const useRuns = create<{ runs: ReadonlyMap<string, ShownRun> }>(() => ({ runs: new Map() }));

/**
 * A snapshot for code outside of rendering. Components need useImportRun, which renders them again
 * after a change.
 */
export const runOf = (tab: string): ShownRun | undefined => useRuns.getState().runs.get(tab);
export const useImportRun = (tab: string): ShownRun | undefined => useRuns(({ runs }) => runs.get(tab));

/**
 * An import that is being cancelled still counts, so its tab keeps it until the final state
 * arrives.
 */
export const isUnderWay = ({ run }: ShownRun): boolean => run.state === "running" || run.state === "cancelling";

/** Shows the table that received the rows. */
export function showRows({ place }: ImportRun): void {
    const connection = connectionOf(place.connection);
    if (connection) {
        // Read before the table is opened, so the list holds just the tabs that were there
        // already. If the tab in front afterwards is among them, it was reused and may need fresh
        // rows. A newly opened one isn't found and isn't refreshed.
        const { tabs } = useWorkspaceStore.getState();
        openTableTab({ connection, database: place.database }, { schema: place.schema, name: place.table });
        const { activeId } = useWorkspaceStore.getState();
        const shown = tabs.find(({ id }) => id === activeId);
        const state = shown && restoreTableState(shown.state);
        if (state && modelInFront(shown.id, state)) {
            // The tab still shows the table as it was before the import.
            void refreshTable(shown.id, state);
        }
    }
}

/** Reports the end of an import unless its tab is in front. */
function tellEnd(id: string, run: ImportRun): void {
    if (useWorkspaceStore.getState().activeId === id) {
        return;
    }
    const { table } = run.place;
    // An end that is neither "failed" nor "done" brings no message.
    if (run.state === "failed") {
        tell(`The import into ${table} failed: ${run.why}`, { failed: true });
    } else if (run.state === "done") {
        const leftOut = run.leftOut > 0 ? `, ${run.leftOut.toLocaleString("en")} left out` : "";
        tell(`${counted(run.written)} imported into ${table}${leftOut}.`, {
            action: { label: "Show them", run: () => showRows(run) },
        });
    }
}

/** Stores with the tab that its file has been imported, so that nobody imports it twice by mistake. */
function keepLast(id: string, { place, written, started }: ImportRun): void {
    const tab = useWorkspaceStore.getState().getTab(id);
    const state = tab && restoreImport(tab.state);
    // The start time identifies the import. take calls this for each change of an ended run, and
    // the comparison keeps the tab's state from being written again. An import without rows leaves
    // the earlier entry in place.
    if (state && written > 0 && state.last?.at !== started) {
        setTabState(id, { ...state, last: { table: place.table, rows: written, at: started } } satisfies ImportState);
    }
}

function take({ id, run, from, listed }: ImportChange): void {
    const before = runOf(id);
    const known = before?.listed ?? [];
    // `from` is the position at which the new rows begin. With 3 known rows, `from` 2 and 2 new
    // rows, the first 2 are kept and the result has 4. If nothing is new, the same array is used
    // again.
    const all = listed.length === 0 && known.length === from ? known : [...known.slice(0, from), ...listed];
    useRuns.setState(({ runs }) => ({ runs: new Map(runs).set(id, { run, listed: all }) }));
    if (!isUnderWay({ run, listed })) {
        keepLast(id, run);
    }
    // Reported only if this window saw the import under way. A run that had already ended when it
    // first arrived is stored without a message.
    if (before && isUnderWay(before) && !isUnderWay({ run, listed })) {
        tellEnd(id, run);
        forgetClosed(id);
    }
}

/** Forgets an ended import once its tab is closed. */
function forgetClosed(id: string): void {
    const shown = runOf(id);
    // A running import stays although its tab is closed. take comes back here when it ends.
    if (shown && !isUnderWay(shown) && !useWorkspaceStore.getState().getTab(id)) {
        void forgetRun(id);
    }
}

/** Forgets an import, so that its tab shows the earlier settings again. */
export async function forgetRun(id: string): Promise<void> {
    // Removed here before the back end answers, so the tab shows its settings at once.
    useRuns.setState(({ runs }) => ({ runs: new Map([...runs].filter(([other]) => other !== id)) }));
    await importRequests.forget(id);
}

/** Saves the left-out rows in the user's downloads folder, so that they can be corrected and imported. */
export async function saveLeftOut(id: string, { plan, leftOut }: ImportRun): Promise<void> {
    try {
        // The last ending is cut off, so "orders.csv" is saved under the name "orders, left out".
        await writeDownload(`${nameOfPath(plan.file).replace(/\.[^.]+$/, "")}, left out`, "csv", async (file) => {
            const count = await importRequests.saveLeftOut(id, file);
            // Fewer rows may be saved than were left out. With 5,000 left out and 1,000 saved, the
            // message begins with "The first".
            tell(`${count < leftOut ? "The first " : ""}${counted(count)} in ${file}`, {
                action: { label: "Copy the path", run: () => void navigator.clipboard.writeText(file) },
            });
        });
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}

export const areImportsUnderWay = (): boolean => [...useRuns.getState().runs.values()].some(isUnderWay);

/** Asks before the program ends while an import is running. */
export async function mayImportsEnd(): Promise<boolean> {
    const running = [...useRuns.getState().runs.values()].filter(isUnderWay);
    const [first] = running;
    if (!first) {
        return true;
    }
    const { written, place, isLasting } = first.run;
    const choice = await ask({
        title: running.length === 1 ? `Stop the import into ${place.table}?` : `Stop ${running.length} imports?`,
        text: `${counted(written)} ${written === 1 ? "is" : "are"} in ${place.table} and would ${isLasting ? "stay there" : "be removed"}.`,
        stay: "Keep importing",
        choices: [{ id: "stop", label: isLasting ? "Stop" : "Stop and remove the rows" }],
    });
    // Any answer other than "stop" counts as a no.
    return choice === "stop";
}

/** Called when the window opens, since an import continues without its tab. */
export function followImports(): void {
    // One watch serves all the tabs, since a change carries the id of the tab it belongs to.
    importRequests
        .watch()
        .onPart(take)
        // The request ends only when the back end does, and the window reports that itself.
        .catch(() => {});
}

// Relies on the tab being gone from the store by now, because forgetClosed passes over ids that it
// still finds there.
onTabClosed(({ id }) => forgetClosed(id));

/** Returns why the import can't start, as the button's hint. */
export function whyNotNow(tab: string, state: ImportState): string | undefined {
    const draft = draftOf(tab);
    const { checked, isChecked, isWhole } = draft;
    const connection = connectionOf(state.connection);
    const open = openColumn(draft);
    const openNumber = openNumberColumn(draft)?.guess.openNumber;
    // The first check that applies gives the hint. The connection has to come first, since later
    // checks read its properties.
    if (!connection) {
        return "First choose where the rows go";
    }
    if (connection.readOnly) {
        return `${connection.name} is a read-only connection`;
    }
    if (!isWhole) {
        return "The file is still being read";
    }
    if (!isPlanned(draft, state)) {
        return "The columns are still being matched";
    }
    if (open) {
        // Cuts off a time, so "03/04/2026 10:00" is shown as "03/04/2026".
        return `First choose which day ${open.guess.openDate!.split(/[T ,]/)[0]} means`;
    }
    if (openNumber !== undefined) {
        return `First choose how much ${openNumber} is`;
    }
    if (draft.seen?.joinedLines) {
        return "First choose whether some lines are one row";
    }
    // A count of 0 means something only after the check has finished. Before that, fitting rows
    // may still turn up.
    if (isChecked && checked!.fitting === 0) {
        return "There are no rows that fit";
    }
    const [first] = checked?.listed ?? [];
    // One listed row is enough here, even if the rest of the file hasn't been checked yet.
    if (state.stopsAtBadRow && first) {
        return `It would stop at ${rowPlaces[draft.seen!.form.kind].toLowerCase()} ${first.line.toLocaleString("en")}`;
    }
    // The hint carries no final period, so the one that ends the sentence is removed.
    return importProblem(state, draft, newTableName(state, connection.engine))?.what.replace(/\.$/, "");
}

export async function startImport(tab: string, state: ImportState): Promise<void> {
    const { seen, columns, checked, isChecked } = draftOf(tab);
    const connection = connectionOf(state.connection)!;
    const isNew = state.table === undefined;
    const { names } = databaseOf(connection.id, state.database);
    const place = {
        connection: connection.id,
        database: state.database,
        schema: schemaOf(state, connection, names),
        table: state.table ?? newTableName(state, connection.engine).trim(),
        isNew,
    };
    const options = { stopsAtBadRow: state.stopsAtBadRow === true };
    try {
        // Until the check is complete, all rows are expected to fit: 1,000 rows give 1,000. Once
        // it has found 990 fitting ones, 990 is sent instead.
        const expected = { rows: seen!.rows, fitting: isChecked ? checked!.fitting : seen!.rows };
        await importRequests.start(tab, place, filePlan(state.file, seen!, columns), options, expected);
    } catch (error) {
        tell((error as Error).message, { failed: true });
    }
}
