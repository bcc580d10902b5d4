/*
 * Starts, stops, continues and lists imports, and keeps a saved record of each. A run holds its
 * current state in `run.now`, which `save` changes, writes to the file and announces to the
 * watchers. `runImportAttempt` gets `save` for its progress, so a continued import begins at the
 * last saved `done`. The list for the window combines the saved records with the runs in memory.
 */
import { join } from "node:path";
import type { Handlers } from "../../../../desktop/requests.ts";
import { BackgroundRuns, endingOf } from "../../../backgroundRuns.ts";
import { explained } from "../../../files/problems.ts";
import { createSavedItems } from "../../../savedItems.ts";
import { Listeners, watchState } from "../../../watchState.ts";
import { serviceMessage } from "../../serviceErrors.ts";
import { createPatience } from "../../transfers/patience.ts";
import type { TableImport, TableRequests } from "../requests.ts";
import type { TablePort } from "../tablePort.ts";
import { tablesIo } from "./importFile.ts";
import { runImportAttempt } from "./job/importRun.ts";
import type { TablesIoPort } from "./tablesIoPort.ts";

type ImportRequests = Pick<TableRequests, "startImport" | "stopImport" | "goOnWithImport" | "forgetImport" | "watchImports">;

/** Runs imports, with or without a window. Their progress is saved, so that they can continue after a crash. */
export function createTableImports(tablesOf: (account: string) => TablePort, folder: string): Handlers<ImportRequests> {
    const saved = createSavedItems<TableImport>(join(folder, "tableImports.json"), "imports into tables");
    const runs = new BackgroundRuns<{ now: TableImport }>();
    const changed = new Listeners();

    async function carryOut(run: { now: TableImport }, signal: AbortSignal): Promise<void> {
        const { account, file } = run.now;
        const save = async (changes: Partial<TableImport>): Promise<void> => {
            run.now = { ...run.now, ...changes };
            await saved.save(run.now);
            changed.tell();
        };
        const patience = createPatience(signal, () => {
            // The reason for waiting changes in memory only. `watchImports` shows it because it
            // prefers `run.now` to the saved record.
            run.now = { ...run.now, why: patience.why() };
            changed.tell();
        });
        const tables = tablesIo(tablesOf(account));
        const io: TablesIoPort = {
            ...tables,
            // Only requests to the service are repeated. Errors from reading the file end the
            // attempt.
            write: (...given) => patience.repeat(() => tables.write(...given)),
            look: (...given) => patience.repeat(() => tables.look(...given)),
        };
        const attempt = async (): Promise<void> => {
            // Saves the record before the work begins. Without it, a new import wouldn't be in the
            // list and couldn't be continued after a crash.
            await save({});
            await explained(file, () => runImportAttempt(run.now, io, signal, save));
        };
        // If the import didn't finish, `kept` is dropped. A step may have written 500 of its 2000
        // entities without `done` having moved, and the next attempt would find these 500 and
        // count them as existing before the import.
        const ending = await endingOf(signal, attempt, serviceMessage);
        // If this can't be saved, the next start uses the last saved state.
        await save(ending.state === "done" ? ending : { why: undefined, ...ending, state: "stopped", kept: undefined }).catch(changed.tell);
    }

    function start(begun: TableImport): void {
        const run: { now: TableImport } = { now: { ...begun, state: "running", why: undefined } };
        runs.start(begun.id, run, (signal) => carryOut(run, signal));
    }

    return {
        startImport: (inputs) => start({ ...inputs, id: crypto.randomUUID(), state: "running" }),
        stopImport: (id) => runs.cancel(id),
        async goOnWithImport(id) {
            const one = (await saved.list()).find((other) => other.id === id);
            // A second run of the same import would write the same entities and overwrite the
            // progress of the first.
            if (one && !runs.isUnderWay(id)) {
                start(one);
            }
        },
        async forgetImport(id) {
            if (runs.forget(id)) {
                await saved.remove(id);
                changed.tell();
            }
        },
        watchImports: watchState(async () => {
            // Walks through the saved records, so a run appears here only once its first save has
            // succeeded.
            const all = await saved.list();
            // Imports that were running when the program ended are stopped now.
            return all.map((one) => runs.get(one.id)?.now ?? (one.state === "running" ? { ...one, state: "stopped" } : one));
        }, changed.add),
    };
}
