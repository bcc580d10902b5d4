import { readdir } from "node:fs/promises";
import { join } from "node:path";
import type { EngineId } from "../../language/engines.ts";
import { doJob } from "../processes/job.ts";
import type { Processes } from "../processes/processes.ts";
import type { ResultColumn } from "../sessions/engineSession.ts";
import type { Filter, FoundRow, Order, RowWindow } from "../sessions/requests.ts";
import { removeDatabaseFile } from "./removeDatabaseFile.ts";
import type { ResultSource } from "./resultSource.ts";
import { sortKindOf } from "./sqliteTypeEncoding.ts";
import { createStsResultSource } from "./stsResultSource.ts";
import { createTempSqliteResultSource, noLongerKept } from "./tempSqliteResultSource.ts";

export interface KeptResult {
    engine: EngineId;
    columns: ResultColumn[];
    source: ResultSource;
    rows: number;
    state: "arriving" | "complete" | "cut off";
    /** The result's file. */
    path: string;
    /** For an arrangement: its file, and the id of the original result. */
    arrangement?: { path: string; of: string };
}

/** How much memory the first rows of all results may use, in UTF-16 units. Beyond that, first rows are read from the files too. */
const mostInMemory = 100_000_000;

const lengthOf = ({ rows }: RowWindow): number => rows.reduce((all, row) => row.reduce((sum, cell) => sum + (cell?.length ?? 0), all), 0);

/** The results that the window can request, by id. */
export interface ResultStore {
    /** Returns the path for the rows of a result with this id, which may not exist yet. */
    fileOf(id: string): string;
    add(id: string, engine: EngineId, columns: ResultColumn[]): void;
    /** `first` contains the next rows of the first window. */
    grow(id: string, rows: number, state: KeptResult["state"], first?: RowWindow): void;
    /** Throws if the result is no longer kept. */
    get(id: string): KeptResult;
    arrange(id: string, order: Order[], filters: Filter[], signal: AbortSignal): Promise<{ id: string; rows: number }>;
    find(id: string, text: string, from: number, backwards: boolean, signal: AbortSignal): Promise<FoundRow | null>;
    /** Runs a task that needs a result's files. They stay until it ends, even if the result is removed in the meantime. */
    whileKept<Done>(id: string, work: (result: KeptResult) => Promise<Done>): Promise<Done>;
    /** Like `whileKept`, for tasks that read the rows in this process. The task gets its own source, which no other caller closes. */
    readToEnd<Done>(id: string, work: (result: KeptResult) => Promise<Done>): Promise<Done>;
    /** Settles when the disk space is free, except for files that are still being read. */
    remove(ids: string[]): Promise<void>;
    /** Removes result files of a run that were never reported because its session ended first. */
    removeUntold(run: number): Promise<void>;
    close(): void;
}

