import type { EngineId } from "../../language/engines.ts";
import { counted } from "../counted.ts";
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
import { NotBegun } from "./writers/openWriter.ts";
import type { RefusedRow, Row, RowWriter, WriteBatch } from "./writers/rowWriter.ts";

/** The shortest time between two progress reports, in milliseconds. */
const tellEvery = 100;

/** How much of a refused value is reported, in UTF-16 units. */
const longestTold = 200;

/**
 * The largest batch for each server. Larger ones aren't faster, even if the server is distant, and the search for refused rows covers the
 * whole batch. `length` is in UTF-16 units.
 */
const batchLimits: Record<EngineId, { rows: number; length: number }> = {
    pgsql: { rows: 20_000, length: 4_000_000 },
    mysql: { rows: 10_000, length: 500_000 },
    mssql: { rows: 20_000, length: 4_000_000 },
    oracle: { rows: 5000, length: 2_000_000 },
    sqlite: { rows: 500, length: 4_000_000 },
};

/** Returns the number of rows per batch for rows of this length (in UTF-16 units). */
export function resolveWriteBatchRows(engine: EngineId, lengthOfRow: number): number {
    const { rows, length } = batchLimits[engine];
    return Math.max(1, Math.min(rows, Math.floor(length / (lengthOfRow || 1))));
}

/** The length of a block's rows is estimated from its first few. */
const sample = 5;

function lengthOfRow(rows: readonly Row[]): number {
    const some = rows.slice(0, sample);
    return some.flat().reduce((sum, value) => sum + (value?.length ?? 0) + 1, 0) / Math.max(1, some.length);
}

/** How long rows are read (in milliseconds) before the server's answers get a turn. */
const turn = 5;

/** Each refused row may cost a round trip. If batches of this many rows take long (ms), they don't grow, so that the user sees progress. */
const fewRows = 500;
const longBatch = 2000;
/** After a refused row, all others of its batch may have to be sent again. So the next batches are smaller. */
const carefulRows = 1000;

/** How many batches may wait for the server, so that neither the server nor the reader is idle while the other one is slow. */
const batchesAhead = 3;

const placeOf = ({ line, column }: LeftOutRow): string => `Line ${line.toLocaleString("en")}${column === undefined ? "" : `, ${column}`}`;

/** Counts the rows of an import and reports progress. */
class ImportCount {
    written = 0;
    leftOut = 0;
    isLasting = false;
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

    /** `remains` describes at the end what is in the table. */
    async tell(isLast: boolean, remains?: string): Promise<void> {
        if (isLast || Date.now() - this.toldAt > tellEvery) {
            this.toldAt = Date.now();
            const leftOut = this.untold;
            this.untold = [];
            const { written, isLasting } = this;
            await this.progress({ written, leftOut, isLasting, ...(remains !== undefined && { remains }) });
        }
    }
}

/** Returns the error with the server's second sentence. That one often helps most, for example by naming the session that holds a lock. */
const withReason = (error: Error & { detail?: string }): Error =>
    error.detail ? new Error(`${error.message.replace(/[^.]$/, "$&.")} ${error.detail}`, { cause: error }) : error;

/** Refused rows as the user sees them. `lines` has the line in the file for each row of the batch. */
const leftOutRows = (refused: readonly RefusedRow[], lines: readonly number[]): LeftOutRow[] =>
    refused.map(({ row, column, value, why }) => ({
        line: lines[row]!,
        ...(column !== undefined && { column }),
        ...(typeof value === "string" && { value: value.slice(0, longestTold) }),
        why,
    }));

