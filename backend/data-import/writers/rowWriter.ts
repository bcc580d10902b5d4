import type { ImportColumn, ImportRows, ImportTarget } from "../importTypes.ts";
import type { Remains } from "./tableTransaction.ts";

export type Row = ImportRows["rows"][number];

/** A row that the server refuses. */
export interface RefusedRow {
    /** The row's number in the batch, from 0. */
    row: number;
    column?: string;
    value?: string | null;
    why: string;
}

/** Returns the rows that the server refuses; all others have been written. Rejects for any other error. */
export type WriteBatch = () => Promise<RefusedRow[]>;

/** Writes rows into one table. They become permanent with `commit`, unless the table can't undo changes. */
export interface RowWriter {
    /** Whether rows are permanent as soon as they are written. */
    isLasting: boolean;
    /** Whether the table has a foreign key to itself, so that a row may refer to a later one. */
    refersToItself?: boolean;
    /** The number of rows that the server accepted without adding them to the table. */
    passedOver?: () => number;
    /** Adds rows to a batch. */
    add(rows: readonly Row[]): void;
    /** Closes the batch and returns the function that writes it. The next batch can grow in the meantime. */
    take(): WriteBatch;
    /** Returns sentences for the user about the table. */
    commit(): Promise<string[]>;
    /** Undoes what it can, and drops the table if the import created it. */
    undo(): Promise<Remains>;
    close(): Promise<void>;
}

/** Creates the table if it is new. When `signal` aborts, the call that is waiting for the server rejects. */
export type OpenRowWriter = (target: ImportTarget, columns: readonly ImportColumn[], signal: AbortSignal) => Promise<RowWriter>;

/**
 * The server's message about the first row that it refuses. Some servers say which row it is. `isGuess` means that it may be a row of
 * another table that a trigger writes to. `takenKey` has the columns of a unique key if another row has the same values in them, and
 * `missing` describes the foreign key if the row that it refers to doesn't exist.
 */
export type Refusal = Omit<RefusedRow, "row" | "value"> & {
    row?: number;
    isGuess?: boolean;
    takenKey?: readonly string[];
    missing?: ForeignKey;
};

export interface ForeignKey {
    /** The other table, as written in SQL. */
    table: string;
    /** The columns of this table, and the ones that they refer to, with their types if the query needs them. */
    columns: readonly (readonly [own: string, other: string, type?: string])[];
}

/**
 * Writes all rows except the refused ones, for servers that accept a part completely or not at all. `write` returns the refusal if the
 * server doesn't accept a part. After a refusal the parts are small at first, since refused rows often come together.
 */
export async function writeAroundRefusals(
    count: number,
    write: (from: number, to: number) => Promise<Refusal | undefined>,
): Promise<RefusedRow[]> {
    const refused: RefusedRow[] = [];
    let from = 0;
    let size = count;
    /** There is a refused row before this one. */
    let bound = Infinity;
    const leaveOut = ({ column, why }: Refusal, row: number): void => {
        size = Math.max(1, 2 * (row - (refused.at(-1)?.row ?? -1) - 1));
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

/** For the user, since the number of imported rows doesn't show it. */
export const deletedByTrigger = (table: string): string => `A trigger has deleted rows of ${table}. Some of them may be imported ones.`;

/** For writers that need the rows of a batch as they came. Adds the value to each refused row. */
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
