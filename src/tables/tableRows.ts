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

const pageRows = 200;
/** So many are asked for at once where they were here before. */
const mostAgain = 5000;
/** Without a key the rows are read from the beginning each time, so each time there are as many again. */
const firstRowsWithoutKey = 1000;

/** Of values that have to be asked for, in bytes; one more may come. */
const mostAtOnce = 4_000_000;
/** In bytes. More would fill the memory, and the window can't show them. */
const mostBytes = 100_000_000;
/** Servers take their time for longer conditions. */
const keysAtOnce = 100;

interface Row {
    values: (string | null)[];
    /** The whole lengths of the values that were cut, by their columns. */
    cut?: Map<number, number>;
}

/** A value as the database has it, with its row's key. */
export interface SavedValue {
    key: (string | null)[];
    /** What is shown of it, and how long it is as a whole: in bytes for a binary one. */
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
    /** Nothing can be typed meanwhile: it would be lost, or saved twice. */
    public isSaving = false;
    /** The table has been opened again, and nobody sees these rows any more. */
    public isReplaced = false;
    /** The save whose answer isn't here yet, or was lost. */
    public save: string | undefined;
    private readonly tab: string;
    private readonly place: TablePlace;
    private readonly shape: TableShape;
    private query: TableQuery = { filters: [], order: [] };
    private loaded: Row[] = [];
    /** Where each row stands, by its name; made when it is asked for. */
    private places: Map<string, number> | undefined;
    private end: PageEnd | undefined;
    /** Rows that were saved here and stay where they are, whatever their order. A later page may bring them again. */
    private readonly placed = new Set<string>();
    /** By the number of the reference, then by the value; nothing for a value whose name was asked for and isn't known. */
    private readonly names = new Map<number, Map<string, string | undefined>>();
    /** Names that may have changed since they were asked for. */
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
        if (this.isSaving) {
            return "the changes are being saved";
        }
        return this.save === undefined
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

    public named(column: number, value: string): string | undefined {
        return this.names.get(this.referenceOf(column))?.get(value);
    }

    /** The grid offers to sort and to filter where there is this; the model sees to both. */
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
            throw new Error(`This value has ${counted(length, "byte")}, too many to be shown. Save it in a file.`);
        }
        return tableRequests.value(this.tab, this.place, this.keyOf(values), column);
    }

    public savedAt(row: number, column: number): SavedValue {
        const { values, cut } = this.loaded[row]!;
        const value = values[column]!;
        return { key: this.keyOf(values), value, length: cut?.get(column) ?? (value?.length ?? 0) / 2 };
    }

    /** Those that the rows have only the beginnings of are asked for together. */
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

    /** Asks for the first rows, `atLeast` so many if there are; the old ones stay until these have arrived. */
    public async begin(query: TableQuery, signal: AbortSignal, atLeast = 0): Promise<void> {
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
        this.query = query;
        this.placed.clear();
        this.loaded = [];
        pages.forEach(([page, wanted]) => this.take(page, wanted));
    }

    /** Adds the next page behind the others. */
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

    /** What values name is asked for again where it is needed. Until then it stays as it was known. */
    public doubtNames(): void {
        this.doubted = new Map([...this.names].map(([reference, names]) => [reference, new Set(names.keys())]));
    }

    /** Fetches what these values name, as far as it isn't known. Answers whether anything was learned. */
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
                // Nobody else asks for them meanwhile.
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

    /** The row as it is shown, by the name under which its changes are kept. */
    public rowNamed(name: string): (string | null)[] | undefined {
        return this.loaded[this.indexOf(name)]?.values;
    }

    /** Puts what was saved in the place of what was read. */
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

    /** Puts what some columns of a row hold now in the place of what was read. */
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

    /** For the rest of a value. */
    private checkKey(): void {
        if (this.shape.key.length === 0) {
            throw new Error("Only the beginning of this value is here, and no key leads to the rest. Read it by a query of your own.");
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
