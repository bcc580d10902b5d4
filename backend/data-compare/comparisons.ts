/*
 * Keeps one data comparison per tab and later turns its ticked rows into scripts or changes. A
 * comparison runs as a "dataCompare" job that writes a file of differences for each pair. As the
 * job reports finished pairs, their files are added to the result store and their outcomes noted.
 * The script requests and the run request all start a "dataChanges" job from those notes, so they
 * need an earlier comparison of the same tab. Forgetting a tab, or comparing in it again, drops
 * the notes and the results.
 */
import { basename } from "node:path";
import type { EngineId } from "../../language/engines.ts";
import type { Handlers } from "../../desktop/requests.ts";
import { checkPlace, placeOf, type Target } from "../connections/savedConnection.ts";
import { wholePath } from "../files/folders.ts";
import { doJob } from "../processes/job.ts";
import type { MetaInfoStore } from "../metaInfo/metaInfoStore.ts";
import type { Processes } from "../processes/processes.ts";
import { removeDatabaseFile } from "../result-cache/removeDatabaseFile.ts";
import type { ResultStore } from "../result-cache/resultStore.ts";
import type { ResultColumn } from "../sessions/engineSession.ts";
import { inDatabase } from "../sessions/ownedSession.ts";
import type { Sessions } from "../sessions/sessions.ts";
import type { ChangesOrder, TableChanges } from "./changesTask.ts";
import {
    takenCount,
    type ComparedColumn,
    type ComparedPair,
    type ComparedRows,
    type ComparePlace,
    type ShownScript,
    type TakenRows,
} from "./compareTypes.ts";
import { describeRows } from "./describeRows.ts";
import type { DataCompareRequests } from "./requests.ts";
import type { ChangeNews, ChangesMade } from "./runChanges.ts";

/** The time that servers have to stop, and to roll back changes, in milliseconds. SQLite can't be stopped while it sorts. */
const longestStop = 2000;
const longestUndo = 60_000;
/** Up to this many tables are read from the catalog again. For more, the known structure is good enough. */
const mostAsked = 4;
/** Nobody reads more statements than this in the panel. */
const mostShown = 300;

interface Comparison {
    target: ComparePlace;
    /** Where the target's connection led at the time of the comparison. */
    place: string;
    /** The engine of the source. */
    engine: EngineId;
    /**
     * A pair's number is its index here. The same number finds its outcome, its file and its
     * ticked rows.
     */
    pairs: ComparedPair[];
    /** The pairs that have been compared, by their numbers. */
    outcomes: Map<number, ComparedRows>;
    /**
     * Base names under which the finished files were added to the result store, so that `forget`
     * can remove them.
     */
    results: string[];
}

interface Surroundings {
    processes: Processes;
    results: ResultStore;
    open: Sessions["open"];
    targetOf: (connection: string) => Promise<Target>;
    metaInfo: Pick<MetaInfoStore, "objects">;
}

/** The columns in the file of a result. */
const resultColumns = (columns: readonly ComparedColumn[]): ResultColumn[] => [
    { name: "change", type: "text", kind: "text" },
    { name: "number", type: "integer", kind: "integer" },
    { name: "differing", type: "text", kind: "text" },
    ...columns.map(({ target, source }) => ({ ...source, name: target.name })),
    ...columns.map(({ target }) => target),
];

