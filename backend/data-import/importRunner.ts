import type { EngineId } from "../../language/engines.ts";
import type {
    ImportColumn,
    ImportOptions,
    ImportOutcome,
    ImportProgress,
    ImportRows,
    ImportTarget,
    LeftOutRow,
    RowSource,
} from "./importTypes.ts";
import { rowWriters } from "./writers/index.ts";
import type { RefusedRow, Row, WriteBatch } from "./writers/rowWriter.ts";

/** The user is told no more often (ms). */
const tellEvery = 100;

/** What is told of a refused value, in UTF-16 units. */
const longestTold = 200;

/**
 * The most that a server gets at once. Larger batches gain nothing, and what is refused is looked for in all of them. `length`
 * counts UTF-16 units.
 */
const batchLimits: Record<EngineId, { rows: number; length: number }> = {
    pgsql: { rows: 20_000, length: 4_000_000 },
    mysql: { rows: 1000, length: 500_000 },
    mssql: { rows: 20_000, length: 4_000_000 },
    oracle: { rows: 5000, length: 2_000_000 },
    sqlite: { rows: 500, length: 4_000_000 },
};

/** How many rows are written at once when they have so many UTF-16 units each. */
export function resolveWriteBatchRows(engine: EngineId, lengthOfRow: number): number {
    const { rows, length } = batchLimits[engine];
    return Math.max(1, Math.min(rows, Math.floor(length / (lengthOfRow || 1))));
}

/** The first rows of a block stand for the others. */
const sample = 5;

function lengthOfRow(rows: readonly Row[]): number {
    const some = rows.slice(0, sample);
    return some.flat().reduce((sum, value) => sum + (value?.length ?? 0) + 1, 0) / Math.max(1, some.length);
}

/** How long rows are read (ms) before what has come from the server is looked at. */
const turn = 5;

/** So many batches may wait for the server, so that neither it nor the reader rests while the other one is slow. */
const batchesAhead = 3;

const placeOf = ({ line, column }: LeftOutRow): string => `Line ${line.toLocaleString("en")}${column === undefined ? "" : `, ${column}`}`;

/** Counts the rows of an import and tells of them. */
class ImportCount {
    written = 0;
    /** Rows that stay whatever happens. */
    kept = 0;
    leftOut = 0;
    private untold: LeftOutRow[] = [];
    private toldAt = 0;
    private readonly stopsAtBadRow: boolean;
    private readonly progress: (progress: ImportProgress) => Promise<void>;

    constructor({ stopsAtBadRow }: ImportOptions, progress: (progress: ImportProgress) => Promise<void>) {
        this.stopsAtBadRow = stopsAtBadRow;
        this.progress = progress;
    }

    leaveOut(rows: readonly LeftOutRow[]): void {
        const [first] = rows;
        if (first && this.stopsAtBadRow) {
            this.untold.push(first);
            throw new Error(`${placeOf(first)}: ${first.why}.`);
        }
        this.untold.push(...rows);
        this.leftOut += rows.length;
    }

    async tell(isLast: boolean): Promise<void> {
        if (isLast || Date.now() - this.toldAt > tellEvery) {
            this.toldAt = Date.now();
            const leftOut = this.untold;
            this.untold = [];
            await this.progress({ written: this.written, leftOut });
        }
    }
}

/** The whole reason in sentences: a second one of the server says what helps, such as who holds a lock. */
function withReason(error: Error & { detail?: string }, remains = ""): Error {
    const more = [error.detail, remains].filter(Boolean);
    return more.length > 0 ? new Error([error.message.replace(/[^.]$/, "$&."), ...more].join(" "), { cause: error }) : error;
}

/** What the user is told of refused rows; `lines` tells where in the file each row of their batch began. */
const leftOutRows = (refused: readonly RefusedRow[], lines: readonly number[]): LeftOutRow[] =>
    refused.map(({ row, column, value, why }) => ({
        line: lines[row]!,
        ...(column !== undefined && { column }),
        ...(typeof value === "string" && { value: value.slice(0, longestTold) }),
        why,
    }));

/**
 * Writes all rows of a source into a table. While the server takes one batch, the next ones are read. Rejects when the import
 * doesn't come to its end; then nothing of it stays, unless the user wanted to keep what is in.
 */
export async function runImport(
    target: ImportTarget,
    columns: readonly ImportColumn[],
    source: RowSource,
    options: ImportOptions,
    progress: (progress: ImportProgress) => Promise<void>,
    signal: AbortSignal,
): Promise<ImportOutcome> {
    const { engine } = target.target.connection;
    const openWriter = await rowWriters[engine]();
    signal.throwIfAborted();
    const writer = await openWriter(target, columns, signal).catch((error: Error) => {
        throw withReason(error);
    });
    const count = new ImportCount(options, progress);

    async function write(batch: WriteBatch, lines: readonly number[]): Promise<void> {
        signal.throwIfAborted();
        const refused = await batch();
        count.written += lines.length - refused.length;
        count.leaveOut(leftOutRows(refused, lines));
        if (options.keepsPart) {
            await writer.commit(false);
            count.kept = count.written;
        }
        await count.tell(false);
    }

    /** The batches in their order; after a failure none follows. */
    const waiting: Promise<void>[] = [];
    let last = Promise.resolve();
    /** Of the rows that have been added to the next batch. */
    let lines: number[] = [];
    async function writeNext(): Promise<void> {
        const [batch, itsLines] = [writer.take(), lines];
        lines = [];
        last = last.then(() => write(batch, itsLines));
        // It is waited for, but later.
        last.catch(() => {});
        waiting.push(last);
        if (waiting.length > batchesAhead) {
            await waiting.shift();
        }
    }
    async function add(block: ImportRows): Promise<void> {
        const most = resolveWriteBatchRows(engine, lengthOfRow(block.rows));
        for (let at = 0; at < block.rows.length;) {
            const to = at + Math.max(1, most - lines.length);
            writer.add(block.rows.slice(at, to));
            lines.push(...block.lines.slice(at, to));
            at = to;
            if (lines.length >= most) {
                await writeNext();
            }
        }
    }
    try {
        let since = performance.now();
        for await (const block of source) {
            count.leaveOut(block.leftOut);
            await add(block);
            if (performance.now() - since > turn) {
                await new Promise(setImmediate);
                since = performance.now();
            }
        }
        if (lines.length > 0) {
            await writeNext();
        }
        await last;
        signal.throwIfAborted();
        const notes = await writer.commit(true);
        await count.tell(true);
        return { written: count.written, leftOut: count.leftOut, notes };
    } catch (error) {
        await last.catch(() => {});
        const remains = await writer.undo().then(
            () => "",
            ({ message }: Error) => message,
        );
        count.written = count.kept;
        await count.tell(true);
        if (remains === "") {
            signal.throwIfAborted();
        }
        throw withReason(error as Error, remains);
    } finally {
        await writer.close().catch(() => {});
    }
}
