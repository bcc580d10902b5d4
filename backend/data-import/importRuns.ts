/*
 * Holds the state of imports while jobs do the reading and writing, and tells watchers about it.
 * `start` records a run and hands `carryOut` to `BackgroundRuns`; from then on, progress,
 * cancelling and the ending all pass through `change`, which replaces `run.now` and tells the
 * listeners. The left-out rows are collected twice per run: a short list for display, and a larger
 * map of reasons that `saveLeftOut` needs later.
 */
import type { Handlers } from "../../desktop/requests.ts";
import { BackgroundRuns, endingOf } from "../backgroundRuns.ts";
import type { Target } from "../connections/savedConnection.ts";
import { wholePath } from "../files/folders.ts";
import { doJob } from "../processes/job.ts";
import type { Processes } from "../processes/processes.ts";
import { inDatabase } from "../sessions/ownedSession.ts";
import { Listeners, watchChanges } from "../watchState.ts";
import type { ImportOptions, ImportOutcome, ImportProgress, LeftOutRow } from "./importTypes.ts";
import type { DataImportRequests, ImportChange, ImportRun } from "./requests.ts";

/** The longest list of left-out rows that anyone would read, and the most that anyone would correct. */
const mostListed = 1000;
/**
 * Limits `reasons`, whereas `mostListed` limits `listed`. The count in `now.leftOut` has no limit,
 * so it can be higher than both.
 */
const mostKept = 100_000;
/** Rolling back a large import takes the server a while (in milliseconds). */
const longestUndo = 10 * 60_000;
/** When the program ends, it can't wait that long. */
const longestAtEnd = 3000;

interface Run {
    now: ImportRun;
    listed: LeftOutRow[];
    /** The reason why each row was left out, by its line. */
    reasons: Map<number, string>;
}

/**
 * What `createImportRuns` needs from its caller. `targetOf` is asked anew for each import, so the
 * run itself holds only the place, not the connection's details.
 */
interface Surroundings {
    processes: Processes;
    targetOf: (connection: string) => Promise<Target>;
    /** Called when the structure of the database has changed. */
    restructured: (connection: string, database: string | undefined) => void;
}

export interface ImportRuns {
    handlers: Pick<Handlers<DataImportRequests>, "start" | "watch" | "cancel" | "saveLeftOut" | "forget">;
    end(): Promise<void>;
}

/** Imports that are running or have run since the program started. An import continues whether or not a window shows it. */
export function createImportRuns({ processes, targetOf, restructured }: Surroundings): ImportRuns {
    const runs = new BackgroundRuns<Run>();
    const changes = new Listeners<[ImportChange]>();

    function change(id: string, run: Run, changed: Partial<ImportRun>, leftOut: readonly LeftOutRow[] = []): void {
        // A new object replaces the old one, so a state that was already told doesn't change
        // afterwards. `ms` comes last and is measured anew with each change.
        run.now = { ...run.now, ...changed, ms: Date.now() - run.now.started };
        // Must be read before the push: it tells watchers where `listed` continues their own list.
        // With 990 rows listed and 25 new ones, `from` is 990 and only 10 are sent; from 1000 on,
        // `listed` is empty.
        const from = run.listed.length;
        const listed = leftOut.slice(0, mostListed - from);
        run.listed.push(...listed);
        for (const { line, column, why } of leftOut.slice(0, mostKept - run.reasons.size)) {
            run.reasons.set(line, column === undefined ? why : `${column}: ${why}`);
        }
        changes.tell({ id, run: run.now, from, listed });
    }

    async function carryOut(id: string, run: Run, options: ImportOptions, signal: AbortSignal): Promise<void> {
        const { place, plan } = run.now;
        const { connection, database, schema, table, isNew } = place;
        // The job reports only the rows left out since its last report, so their number is added
        // to the total here. The rows themselves go to `change` separately.
        const progress = ({ leftOut, ...told }: ImportProgress): void =>
            change(id, run, { ...told, leftOut: run.now.leftOut + leftOut.length }, leftOut);
        let hasBegun = false;
        const ending = await endingOf(signal, async (): Promise<ImportOutcome> => {
            const target = await targetOf(connection);
            if (target.connection.readOnly) {
                throw new Error(`${target.connection.name} is a read-only connection.`);
            }
            // Finding the target may take a while. If the import is cancelled meanwhile, it ends
            // here with `hasBegun` still false, so the run says that nothing was imported.
            signal.throwIfAborted();
            hasBegun = true;
            const order = { target: { target: inDatabase(target, database), schema, table, isNew }, plan, options };
            return doJob(processes, "import", order, signal, progress, longestUndo);
        });
        // A sentence from the job's own progress takes precedence. The default counts only if none
        // came, and is cautious once the job was started, since rows may have been written before
        // it ended.
        const { remains = hasBegun ? `Check ${table} before you import again: some rows may already be in it.` : "Nothing was imported." } =
            run.now;
        change(id, run, { ...ending, ...(ending.state !== "done" && { remains }) });
        // Applies to each ending, not just "done", because a new table may have been created, or
        // dropped again, by then.
        if (isNew) {
            restructured(connection, database);
        }
    }

    return {
        handlers: {
            start(id, place, plan, options, expected) {
                // A repeated request for an import that is under way changes nothing. An id whose
                // run has ended can be used again and begins with empty lists.
                if (runs.isUnderWay(id)) {
                    return;
                }
                const now: ImportRun = {
                    place,
                    plan,
                    state: "running",
                    written: 0,
                    ...expected,
                    leftOut: 0,
                    isLasting: false,
                    started: Date.now(),
                    ms: 0,
                    notes: [],
                };
                const run: Run = { now, listed: [], reasons: new Map() };
                // Tells watchers about the run before the work begins, so that they know it when
                // the first progress arrives.
                change(id, run, {});
                runs.start(id, run, (signal) => carryOut(id, run, options, signal));
            },
            watch: watchChanges(() => runs.all().map(([id, { now, listed }]) => ({ id, run: now, from: 0, listed })), changes),
            cancel(id) {
                const run = runs.get(id);
                // Only a running import can be cancelled, so a second request does nothing.
                // "cancelling" is told first; the final state follows from `carryOut` once the
                // work has ended.
                if (run?.now.state === "running") {
                    change(id, run, { state: "cancelling" });
                    runs.cancel(id);
                }
            },
            saveLeftOut: {
                async lasting({ signal }, id, typed) {
                    const run = runs.get(id);
                    if (!run) {
                        throw new Error("This import is no longer available. Import the file again to see which rows are left out.");
                    }
                    const file = wholePath(typed);
                    const { reasons, now } = run;
                    await doJob(processes, "importLeftOut", { plan: now.plan, reasons, file }, signal);
                    // The number of reasons kept, which is at most `mostKept` even if more rows
                    // were left out.
                    return reasons.size;
                },
            },
            forget: (id) => void runs.forget(id),
        },
        end: () => runs.end(longestAtEnd),
    };
}
