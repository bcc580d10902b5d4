import type { TableQuery } from "../../backend/table-explorer/queryBuilder/tableQuery.ts";
import {
    byName,
    fixedColumns,
    type Conflict,
    type PageEnd,
    type TablePage,
    type TablePlace,
    type TableShape,
} from "../../backend/table-explorer/requests.ts";
import { packValues, type PackedValues } from "../../backend/sessions/packedValues.ts";
import type { RowWindow } from "../../backend/sessions/requests.ts";
import type { EngineId } from "../../language/engines.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import type { PagedSource } from "../grid/pagedModel.ts";
import { counted } from "../pieces/shownTimes.ts";
import { rowName } from "../grid/rowChanges.ts";
import { shapeValue } from "../grid/shapeText.ts";
import { tableRequests, until } from "./tableRequests.ts";
import { typedDate } from "../../backend/typedDate.ts";

const pageRows = 200;
/** When reading rows again, at most this many are requested at once. */
const mostAgain = 5000;
/** Without a key, every page starts reading from the beginning, so each one doubles the number of rows. */
const firstRowsWithoutKey = 1000;

/** Limits the truncated values that are requested together, in bytes. The last one may exceed it. */
const mostAtOnce = 4_000_000;
/** In bytes. Longer values would fill the memory, and the window can't show them. */
const mostBytes = 100_000_000;
/** Servers take too long to process longer conditions. */
const keysAtOnce = 100;

interface Row {
    values: (string | null)[];
    /** The full lengths of truncated values, by column. */
    cut?: Map<number, number>;
}

/** A value in the database, with its row's key. */
export interface SavedValue {
    key: (string | null)[];
    /** The loaded part of the value, and the length of the complete value (in bytes for binary ones). */
    value: string | null;
    length: number;
}

/** The rows of a table that have been read so far, page by page. */
export class TableRows implements PagedSource {
    public readonly engine: EngineId | undefined;
    public readonly columns: TableShape["columns"];
    public readonly key?: readonly number[];
    public readonly whyNoKey?: string;
    public readonly naming: readonly number[];
    public readonly held = {
        cell: (row: number, column: number): string | null => this.loaded[row]?.values[column] ?? null,
        cutFrom: (row: number, column: number): number | undefined => this.loaded[row]?.cut?.get(column),
    };
    public isComplete = false;
    public isSaving = false;
    /** Whether the table has been reopened, so that these rows are no longer visible. */
    public isReplaced = false;
    /** The id of a save whose response is pending or was lost. */
    public save: string | undefined;
    private readonly tab: string;
    private readonly place: TablePlace;
    private readonly shape: TableShape;
    private query: TableQuery = { filters: [], order: [] };
    private loaded: Row[] = [];
    /** The index of each row by name. Built on first use. */
    private places: Map<string, number> | undefined;
    private end: PageEnd | undefined;
    /** Rows that were saved here and keep their position, regardless of the order. Later pages may contain them again. */
    private readonly placed = new Set<string>();
    /** By the reference's index, then by value. Undefined for a value whose name was requested but doesn't exist. */
    private readonly names = new Map<number, Map<string, string | undefined>>();
    /** Names that may have changed since they were requested. */
    private doubted = new Map<number, Set<string>>();

    public constructor(tab: string, place: TablePlace, shape: TableShape, mayChange: boolean) {
        this.tab = tab;
        this.place = place;
        this.shape = shape;
        this.engine = connectionOf(place.connection)?.engine;
        this.columns = shape.columns;
        this.naming = shape.references.flatMap(({ columns }) => (columns.length === 1 ? this.numberOf(columns[0]!) : []));
        if (shape.key.length > 0 && mayChange) {
            this.key = shape.key;
        } else {
            this.whyNoKey = shape.whyNoKey ?? "This connection is read-only.";
        }
    }

    public get count(): number {
        return this.loaded.length;
    }

    public get whyLocked(): string | undefined {
        return this.save === undefined || this.isSaving
            ? undefined
            : "the connection was lost during the last save. Save again to find out whether it reached the database";
    }

    public whyFixed(column: number, isNewRow: boolean): string | undefined {
        const { fixed } = this.columns[column]!;
        return fixed && (fixed === "computed" || !isNewRow) ? fixedColumns[fixed] : undefined;
    }

    public isGiven(column: number): boolean {
        const { fixed, hasDefault } = this.columns[column]!;
        return fixed !== undefined || (hasDefault && this.shape.key.includes(column));
    }

