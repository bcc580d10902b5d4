import type { Value } from "./copiedText.ts";

/** Changes of one row that wait to be saved. */
export interface RowChange {
    /** What stood in the key's columns when the row was read; nothing for a new row. */
    key: readonly Value[];
    isNew: boolean;
    isDeleted: boolean;
    /** By column. A new row lacks the columns that are left to the database. */
    values: ReadonlyMap<number, Value>;
    /** What stood in the changed columns. */
    before: ReadonlyMap<number, Value>;
}

export interface CellChange {
    row: string;
    key: readonly Value[];
    column: number;
    before: Value;
    value: Value;
}

type Rows = ReadonlyMap<string, RowChange>;

/** Each step keeps the names of all rows that were changed by then; so many names are kept for undo. */
const mostKept = 2_000_000;

/** Names a row by its key, since its number changes with the order. */
export const rowName = (key: readonly Value[]): string => JSON.stringify(key);

/** What waits for a row by now. A new row can have been saved or taken back before its turn comes. */
function changeOf(rows: Rows, { row, key }: Pick<CellChange, "row" | "key">): RowChange {
    const change = rows.get(row);
    if (!change && key.length === 0) {
        throw new Error("The new row isn't there any more, so nothing was changed. Choose the rows again.");
    }
    return change ?? { key, isNew: false, isDeleted: false, values: new Map(), before: new Map() };
}

/** What the user has changed and not saved, a row at a time and one step behind the other. */
export class RowChanges {
    /** By `rowName`; new rows have names of their own and stand in the order in which they were added. */
    public rows: Rows = new Map();
    private past: Rows[] = [];
    private lastNew = 0;
    private known: { rows: Rows; added: readonly string[] } | undefined;

    /** Each line that is drawn asks for it. */
    public get added(): readonly string[] {
        const { rows } = this;
        if (this.known?.rows !== rows) {
            this.known = { rows, added: [...rows].flatMap(([name, { isNew }]) => (isNew ? [name] : [])) };
        }
        return this.known.added;
    }

    /** A value that is typed back to what it was is no change any more. */
    public setCells(cells: readonly CellChange[]): void {
        this.step((rows) => {
            for (const { row, key, column, before, value } of cells) {
                const change = changeOf(rows, { row, key });
                const original = change.before.has(column) ? change.before.get(column)! : before;
                const values = new Map(change.values).set(column, value);
                const originals = new Map(change.before);
                if (!change.isNew) {
                    originals.set(column, original);
                    if (value === original) {
                        values.delete(column);
                        originals.delete(column);
                    }
                }
                if (values.size === 0 && !change.isNew && !change.isDeleted) {
                    rows.delete(row);
                } else {
                    rows.set(row, { ...change, values, before: originals });
                }
            }
        });
    }

    /** Returns the names of the new rows. */
    public add(count: number): string[] {
        const names = Array.from({ length: count }, () => `new ${(this.lastNew += 1)}`);
        this.step((rows) => {
            names.forEach((name) => rows.set(name, { key: [], isNew: true, isDeleted: false, values: new Map(), before: new Map() }));
        });
        return names;
    }

    /** Rows that were marked before lose the mark; new ones go. */
    public toggleDeleted(marked: readonly { row: string; key: readonly Value[] }[]): void {
        const isDeleted = marked.some(({ row }) => !this.rows.get(row)?.isDeleted);
        this.step((rows) => {
            for (const { row, key } of marked) {
                const change = changeOf(rows, { row, key });
                if (change.isNew || (!isDeleted && change.values.size === 0)) {
                    rows.delete(row);
                } else {
                    rows.set(row, { ...change, isDeleted });
                }
            }
        });
    }

    /** Takes back all changes of a row. */
    public forget(row: string): void {
        this.step((rows) => rows.delete(row));
    }

    /** What the task changes is taken back at once, also if it fails. */
    public async asOneStep(task: () => Promise<void>): Promise<void> {
        const { rows, past } = this;
        this.past = [];
        try {
            await task();
            this.past = [...past, rows];
        } catch (error) {
            this.rows = rows;
            this.past = past;
            throw error;
        }
    }

    /** Takes back the latest step. */
    public undo(): void {
        this.rows = this.past.pop() ?? this.rows;
    }

    /** After they were saved, or given up. */
    public clear(): void {
        this.rows = new Map();
        this.past = [];
    }

    /** Takes up changes that were left earlier. */
    public restore(rows: Rows): void {
        this.rows = rows;
        this.past = [];
        this.lastNew = this.added.reduce((last, name) => Math.max(last, Number(name.replace("new ", ""))), this.lastNew);
    }

    private step(change: (rows: Map<string, RowChange>) => void): void {
        const rows = new Map(this.rows);
        change(rows);
        this.past = [...this.past, this.rows].slice(-Math.max(1, Math.floor(mostKept / (rows.size + 1))));
        this.rows = rows;
    }
}