export function createResultStore(processes: Processes, folder: () => string): ResultStore {
    const results = new Map<string, KeptResult>();
    const firstWindows = new Map<string, (rows: RowWindow) => void>();
    /** How much memory the first rows of each result use. */
    const lengths = new Map<string, number>();
    let inMemory = 0;
    let arrangements = 0;
    /** Files in use, and when each use ends. */
    const readings = new Set<{ paths: readonly (string | undefined)[]; end: Promise<unknown> }>();

    async function removeFile(path: string): Promise<void> {
        const ends = [...readings].filter(({ paths }) => paths.includes(path)).map(({ end }) => end);
        if (ends.length === 0) {
            await removeDatabaseFile(path);
        } else {
            void Promise.allSettled(ends).then(() => removeFile(path));
        }
    }

    function get(id: string): KeptResult {
        const result = results.get(id);
        if (!result) {
            throw new Error(noLongerKept);
        }
        return result;
    }
    const arrangementsOf = (ids: string[]): [string, KeptResult][] =>
        [...results].filter(([, { arrangement }]) => arrangement !== undefined && ids.includes(arrangement.of));

    async function removeArrangements(found: [string, KeptResult][]): Promise<void> {
        for (const [id, { source }] of found) {
            results.delete(id);
            source.close();
        }
        await Promise.all(found.map(([, { arrangement }]) => removeFile(arrangement!.path)));
    }

    async function whileKept<Done>(id: string, work: (result: KeptResult) => Promise<Done>): Promise<Done> {
        const result = get(id);
        // The task must not start before its files are protected.
        const reading = { paths: [result.path, result.arrangement?.path], end: Promise.resolve(result).then(work) };
        readings.add(reading);
        try {
            return await reading.end;
        } finally {
            readings.delete(reading);
        }
    }

    const fileOf = (id: string): string => join(folder(), id);
    return {
        fileOf,
        add(id, engine, columns) {
            const path = fileOf(id);
            const source = createStsResultSource(createTempSqliteResultSource(path));
            firstWindows.set(id, source.take);
            results.set(id, { engine, columns, path, source, rows: 0, state: "arriving" });
        },
        grow(id, rows, state, first) {
            Object.assign(get(id), { rows, state });
            const take = first && firstWindows.get(id);
            if (take && inMemory < mostInMemory) {
                const length = lengthOf(first);
                inMemory += length;
                lengths.set(id, (lengths.get(id) ?? 0) + length);
                take(first);
            } else if (take) {
                // Later rows must not take the positions of the missing ones.
                firstWindows.delete(id);
            }
            if (state !== "arriving") {
                firstWindows.delete(id);
            }
        },
        get,
        async arrange(id, order, filters, signal) {
            const ofId = get(id).arrangement?.of ?? id;
            const { path, engine, columns, rows, state } = get(ofId);
            const former = arrangementsOf([ofId]);
            if (order.length === 0 && filters.length === 0) {
                await removeArrangements(former);
                return { id: ofId, rows };
            }
            const newId = `${ofId}~${++arrangements}`;
            const arrangement = { path: join(folder(), newId), of: ofId };
            const wanted = { kinds: columns.map(sortKindOf), order, filters, holdsAnyText: engine === "sqlite" };
            try {
                const found = await whileKept(ofId, () =>
                    doJob(processes, "arrangement", { result: path, arrangement: arrangement.path, ...wanted }, signal),
                );
                // The job may have been done before it was told to stop.
                signal.throwIfAborted();
                // The result may have been removed in the meantime.
                get(ofId);
                results.set(newId, {
                    engine,
                    columns,
                    path,
                    source: createTempSqliteResultSource(path, arrangement.path),
                    rows: found,
                    state,
                    arrangement,
                });
                await removeArrangements(former);
                return { id: newId, rows: found };
            } catch (error) {
                await removeDatabaseFile(arrangement.path);
                throw error;
            }
        },
        async find(id, text, from, backwards, signal) {
            return whileKept(id, ({ path, columns, arrangement }) => {
                const kinds = columns.map(sortKindOf);
                return doJob(processes, "search", { result: path, arrangement: arrangement?.path, kinds, text, from, backwards }, signal);
            });
        },
        whileKept,
        readToEnd: (id, work) =>
            whileKept(id, async (result) => {
                const source = createTempSqliteResultSource(result.path, result.arrangement?.path);
                try {
                    return await work({ ...result, source });
                } finally {
                    source.close();
                }
            }),
        async remove(ids) {
            const arranged = arrangementsOf(ids);
            const removed = ids.map((id) => results.get(id)).filter((result) => result !== undefined);
            for (const id of ids) {
                results.delete(id);
                firstWindows.delete(id);
                inMemory -= lengths.get(id) ?? 0;
                lengths.delete(id);
            }
            removed.forEach(({ source }) => source.close());
            await Promise.all([removeArrangements(arranged), ...removed.map(({ path }) => removeFile(path))]);
        },
        async removeUntold(run) {
            const names = await readdir(folder()).catch(() => []);
            const untold = names.filter((name) => /^(\d+)-\d+$/.exec(name)?.[1] === String(run) && !results.has(name));
            await Promise.all(untold.map((name) => removeFile(join(folder(), name))));
        },
        close: () => results.forEach(({ source }) => source.close()),
    };
}
