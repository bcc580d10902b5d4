import type { Value } from "./copiedText.ts";

/** The unsaved changes of one row. */
export interface RowChange {
    /** The key's values when the row was read. Empty for a new row. */
    key: readonly Value[];
    isNew: boolean;
    isDeleted: boolean;
    /** By column. For a new row, columns with a value from the database are missing. */
    values: ReadonlyMap<number, Value>;
    /** The previous values of the changed columns. */
    before: ReadonlyMap<number, Value>;
}

export interface CellChange {
    row: string;
    key: readonly Value[];
    column: number;
    before: Value;
    /** Undefined if the database is to choose the value of a new row. */
    value: Value | undefined;
}

type Rows = ReadonlyMap<string, RowChange>;

/** A row that is about to be changed, for example because the user is typing in it. If it is saved in the meantime, it is updated. */
export interface AwaitedRow {
    /** The name under which its changes are kept. */
    name: string;
    /** Empty for a row that the user has added. */
    key: readonly Value[];
    /** The values in the database, by column. Replaced if some of them are saved. */
    values: ReadonlyMap<number, Value>;
}

/** A row after a save. */
export interface SavedRow extends Pick<AwaitedRow, "name" | "key"> {
    value: (column: number) => Value;
}

/** Each undo step stores the names of all rows changed up to then. This limits the total number of names. */
const mostKept = 2_000_000;

/** Identifies a row by its key, since its number changes with the order. */
export const rowName = (key: readonly Value[]): string => JSON.stringify(key);

/** The current changes of a row. A new row may have been saved or undone before its turn comes. */
function changeOf(rows: Rows, { row, key }: Pick<CellChange, "row" | "key">): RowChange {
    const change = rows.get(row);
    if (!change && key.length === 0) {
        throw new Error("The row no longer exists, so nothing was changed. Select the rows again.");
    }
    return change ?? { key, isNew: false, isDeleted: false, values: new Map(), before: new Map() };
}

/** Returns what the user has changed in a row while `sent` was being saved, as a change to the saved row. `now` is missing if it was undone. */
function changedSince(sent: RowChange, now: RowChange | undefined, { key, value }: SavedRow): RowChange | undefined {
    if (sent.isNew && !now) {
        return { key, isNew: false, isDeleted: true, values: new Map(), before: new Map() };
    }
    const values = new Map<number, Value>();
    const before = new Map<number, Value>();
    for (const column of new Set([...sent.values.keys(), ...(now?.values.keys() ?? [])])) {
        const isSent = sent.values.has(column);
        // A value that was changed back to the original is no longer in `now`.
        const wanted = (now?.values.has(column) ? now.values : sent.before).get(column) ?? null;
        const original = isSent || sent.isNew ? value(column) : now!.before.get(column)!;
        if (!(isSent && wanted === sent.values.get(column)) && wanted !== original) {
            values.set(column, wanted);
            before.set(column, original);
        }
    }
    const isDeleted = now?.isDeleted === true;
    return values.size > 0 || isDeleted ? { key, isNew: false, isDeleted, values, before } : undefined;
}

/** The user's unsaved changes, by row, with an undo history. */
export class RowChanges {
    /** By `rowName`. New rows have generated names and keep the order in which they were added. */
    public rows: Rows = new Map();
    /** Each operation adds the rows that it will change, and removes them when it has ended. */
    public readonly awaited = new Set<readonly AwaitedRow[]>();
    private past: Rows[] = [];
    /** The changes before each undo. The latest one is last. */
    private undone: Rows[] = [];
    private lastNew = 0;
    private known: { rows: Rows; added: readonly string[] } | undefined;

    /** Called for every row that is drawn. */
    public get added(): readonly string[] {
        const { rows } = this;
        if (this.known?.rows !== rows) {
            this.known = { rows, added: [...rows].flatMap(([name, { isNew }]) => (isNew ? [name] : [])) };
        }
        return this.known.added;
    }

    /** A value changed back to the original is no longer a change. */
    public setCells(cells: readonly CellChange[]): void {
        this.step((rows) => {
            for (const { row, key, column, before, value } of cells) {
                const change = changeOf(rows, { row, key });
                const original = change.before.has(column) ? change.before.get(column)! : before;
                const values = new Map(change.values);
                if (value === undefined) {
                    values.delete(column);
                } else {
                    values.set(column, value);
                }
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

    /** Rows that are already marked lose the mark. New rows are removed. */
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

    /** Undoes all changes of a row. */
    public forget(row: string): void {
        this.step((rows) => rows.delete(row));
    }

    /** Everything that the task changes is undone in one step, even if it fails halfway. */
    public asOneStep(task: () => void): void {
        const { rows, past, undone } = this;
        this.past = [];
        try {
            task();
            this.past = [...past, rows];
        } catch (error) {
            Object.assign(this, { rows, past, undone });
            throw error;
        }
    }

    /** Undoes the latest step. */
    public undo(): void {
        this.exchange(this.past, this.undone);
    }

    /** Repeats the latest step that was undone. */
    public redo(): void {
        this.exchange(this.undone, this.past);
    }

    private exchange(from: Rows[], to: Rows[]): void {
        const rows = from.pop();
        if (rows) {
            to.push(this.rows);
            this.rows = rows;
        }
    }

    /** Called after the changes have been saved or discarded. */
    public clear(): void {
        this.restore(new Map());
    }

    /** Restores changes from earlier. */
    public restore(rows: Rows): void {
        this.rows = rows;
        this.past = [];
        this.undone = [];
        this.lastNew = this.added.reduce((last, name) => Math.max(last, Number(name.replace("new ", ""))), this.lastNew);
    }

    /**
     * Removes the changes that have been saved. Whatever the user has changed since they were sent stays unsaved. `saved` contains null for
     * rows that no longer exist or can't be identified. Returns whether the user has changed such a row since, so that the change is lost.
     */
    public settle(sent: Rows, saved: ReadonlyMap<string, SavedRow | null>): boolean {
        let hasLost = false;
        const left = new Map([...this.rows].filter(([name]) => !sent.has(name) || !saved.has(name)));
        for (const [name, row] of saved) {
            const was = sent.get(name)!;
            const now = this.rows.get(name);
            const since = row && now !== was ? changedSince(was, now, row) : undefined;
            hasLost ||= !row && now !== was;
            if (row && since) {
                left.set(row.name, since);
            }
        }
        for (const awaited of [...this.awaited].flat()) {
            const was = sent.get(awaited.name);
            const row = saved.get(awaited.name);
            if (was && row) {
                const isOther = (column: number): boolean => was.isNew || was.values.has(column);
                Object.assign(awaited, { name: row.name, key: row.key });
                if ([...awaited.values.keys()].some(isOther)) {
                    awaited.values = new Map(
                        [...awaited.values].map(([column, value]) => [column, isOther(column) ? row.value(column) : value]),
                    );
                }
            } else if (row === null) {
                awaited.key = [];
            }
        }
        this.restore(left);
        return hasLost;
    }

    private step(change: (rows: Map<string, RowChange>) => void): void {
        const rows = new Map(this.rows);
        change(rows);
        this.past = [...this.past, this.rows].slice(-Math.max(1, Math.floor(mostKept / (rows.size + 1))));
        this.undone = [];
        this.rows = rows;
    }
}