    public kept(column: number, typed: string): string {
        return typedDate(this.engine, this.columns[column]!.kind, typed);
    }

    public named(column: number, value: string): string | undefined {
        return this.names.get(this.referenceOf(column))?.get(value);
    }

    /** The grid only offers sorting and filtering if this exists. The model does both itself. */
    public readonly arrange = (): never => {
        throw new Error("The server arranges the rows of a table.");
    };

    public async rows(first: number, count: number, firstColumn: number, endColumn: number): Promise<RowWindow> {
        const rows = this.loaded.slice(first, first + count);
        return {
            rows: rows.map(({ values }) => values.slice(firstColumn, endColumn)),
            cut: rows.flatMap(({ cut }, row) =>
                [...(cut ?? [])].flatMap(([column, length]): [number, number, number][] =>
                    column >= firstColumn && column < endColumn ? [[row, column - firstColumn, length]] : [],
                ),
            ),
        };
    }

    public async value(row: number, column: number): Promise<string | Uint8Array | null> {
        const { values, cut } = this.loaded[row]!;
        if (!cut?.has(column)) {
            return values[column]!;
        }
        this.checkKey();
        const length = cut.get(column)!;
        if (length > mostBytes) {
            throw new Error(`This value has ${counted(length, "byte")}, too many to show. Save it to a file.`);
        }
        return tableRequests.value(this.tab, this.place, this.keyOf(values), column);
    }

    public savedAt(row: number, column: number): SavedValue {
        const { values, cut } = this.loaded[row]!;
        const value = values[column]!;
        return { key: this.keyOf(values), value, length: cut?.get(column) ?? (value?.length ?? 0) / 2 };
    }

    /** Truncated values are requested together. */
    public async column(column: number, first: number, count: number): Promise<PackedValues> {
        const rows: Row[] = [];
        let length = 0;
        for (const row of this.loaded.slice(first, first + count)) {
            rows.push(row);
            length += row.cut?.get(column) ?? 0;
            if (length > mostAtOnce) {
                break;
            }
        }
        const cut = rows.filter((row) => row.cut?.has(column));
        if (cut.length > 0) {
            this.checkKey();
        }
        const whole = new Map<Row, string | Uint8Array | null>();
        for (let at = 0; at < cut.length; at += keysAtOnce) {
            const asked = cut.slice(at, at + keysAtOnce);
            const keys = asked.map(({ values }) => this.keyOf(values));
            const values = await tableRequests.values(this.tab, this.place, keys, column);
            asked.forEach((row, number) => whole.set(row, values[number]!));
        }
        return packValues(
            rows.map((row) => {
                const value = row.values[column]!;
                return whole.has(row) ? whole.get(row)! : value && shapeValue(this.columns[column]!, value);
            }),
        );
    }

    public async sridOf(column: number): Promise<number | undefined> {
        const { name } = this.columns[column]!;
        return (await tableRequests.srids(this.tab, this.place)).find(([declared]) => declared.toLowerCase() === name.toLowerCase())?.[1];
    }

    /** Requests the first rows, at least `atLeast` of them if they exist. Returns a function that replaces the old rows with them. */
    public async begin(query: TableQuery, signal: AbortSignal, atLeast = 0): Promise<() => void> {
        const hasKey = this.shape.key.length > 0;
        const pages: [page: TablePage, wanted: number][] = [];
        let count = 0;
        do {
            const wanted = hasKey ? Math.max(pageRows, Math.min(atLeast - count, mostAgain)) : Math.max(firstRowsWithoutKey, atLeast);
            const page = await until(signal, tableRequests.page(this.tab, this.place, query, pages.at(-1)?.[0].end, wanted));
            signal.throwIfAborted();
            pages.push([page, wanted]);
            count += page.rows.length;
        } while (pages.at(-1)![0].end && count < atLeast);
        return () => {
            this.query = query;
            this.placed.clear();
            this.loaded = [];
            pages.forEach(([page, wanted]) => this.take(page, wanted));
        };
    }

    /** Appends the next page. */
    public async more(signal: AbortSignal, wanted = pageRows): Promise<void> {
        const { query, end } = this;
        const hasKey = end !== undefined;
        const count = hasKey ? wanted : this.loaded.length + Math.max(wanted, this.loaded.length);
        const page = await until(signal, tableRequests.page(this.tab, this.place, query, end, count));
        if (query === this.query && end === this.end) {
            this.loaded = hasKey ? this.loaded : [];
            this.take(page, count);
        }
    }

