import type { ImportColumn, ImportRows, ImportTarget } from "../importTypes.ts";
import type { Remains } from "./tableTransaction.ts";

export type Row = ImportRows["rows"][number];

/** A row that the server doesn't take. */
export interface RefusedRow {
    /** Its number in the batch, from 0. */
    row: number;
    column?: string;
    value?: string | null;
    why: string;
}

/** Answers the rows that the server refuses; all others are in then. Whatever else goes wrong rejects. */
export type WriteBatch = () => Promise<RefusedRow[]>;

/** Puts rows into one table. What is written stays only after `commit`, unless the table can't take it back. */
export interface RowWriter {
    /** Whether rows stay as soon as they are written. */
    isLasting: boolean;
    /** Whether the table has a foreign key to itself, so that a row may need one that comes later. */
    refersToItself?: boolean;
    /** How many rows the server has taken without putting them into the table. */
    passedOver?: () => number;
    /** Adds rows to a batch. */
    add(rows: readonly Row[]): void;
    /** Ends the batch, which can then be written in its turn, while the next one grows. */
    take(): WriteBatch;
    /** Answers what the user should know of the table, as sentences. */
    commit(): Promise<string[]>;
    /** Takes back what it can, and with it a table that has been made for the import. */
    undo(): Promise<Remains>;
    close(): Promise<void>;
}

/** Makes the table if it is new. When `signal` aborts, whatever the server is doing rejects. */
export type OpenRowWriter = (target: ImportTarget, columns: readonly ImportColumn[], signal: AbortSignal) => Promise<RowWriter>;

/**
 * What the server says of the first row that it refuses. Some tell which one it is; `isGuess` is for those that may mean a row of
 * another table, into which a trigger writes.
 */
export type Refusal = Omit<RefusedRow, "row" | "value"> & { row?: number; isGuess?: boolean };

/**
 * Writes all rows but those that are refused, where the server takes all of a part or none. `write` answers what it says of a
 * part that it doesn't take. After a refusal the parts are small at first, since such rows seldom come alone.
 */
export async function writeAroundRefusals(
    count: number,
    write: (from: number, to: number) => Promise<Refusal | undefined>,
): Promise<RefusedRow[]> {
    const refused: RefusedRow[] = [];
    let from = 0;
    let size = count;
    /** A row before this one is refused. */
    let bound = Infinity;
    const leaveOut = ({ column, why }: Refusal, row: number): void => {
        size = Math.max(1, 2 * (row - (refused.at(-1)?.row ?? -1)));
        refused.push({ row, ...(column !== undefined && { column }), why });
        from = row + 1;
        bound = Infinity;
    };
    while (from < count) {
        const to = bound === Infinity ? Math.min(count, from + size) : from + Math.max(1, (bound - from) >> 1);
        const refusal = await write(from, to);
        if (!refusal) {
            from = to;
            size *= 2;
            bound = from >= bound ? Infinity : bound;
        } else if (to - from === 1) {
            leaveOut(refusal, from);
        } else if (refusal.row === undefined || refusal.row < from || refusal.row >= to) {
            bound = to;
        } else {
            const { row } = refusal;
            const before = row === from ? undefined : await write(from, row);
            const alone = before || !refusal.isGuess ? refusal : await write(row, row + 1);
            if (before) {
                bound = row;
            } else if (alone) {
                leaveOut(alone, row);
            } else {
                from = row + 1;
                bound = from < to ? to : Infinity;
            }
        }
    }
    return refused;
}

/** For writers that need a batch's rows as they came. Each refused value is found in them. */
export function gatherRows(
    columns: readonly ImportColumn[],
    write: (rows: readonly Row[]) => Promise<RefusedRow[]>,
): Pick<RowWriter, "add" | "take"> {
    let gathered: Row[] = [];
    const withValue = (rows: readonly Row[], refused: RefusedRow): RefusedRow => {
        const at = columns.findIndex(({ name }) => name === refused.column);
        return at < 0 ? refused : { ...refused, value: rows[refused.row]![at]! };
    };
    return {
        add: (rows) => void gathered.push(...rows),
        take() {
            const rows = gathered;
            gathered = [];
            return async () => (await write(rows)).map((refused) => withValue(rows, refused));
        },
    };
}
