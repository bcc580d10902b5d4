/*
 * Measures PostgreSQL sessions from the query to the stored result: the wait for the first rows,
 * the throughput, the sorting and the memory. Three sessions share one server and one temporary
 * folder. The steps depend on their order, since sorting works on the result that the throughput
 * runs leave in the first session, and the memory is read after its largest query.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { monitorEventLoopDelay } from "node:perf_hooks";
import type { Measure } from "../bench.ts";
import { startPostgresql } from "../postgresql.ts";
import { buildApp } from "../setup.mjs";

/**
 * Ten columns of mixed types. `bench` sorts by the columns at index 1 (text) and 2 (number), and
 * names the ten in a label, so changes here must be carried over to it.
 */
const rowsOf = (count: number): string =>
    `select i, 'name' || i, i * 1.5, now(), null, i::bigint, 'x', 'y', i % 1000, 'z' from generate_series(1, ${count}) i`;
const million = 1_000_000;

/**
 * Linux lists children by thread. The main thread has the same id as its process, hence the id
 * twice in the path.
 */
const children = (id: string): string[] => readFileSync(`/proc/${id}/task/${id}/children`, "utf8").trim().split(" ");

/** The private memory of this process's largest child process, in MB. Undefined where the system doesn't report it. */
export function largestProcess(): number | undefined {
    // Where there is no `/proc`, or a child ends between two reads, the failed read leads to
    // undefined instead of an error.
    try {
        // The kernel reports kB on several `Private_` lines, which are added up for each child:
        // 2,048 and 1,024 make 3 MB.
        const sizes = children(String(process.pid))
            .filter((id) => readFileSync(`/proc/${id}/cmdline`, "utf8").includes("process.js"))
            .map((id) => [...readFileSync(`/proc/${id}/smaps_rollup`, "utf8").matchAll(/^Private_\w+: +(\d+)/gm)])
            .map((parts) => parts.reduce((sum, [, size]) => sum + Number(size) / 1024, 0));
        return Math.max(...sizes);
    } catch {
        return undefined;
    }
}

/** Sessions of a real PostgreSQL whose rows go into the result store. */
export async function bench(): Promise<Measure[]> {
    // Run from the sources, each process would take a second to start.
    await buildApp();
    // A static import would load this module before the build has run.
    const { openWatchedSessions } = await import("../sessionTest.ts");
    const folder = mkdtempSync(join(tmpdir(), "pelquin-bench-"));
    const server = (await startPostgresql(folder))!;
    const connection = { engine: "pgsql", host: "127.0.0.1", port: server.port, user: "postgres" } as const;
    const { handlers, run, until, seen, end } = openWatchedSessions(folder, { pg: connection });
    const measures: Measure[] = [];
    const owners = ["one", "two", "three"];
    await Promise.all(owners.map((owner) => handlers.connect(owner, "pg")));

    const firstRows: number[] = [];
    for (let time = 0; time < 10; time++) {
        const since = performance.now();
        // Not awaited, because the time of interest ends with the first rows. The second `until`
        // below lets the query finish, so that the rounds don't overlap.
        void run("one", rowsOf(100_000));
        await until("one", ({ entries }) => entries[0]?.kind === "result" && entries[0].rows > 0);
        firstRows.push(performance.now() - since);
        await until("one", ({ state }) => state.run?.ms !== undefined);
    }
    // Of ten sorted times, index 5 is the upper one of the two in the middle.
    measures.push({ name: "first rows of a query, median", value: firstRows.toSorted((a, b) => a - b)[5]!, unit: "ms" });

    for (const together of [1, 3]) {
        const delay = monitorEventLoopDelay({ resolution: 1 });
        const since = performance.now();
        delay.enable();
        await Promise.all(owners.slice(0, together).map((owner) => run(owner, rowsOf(million))));
        delay.disable();
        // Counts the rows of all sessions together: three million in 6,000 ms are 500,000 rows/s.
        const rate = (together * million) / ((performance.now() - since) / 1000);
        measures.push({ name: `1 million rows of 10 columns, ${together} at once`, value: rate, unit: "rows/s" });
        // The histogram is in nanoseconds, so dividing by a million gives milliseconds.
        measures.push({ name: "  longest wait of another request in the meantime", value: delay.max / 1e6, unit: "ms" });
    }

    // This is the million rows from the last round above. It has to be taken before the next query
    // runs in this session.
    const [result] = seen("one").entries;
    for (const [what, column] of Object.entries({ numbers: 2, texts: 1 })) {
        const since = performance.now();
        // The signal is never aborted and the progress goes nowhere, so that only the ordering
        // itself is timed.
        await handlers.arrange.lasting(
            { signal: new AbortController().signal, send: async () => {} },
            (result as { id: string }).id,
            [{ column, descending: true }],
            [],
        );
        measures.push({ name: `1 million rows ordered by ${what}`, value: performance.now() - since, unit: "ms" });
    }

    await run("one", rowsOf(10 * million));
    const memory = largestProcess();
    if (memory !== undefined) {
        measures.push({ name: "10 million rows: memory of the session's process", value: memory, unit: "MB" });
    }
    // The sessions end while their server still runs, and the folder goes last, when the server
    // has been told to stop.
    await end();
    server.process.kill("SIGKILL");
    rmSync(folder, { recursive: true, force: true });
    return measures;
}