/**
 * Writes all rows of a source into a table. While the server works on one batch, the next ones are read. Rejects if the import doesn't
 * finish; the last call of `progress` then describes what is left in the table.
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
    const count = new ImportCount(options, progress);
    const begin = async (): Promise<RowWriter> => {
        const openWriter = await rowWriters[engine]();
        signal.throwIfAborted();
        return openWriter(target, columns, signal);
    };
    const writer = await begin().catch(async (error: Error) => {
        await count.tell(true, (error instanceof NotBegun ? error.remains?.what : undefined) ?? "Nothing was imported.");
        signal.throwIfAborted();
        throw withReason(error instanceof NotBegun ? (error.cause as Error) : error);
    });
    count.isLasting = writer.isLasting;

    /** Rows that may refer to later rows, and their lines in the file. */
    let again: { rows: Row[]; lines: number[] } = { rows: [], lines: [] };
    let isLastTry = !writer.refersToItself;
    let mostRows = fewRows;

    async function write(batch: WriteBatch, lines: readonly number[], rows: readonly Row[]): Promise<void> {
        signal.throwIfAborted();
        const began = performance.now();
        const refused = await batch();
        mostRows = performance.now() - began > longBatch ? fewRows : refused.length > 0 ? carefulRows : Infinity;
        count.written += lines.length - refused.length;
        if (isLastTry) {
            count.leaveOut(leftOutRows(refused, lines));
        } else {
            again.rows.push(...refused.map(({ row }) => rows[row]!));
            again.lines.push(...refused.map(({ row }) => lines[row]!));
        }
        await count.tell(false);
    }

    /** Batches in order. After a failure, none of the later ones is written. */
    const waiting: Promise<void>[] = [];
    let last = Promise.resolve();
    /** The lines of the rows in the next batch. */
    let lines: number[] = [];
    /** The rows themselves, if they may have to be written again. */
    let rows: Row[] = [];
    async function writeNext(): Promise<void> {
        const [batch, itsLines, itsRows] = [writer.take(), lines, rows];
        lines = [];
        rows = [];
        last = last.then(() => write(batch, itsLines, itsRows));
        // The promise is awaited later. Until then, a rejection must not count as unhandled.
        last.catch(() => {});
        waiting.push(last);
        if (waiting.length > batchesAhead) {
            await waiting.shift();
        }
    }
    async function add(block: ImportRows): Promise<void> {
        const usual = resolveWriteBatchRows(engine, lengthOfRow(block.rows));
        for (let at = 0; at < block.rows.length;) {
            const most = Math.min(usual, mostRows);
            const to = at + Math.max(1, most - lines.length);
            const some = block.rows.slice(at, to);
            writer.add(some);
            lines.push(...block.lines.slice(at, to));
            if (writer.refersToItself) {
                rows.push(...some);
            }
            at = to;
            if (lines.length >= most) {
                await writeNext();
            }
        }
    }
    async function writeRest(): Promise<void> {
        if (lines.length > 0) {
            await writeNext();
        }
        await last;
    }
    /** Tries the refused rows again as long as some of them succeed, since others may refer to those. */
    async function writeAgain(): Promise<void> {
        let before = Infinity;
        while (again.rows.length > 0) {
            const { rows: some, lines: itsLines } = again;
            again = { rows: [], lines: [] };
            isLastTry = some.length === before;
            before = some.length;
            await add({ rows: some, lines: itsLines });
            await writeRest();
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
        await writeRest();
        await writeAgain();
        const notes = await writer.commit();
        const passedOver = writer.passedOver?.() ?? 0;
        count.written -= passedOver;
        if (passedOver > 0) {
            const them = passedOver === 1 ? "it" : "them";
            const why = "A trigger can do that, and so can an index that ignores duplicates.";
            notes.push(`The server accepted ${counted(passedOver, "more row")} without adding ${them} to the table. ${why}`);
        }
        await count.tell(true);
        return { written: count.written, leftOut: count.leftOut, notes };
    } catch (error) {
        await last.catch(() => {});
        const remains = await writer.undo();
        count.written = remains.rows;
        await count.tell(true, remains.what);
        signal.throwIfAborted();
        throw withReason(error as Error);
    } finally {
        await writer.close().catch(() => {});
    }
}
