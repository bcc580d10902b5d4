// The figures that the dashboard shows, by engine. The window gets titles and explanations from here.
import type { EngineId } from "../../language/engines.ts";

/**
 * Sessions are counted at one moment, while the units per second are rates over time.
 */
export type Unit = "percent" | "sessions" | "bytes per second" | "per second" | "seconds";

/** Each series is one line in a chart. */
export type SeriesId =
    | "processor"
    | "running"
    | "onProcessor"
    | "connections"
    | "lockWaits"
    | "diskWaits"
    | "bytesRead"
    | "bytesWritten"
    | "found"
    | "statements"
    | "logBytes"
    | "replicaDelay";

/**
 * An id stands for a place on the dashboard, not for one fixed measurement. `processor` holds the
 * processor load for mssql but running statements for pgsql and mysql, and `statements` counts
 * batches, transactions or statements.
 */
export type FigureId = "processor" | "sessions" | "waits" | "transfer" | "memory" | "statements" | "log" | "replica";

/**
 * Describes a chart without holding any measured values. The keys of `series` tie its lines to the
 * data, and their order matters: with `connections` before `running`, the number next to the title
 * is that of all connections. If a summed figure has 3 MB read and 1 MB written per second, 4 MB
 * appears instead.
 */
export interface Figure {
    title: string;
    /**
     * Applies to all lines of the figure, so series with different units need separate figures.
     */
    unit: Unit;
    /** The lines with their names. The latest value of the first one appears next to the title. */
    series: Partial<Record<SeriesId, string>>;
    /** Whether the sum of all lines appears next to the title instead. */
    isSummed?: boolean;
    /** What the figure measures, and what a change means. */
    explanation: string;
    /** Whether most servers don't have the figure. The chart is then hidden if it has no data. */
    isRare?: boolean;
}

/**
 * Shared by all three engines, so the wording must stay true for each of them.
 */
const log = "Bytes that the server writes to its log before a change takes effect. The value rises with changes, not with queries.";
/**
 * Also shared by all three engines. The last sentence is a promise about the data: with replicas 2
 * and 9 seconds behind, `replicaDelay` has to be 9, not an average.
 */
const replica =
    "How far the replica's data is behind the primary's. Queries there don't see later changes. Of several replicas, the one furthest behind.";

/**
 * Fills the `processor` place for engines whose server doesn't report its load. `rest` follows
 * after a space, so it should be whole sentences. For pgsql, the result is spread and its `series`
 * replaced to add a second line.
 */
const running = (rest: string): Figure => ({
    title: "Running statements",
    unit: "sessions",
    series: { running: "running" },
    explanation: `Sessions that are running a statement at this moment, not counting the dashboard's own. The server doesn't report its processor load. ${rest}`,
});

/**
 * The base for all three engines. Spreading it copies only the top level, so an engine that sets
 * its own `series` replaces the whole object and must repeat `connections`, as mssql does.
 */
const sessions: Figure = {
    title: "Sessions",
    unit: "sessions",
    series: { connections: "all" },
    explanation: "All connected clients, most of which are usually sleeping. When the server's limit is reached, it refuses new ones.",
};

/**
 * The two lines aren't summed, so the number next to the title counts only the waits for locks.
 * For mysql, the explanation is replaced, because there the second line counts reads and writes
 * instead of sessions.
 */
const waits: Figure = {
    title: "Waiting",
    unit: "sessions",
    series: { lockWaits: "for a lock", diskWaits: "for the disk" },
    explanation:
        "Sessions that can't continue at this moment: another one has locked a row or table that they need, or the disk hasn't answered yet.",
};

/**
 * The last sentence doesn't hold everywhere: mssql counts its logs, too, and therefore replaces
 * the explanation. For pgsql, a sentence is appended instead, so this text must still read well
 * with more after it.
 */
const transfer: Figure = {
    title: "Disk",
    unit: "bytes per second",
    series: { bytesRead: "read", bytesWritten: "written" },
    isSummed: true,
    explanation: "Data that the server reads because it isn't in its memory, and data that it writes back. The log isn't included.",
};

/**
 * Here a fall is the bad sign, whereas for waits it is a rise. All three engines use it unchanged.
 */
const memory: Figure = {
    title: "Found in memory",
    unit: "percent",
    series: { found: "found" },
    explanation:
        "How many of the pages that statements need are already in the server's memory. When the value falls, reads from the disk rise.",
};

/** In display order. */
export const figures: Partial<Record<EngineId, Partial<Record<FigureId, Figure>>>> = {
    mssql: {
        processor: {
            title: "Processor",
            unit: "percent",
            series: { processor: "SQL Server" },
            explanation:
                "How busy SQL Server keeps the computer's processors. The server records it once a minute, even while nobody is looking.",
        },
        sessions: {
            ...sessions,
            series: { connections: "all", running: "running" },
            explanation: `${sessions.explanation} Running sessions are working on a request at this moment, or waiting within one.`,
        },
        waits,
        transfer: { ...transfer, explanation: "What the server reads from its files and writes into them, logs and tempdb included." },
        memory,
        statements: {
            title: "Batches",
            unit: "per second",
            series: { statements: "batches" },
            explanation: "Batches that clients have sent. With a steady load, a fall means that each takes longer.",
        },
        log: { title: "Log", unit: "bytes per second", series: { logBytes: "written" }, explanation: log },
        replica: { title: "Replica behind by", unit: "seconds", series: { replicaDelay: "behind" }, explanation: replica, isRare: true },
    },
    pgsql: {
        processor: {
            ...running(
                "Sessions on the processor aren't waiting for anything. If there are more of them than cores, they slow each other down.",
            ),
            series: { running: "running", onProcessor: "on the processor" },
        },
        sessions,
        waits,
        transfer: {
            ...transfer,
            explanation: `${transfer.explanation} Data from the operating system's cache counts as read, too.`,
        },
        memory,
        statements: {
            title: "Transactions",
            unit: "per second",
            series: { statements: "transactions" },
            explanation: "Transactions that have ended, whether committed or rolled back. A statement outside a transaction counts as one.",
        },
        log: { title: "Log", unit: "bytes per second", series: { logBytes: "written" }, explanation: log },
        replica: { title: "Replica behind by", unit: "seconds", series: { replicaDelay: "behind" }, explanation: replica, isRare: true },
    },
    mysql: {
        processor: running("If there are more of them than cores, they slow each other down."),
        sessions,
        waits: {
            ...waits,
            explanation:
                "Sessions that are waiting at this moment for a row or table that another one has locked, and reads and writes that the disk hasn't answered yet.",
        },
        transfer,
        memory,
        statements: {
            title: "Statements",
            unit: "per second",
            series: { statements: "statements" },
            explanation: "Statements that clients have sent. With a steady load, a fall means that each takes longer.",
        },
        log: { title: "Log", unit: "bytes per second", series: { logBytes: "written" }, explanation: log },
        replica: { title: "Replica behind by", unit: "seconds", series: { replicaDelay: "behind" }, explanation: replica, isRare: true },
    },
};

/**
 * An engine counts as soon as it has an entry in `figures`, even an empty one, so no second list
 * needs to be kept in step. For other engines the lookup gives undefined, and the answer is false.
 */
export const hasPerformance = (engine: EngineId): boolean => figures[engine] !== undefined;
