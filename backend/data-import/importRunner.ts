import type { EngineId } from "../../language/engines.ts";
import type { ImportColumn, ImportOptions, ImportOutcome, ImportProgress, ImportTarget, LeftOutRow, RowSource } from "./importTypes.ts";
import { rowWriters } from "./writers/index.ts";
import type { Row } from "./writers/rowWriter.ts";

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
    mysql: { rows: 2000, length: 500_000 },
    mssql: { rows: 20_000, length: 4_000_000 },
    oracle: { rows: 5000, length: 2_000_000 },
    sqlite: { rows: 1000, length: 4_000_000 },
};

/** How many rows are written at once when they have so many UTF-16 units each. */
export function resolveWriteBatchRows(engine: EngineId, lengthOfRow: number): number {
    const { rows, length } = batchLimits[engine];
    return Math.max(1, Math.min(rows, Math.floor(length / (lengthOfRow || 1))));
}

/** The first rows of a block stand for the others. */
const sample = 20;

function lengthOfRow(rows: readonly Row[]): number {
    const some = rows.slice(0, sample);
    return some.flat().reduce((sum, value) => sum + (value?.length ?? 0) + 1, 0) / Math.max(1, some.length);
}

const placeOf = ({ line, column }: LeftOutRow): string => `Line ${line.toLocaleString("en")}${column === undefined ? "" : `, ${column}`}`;

/**
 * Writes all rows of a source into a table. While the server takes one batch, the next one is read. Rejects when the import
 * doesn't come to its end; then nothing of it stays, unless the user wanted to keep what is in.
 */
export async function runImport(
    target: ImportTarget,
    columns: readonly ImportColumn[],
    source: RowSource,
    { stopsAtBadRow, keepsPart }: ImportOptions,
    progress: (progress: ImportProgress) => Promise<void>,
    signal: AbortSignal,
): Promise<ImportOutcome> {
    const { engine } = target.target.connection;
    const openWriter = await rowWriters[engine]();
    signal.throwIfAborted();
    const writer = await openWriter(target, columns);
    let isAtWork = false;
    const cancel = (): void => {
        // One that comes late might hit what takes the rows back.
        if (isAtWork) {
            writer.cancel();
        }
    };
    signal.addEventListener("abort", cancel);

    let written = 0;
    /** Those that stay whatever happens. */
    let kept = 0;
    let leftOutCount = 0;
    let untold: LeftOutRow[] = [];
    let toldAt = 0;

    const tell = async (isLast: boolean): Promise<void> => {
        if (isLast || Date.now() - toldAt > tellEvery) {
            toldAt = Date.now();
            const leftOut = untold;
            untold = [];
            await progress({ written, leftOut });
        }
    };
    const leaveOut = (rows: LeftOutRow[]): void => {
        const [first] = rows;
        if (first && stopsAtBadRow) {
            untold.push(first);
            throw new Error(`${placeOf(first)}: ${first.why}.`);
        }
        untold.push(...rows);
        leftOutCount += rows.length;
    };

    /** Writes what has been added; `lines` tells where in the file each row began. */
    async function write(lines: readonly number[]): Promise<void> {
        signal.throwIfAborted();
        isAtWork = true;
        const refused = await writer.write().finally(() => {
            isAtWork = false;
        });
        written += lines.length - refused.length;
        leaveOut(
            refused.map(({ row, column, value, why }) => ({
                line: lines[row]!,
                ...(column !== undefined && { column }),
                ...(typeof value === "string" && { value: value.slice(0, longestTold) }),
                why,
            })),
        );
        if (keepsPart) {
            await writer.commit(false);
            kept = written;
        }
        await tell(false);
    }

    let writing = Promise.resolve();
    /** Of the rows that have been added. */
    let lines: number[] = [];
    const writeNext = async (): Promise<void> => {
        await writing;
        writing = write(lines);
        // It is waited for, but not before the next batch is there.
        writing.catch(() => {});
        lines = [];
    };
    try {
        for await (const block of source) {
            leaveOut(block.leftOut);
            const most = resolveWriteBatchRows(engine, lengthOfRow(block.rows));
            for (let at = 0; at < block.rows.length;) {
                const to = Math.min(block.rows.length, at + most - lines.length);
                if (to > at) {
                    writer.add(block.rows.slice(at, to));
                    lines.push(...block.lines.slice(at, to));
                    at = to;
                }
                if (lines.length >= most) {
                    await writeNext();
                }
            }
        }
        await writeNext();
        await writing;
        signal.throwIfAborted();
        const notes = await writer.commit(true);
        await tell(true);
        return { written, leftOut: leftOutCount, notes };
    } catch (error) {
        await writing.catch(() => {});
        const remains = await writer.undo().then(
            () => "",
            (problem: Error) => ` ${problem.message}`,
        );
        written = kept;
        await tell(true);
        if (remains === "") {
            signal.throwIfAborted();
        }
        const { message, ...more } = error as Error;
        throw Object.assign(new Error(message + remains, { cause: error }), more);
    } finally {
        signal.removeEventListener("abort", cancel);
        await writer.close().catch(() => {});
    }
}