/** Keeps the comparisons of the windows' tabs, and writes and runs their scripts. */
export function createComparisons({ processes, results, open, targetOf, metaInfo }: Surroundings): Handlers<DataCompareRequests> {
    // By tab. A report belongs to a comparison only while that same object is still stored here.
    const comparisons = new Map<string, Comparison>();
    // Rises with each comparison, so file names don't repeat: the first pair of the second
    // comparison gets `compared-2-0`. Late work of an older comparison therefore can't touch the
    // files of a newer one.
    let number = 0;

    // Drops the entry before waiting for the removal, so that reports which arrive meanwhile are
    // already ignored. For an unknown tab, there is nothing to remove.
    async function forget(tab: string): Promise<void> {
        const known = comparisons.get(tab);
        comparisons.delete(tab);
        await results.remove(known?.results ?? []);
    }

    const placed = async ({ connection, database }: ComparePlace): Promise<Target> => inDatabase(await targetOf(connection), database);

    // The common path of the three script requests and of `run`. The job's answer is only cast to
    // `Answer`, so each caller must name the type that fits its `does`.
    async function change<Answer>(
        tab: string,
        taken: readonly TakenRows[],
        does: ChangesOrder["does"],
        signal: AbortSignal,
        onPart?: (news: ChangeNews) => void,
    ): Promise<Answer> {
        const comparison = comparisons.get(tab);
        if (!comparison) {
            throw new Error("This comparison is no longer available. Compare again.");
        }
        const target = await placed(comparison.target);
        // The differences describe the rows of the noted place. The connection may have been
        // edited since, so it is checked before a job starts.
        checkPlace(target.connection, comparison.place, "Compare again.");
        // Only running is refused. Scripts for a read-only connection can still be shown or
        // written to a file.
        if (does === "run" && target.connection.readOnly) {
            throw new Error(`${target.connection.name} is a read-only connection.`);
        }
        // Goes through the pairs in the order in which they finished, since a Map keeps the order
        // of insertion. Pairs that failed have no outcome and don't appear.
        const tables = [...comparison.outcomes].flatMap(
            ([pair, { columns, losses, file, changed, missing, extra, repeatedInTarget }]): TableChanges[] => {
                const { target: table } = comparison.pairs[pair]!;
                const counts = { changed, missing, extra };
                // Tables without ticked rows are left out, since the catalog is queried about each table.
                const isTaken = (["changed", "missing", "extra"] as const).some((kind) => takenCount(taken[pair]![kind], counts[kind]) > 0);
                // A query as the target has no table that could be changed, so it is left out even
                // if rows are ticked.
                return "query" in table || !isTaken
                    ? []
                    : [{ table, columns, losses, file, counts, isRepeating: repeatedInTarget > 0, taken: taken[pair]! }];
            },
        );
        return (await doJob(
            processes,
            "dataChanges",
            { target, source: comparison.engine, tables, does },
            signal,
            onPart,
            does === "run" ? longestUndo : longestStop,
        )) as Answer;
    }

    return {
        describe: {
            async lasting({ signal }, { connection, database }, rows) {
                const { engine } = (await targetOf(connection)).connection;
                const session = await open(connection, database, signal);
                // Querying the tables of a large database one by one would take a while.
                const tables = rows.length > mostAsked ? rows.filter((other) => "name" in other) : [];
                // With four sets of rows, `tables` is empty and `describeRows` reads each table
                // from the catalog. With five, the known structures are passed on, and only tables
                // that aren't among them are read.
                const known = metaInfo.objects(
                    connection,
                    database,
                    tables.map(({ schema, name }) => ({ kind: "table", schema, name, signature: "" })),
                );
                try {
                    return await describeRows(
                        session,
                        engine,
                        rows,
                        known.filter((object) => object.kind === "table"),
                        signal,
                    );
                } finally {
                    // The session was opened for this request alone, so it is closed even if
                    // describing fails or is cancelled.
                    await session.close();
                }
            },
        },
        compare: {
            async lasting({ signal, send }, tab, target, source, pairs, options) {
                // The tab's earlier comparison is gone from here on, even if the new one fails to
                // start.
                await forget(tab);
                const targets = { target: await placed(target), source: await placed(source) };
                const { engine } = targets.source.connection;
                const place = placeOf(targets.target.connection);
                // If the user cancelled while the connections were looked up, no comparison is
                // stored and no job starts.
                signal.throwIfAborted();
                const comparison: Comparison = { target, place, engine, pairs, outcomes: new Map(), results: [] };
                // Must be stored before the job starts, because reports are dropped unless they
                // find this very object.
                comparisons.set(tab, comparison);
                number += 1;
                const files = pairs.map((_, at) => results.fileOf(`compared-${number}-${at}`));
                const order = { targets, pairs: pairs.map((pair, at) => ({ pair, file: files[at]! })), options };
                await doJob(
                    processes,
                    "dataCompare",
                    order,
                    signal,
                    (report) => {
                        // The tab may have been closed, or may already hold a newer comparison.
                        // Checking only whether the tab has an entry would mix up the two.
                        if (comparisons.get(tab) !== comparison) {
                            return;
                        }
                        if (!("outcome" in report)) {
                            void send(report);
                            return;
                        }
                        const { pair, outcome } = report;
                        // A failure concerns only its own pair. Without an outcome, the pair is
                        // skipped when changes are made, while the others go on.
                        if ("failure" in outcome) {
                            void removeDatabaseFile(files[pair]!);
                            void send({ pair, failure: outcome.failure });
                            return;
                        }
                        // The window gets the base name instead of the path. The result store uses
                        // the same name.
                        const { file, ...compared } = outcome;
                        const result = basename(file);
                        // Two compared columns give seven here: three that describe the
                        // difference, two with the source's values, and two with the target's.
                        // Both groups carry the target's names.
                        const columns = resultColumns(compared.columns);
                        results.add(result, engine, columns);
                        // The file has one row for each difference: 3 changed, 2 missing and 1
                        // extra make 6. The result must have been added before it can grow.
                        results.grow(result, compared.changed + compared.missing + compared.extra, "complete");
                        // Keeps the whole outcome, including the path, since the job that makes
                        // the changes reads the differences from that file.
                        comparison.outcomes.set(pair, outcome);
                        comparison.results.push(result);
                        void send({ pair, compared: { ...compared, result, resultColumns: columns, engine } });
                    },
                    longestStop,
                ).finally(() => {
                    // Files of pairs that weren't finished when the user cancelled.
                    const left = files.filter((_, at) => !comparison.outcomes.has(at));
                    // Runs after success, failure and cancellation alike. If pairs 0 and 2 of
                    // three have outcomes, only file 1 is removed here. The other two stay until
                    // the tab is forgotten.
                    return Promise.all(left.map(removeDatabaseFile));
                });
            },
        },
        script: { lasting: ({ signal }, tab, taken) => change<ShownScript>(tab, taken, { show: mostShown }, signal) },
        scriptText: { lasting: ({ signal }, tab, taken) => change<string>(tab, taken, "text", signal) },
        writeScript: { lasting: ({ signal }, tab, taken, file) => change(tab, taken, { write: wholePath(file) }, signal) },
        run: {
            async lasting({ signal, send }, tab, taken) {
                // Once the commit has begun, an error of the job no longer tells whether the
                // changes were made. An earlier error is passed on as it is.
                let isCommitting = false;
                const made = await change<ChangesMade>(tab, taken, "run", signal, (news) => {
                    if (news === "committing") {
                        isCommitting = true;
                    } else {
                        void send(news);
                    }
                }).catch((error: unknown) => {
                    if (isCommitting) {
                        throw new Error(
                            "The script ended while the changes were being committed. Compare again to see whether they were made.",
                        );
                    }
                    throw error;
                });
                // A number means success. Otherwise the job reported a failure itself, and because
                // this is thrown after the `catch` above, its message stays intact even if the
                // commit had begun.
                if (typeof made === "number") {
                    return made;
                }
                throw new Error(made.failure);
            },
        },
        forget,
    };
}
