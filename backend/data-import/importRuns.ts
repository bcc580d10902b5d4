import type { Handlers } from "../../desktop/requests.ts";
import type { Target } from "../connections/savedConnection.ts";
import { wholePath } from "../files/folders.ts";
import { doJob } from "../processes/job.ts";
import type { Processes } from "../processes/processes.ts";
import type { FilePlan, ImportOptions, ImportOutcome, ImportProgress, LeftOutRow } from "./importTypes.ts";
import type { DataImportRequests, ImportChange, ImportPlace, ImportRun } from "./requests.ts";

/** Of the rows that were left out nobody reads more, and nobody mends more. */
const mostListed = 1000;
const mostKept = 100_000;
/** Taking back what a server has of a large import takes a while (ms). */
const longestUndo = 10 * 60_000;
/** The program's own end can't wait so long. */
const longestAtEnd = 3000;

interface Run {
    now: ImportRun;
    listed: LeftOutRow[];
    /** Why each row was left out, by its line. */
    reasons: Map<number, string>;
    cancelled: AbortController;
    ended: Promise<void>;
}

const isUnderWay = (run: Run | undefined): boolean => run?.now.state === "running" || run?.now.state === "cancelling";

interface Surroundings {
    processes: Processes;
    targetOf: (connection: string) => Promise<Target>;
    /** The database has another structure now. */
    restructured: (connection: string, database: string | undefined) => void;
}

export interface ImportRuns {
    handlers: Pick<Handlers<DataImportRequests>, "start" | "watch" | "cancel" | "saveLeftOut" | "forget">;
    end(): Promise<void>;
}

/** Imports that run, or have run since the program's start. Each goes on whether a window shows it or not. */
export function createImportRuns({ processes, targetOf, restructured }: Surroundings): ImportRuns {
    const runs = new Map<string, Run>();
    const watchers = new Set<(change: ImportChange) => void>();

    function change(id: string, run: Run, changes: Partial<ImportRun>, leftOut: readonly LeftOutRow[] = []): void {
        run.now = { ...run.now, ...changes, ms: Date.now() - run.now.started };
        const from = run.listed.length;
        const listed = leftOut.slice(0, mostListed - from);
        run.listed.push(...listed);
        for (const { line, column, why } of leftOut.slice(0, mostKept - run.reasons.size)) {
            run.reasons.set(line, column === undefined ? why : `${column}: ${why}`);
        }
        watchers.forEach((watcher) => watcher({ id, run: run.now, from, listed }));
    }

    async function carryOut(id: string, run: Run, place: ImportPlace, plan: FilePlan, options: ImportOptions): Promise<void> {
        const { connection, database, schema, table, isNew } = place;
        const { signal } = run.cancelled;
        try {
            const target = await targetOf(connection);
            if (target.connection.readOnly) {
                throw new Error(`${target.connection.name} is a connection that only reads.`);
            }
            const inDatabase = database === undefined ? target : { ...target, connection: { ...target.connection, database } };
            const order = { target: { target: inDatabase, schema, table, isNew }, plan, options };
            const progress = ({ written, leftOut }: ImportProgress): void =>
                change(id, run, { written, leftOut: run.now.leftOut + leftOut.length }, leftOut);
            const { written, leftOut, notes }: ImportOutcome = await doJob(processes, "import", order, signal, progress, longestUndo);
            change(id, run, { state: "done", written, leftOut, notes });
        } catch (error) {
            change(id, run, signal.aborted ? { state: "cancelled", written: 0 } : { state: "failed", why: (error as Error).message });
        }
        if (isNew) {
            restructured(connection, database);
        }
    }

    return {
        handlers: {
            start(id, place, plan, options, expected) {
                if (isUnderWay(runs.get(id))) {
                    return;
                }
                const now: ImportRun = {
                    place,
                    plan,
                    state: "running",
                    written: 0,
                    ...expected,
                    leftOut: 0,
                    started: Date.now(),
                    ms: 0,
                    notes: [],
                };
                const run: Run = { now, listed: [], reasons: new Map(), cancelled: new AbortController(), ended: Promise.resolve() };
                runs.set(id, run);
                change(id, run, {});
                run.ended = carryOut(id, run, place, plan, options);
            },
            watch: {
                async lasting({ signal, send }) {
                    runs.forEach(({ now, listed }, id) => void send({ id, run: now, from: 0, listed }));
                    const watcher = (change: ImportChange): void => void send(change);
                    watchers.add(watcher);
                    await new Promise((resolve) => {
                        signal.addEventListener("abort", resolve);
                    });
                    watchers.delete(watcher);
                },
            },
            cancel(id) {
                const run = runs.get(id);
                if (run?.now.state === "running") {
                    change(id, run, { state: "cancelling" });
                    run.cancelled.abort();
                }
            },
            saveLeftOut: {
                async lasting({ signal }, id, typed) {
                    const run = runs.get(id);
                    if (!run) {
                        throw new Error("This import isn't known any more. Import the file again to see what is left out.");
                    }
                    const file = wholePath(typed);
                    const { reasons } = run;
                    const { file: source, form } = run.now.plan;
                    await doJob(processes, "importLeftOut", { source, form, reasons, file }, signal);
                    return reasons.size;
                },
            },
            forget(id) {
                if (!isUnderWay(runs.get(id))) {
                    runs.delete(id);
                }
            },
        },
        async end() {
            const all = [...runs.values()];
            all.forEach(({ cancelled }) => cancelled.abort());
            const patience = new Promise<void>((resolve) => {
                setTimeout(resolve, longestAtEnd).unref();
            });
            await Promise.race([Promise.all(all.map(({ ended }) => ended)), patience]);
        },
    };
}