    /** Marks all names for another request when they are needed next. Until then the known ones are used. */
    public doubtNames(): void {
        this.doubted = new Map([...this.names].map(([reference, names]) => [reference, new Set(names.keys())]));
    }

    /** Loads the names that these values refer to, unless they are known. Returns whether any were loaded. */
    public async learnNames(cells: readonly (readonly [column: number, value: string | null])[]): Promise<boolean> {
        const learned = await Promise.all(
            this.naming.map(async (column) => {
                const reference = this.referenceOf(column);
                if (!this.shape.references[reference]!.telling) {
                    return false;
                }
                const known = this.names.get(reference) ?? new Map<string, string | undefined>();
                const doubted = this.doubted.get(reference);
                this.names.set(reference, known);
                const values = new Set(cells.flatMap(([of, value]) => (of === column && value !== null ? value : [])));
                const missing = [...values].filter((value) => !known.has(value) || doubted?.has(value));
                // Marked as known now, so that no other call requests them as well.
                for (const value of missing) {
                    known.set(value, known.get(value));
                    doubted?.delete(value);
                }
                for (let at = 0; at < missing.length; at += pageRows) {
                    const asked = missing.slice(at, at + pageRows);
                    const names = new Map(await tableRequests.labels(this.tab, this.place, reference, asked));
                    asked.forEach((value) => known.set(value, names.get(value)));
                }
                return missing.length > 0;
            }),
        );
        return learned.includes(true);
    }

    /** The loaded row with this name. */
    public rowNamed(name: string): (string | null)[] | undefined {
        return this.loaded[this.indexOf(name)]?.values;
    }

    /** Replaces a row with its saved values, or appends it. */
    public put(name: string, values: (string | null)[], cut: readonly (readonly [column: number, length: number])[]): void {
        const row: Row = { values, ...(cut.length > 0 && { cut: new Map(cut) }) };
        const known = this.indexOf(name);
        const at = known >= 0 ? known : this.loaded.length;
        this.loaded[at] = row;
        const newName = this.nameOf(values);
        this.places!.delete(name);
        this.places!.set(newName, at);
        this.placed.add(newName);
    }

    /** Updates some columns of a row with their current values from the database. */
    public renew(name: string, conflict: Pick<Conflict, "now" | "cut">): void {
        const [now, cut] = [byName(conflict.now ?? {}), byName(conflict.cut ?? {})];
        const row = this.loaded[this.indexOf(name)];
        if (row) {
            const values = this.columns.map((column, at) => (column.name in now ? now[column.name]! : row.values[at]!));
            const lengths = this.columns.flatMap((column, at): [number, number][] => {
                const length = column.name in now ? cut[column.name]?.length : row.cut?.get(at);
                return length === undefined ? [] : [[at, length]];
            });
            this.put(name, values, lengths);
        }
    }

    public remove(names: ReadonlySet<string>): void {
        this.places = undefined;
        this.loaded = this.loaded.filter(({ values }) => !names.has(this.nameOf(values)));
    }

    private take({ rows, cut, end }: TablePage, wanted: number): void {
        this.places = undefined;
        const fresh = rows.map((values): Row => ({ values }));
        for (const [row, column, length] of cut) {
            (fresh[row]!.cut ??= new Map()).set(column, length);
        }
        this.loaded = this.loaded.concat(
            this.placed.size > 0 ? fresh.filter(({ values }) => !this.placed.has(this.nameOf(values))) : fresh,
        );
        this.end = this.shape.key.length > 0 ? end : undefined;
        this.isComplete = rows.length < wanted;
    }

    /** Throws an error if the rest of a truncated value can't be read. */
    private checkKey(): void {
        if (this.shape.key.length === 0) {
            throw new Error(
                "Only the beginning of this value has been loaded. The table has no key to find the rest, so use a query to read it.",
            );
        }
    }

    private keyOf(values: readonly (string | null)[]): (string | null)[] {
        return this.shape.key.map((column) => values[column]!);
    }

    private nameOf(values: readonly (string | null)[]): string {
        return rowName(this.keyOf(values));
    }

    private indexOf(name: string): number {
        this.places ??= new Map(this.loaded.map(({ values }, at) => [this.nameOf(values), at]));
        return this.places.get(name) ?? -1;
    }

    private numberOf(name: string): number[] {
        const number = this.columns.findIndex((column) => column.name === name);
        return number < 0 ? [] : [number];
    }

    private referenceOf(column: number): number {
        const { name } = this.columns[column]!;
        return this.shape.references.findIndex(({ columns }) => columns.length === 1 && columns[0] === name);
    }
}
