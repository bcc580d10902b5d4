import type { Order, Filter } from "../../backend/sessions/requests.ts";
import type { MenuEntries } from "../pieces/menus.tsx";
import { CellSelection, type Place } from "./cellSelection.ts";
import { ColumnLayout } from "./columnLayout.ts";
import type { Value } from "./copiedText.ts";
import { filtersOf } from "./filterText.ts";
import type { GridRows, GridSource } from "./gridSource.ts";
import { heldRows, RowBlocks, type ShownCells } from "./rowBlocks.ts";
import { RowChanges, rowName, type RowChange } from "./rowChanges.ts";
import { Stopped, Works, type Busy, type Does } from "./works.ts";

const widthUnmeasured = 120;
/** In pixels. */
export const ROW_HEIGHT = 24;

/** The order and filters of the rows. Filters contain the text typed above the columns, by column number in the source. */
export interface Arrangement {
    order: Order[];
    filters: ReadonlyMap<number, string>;
}

type Lasting<Result> = (signal: AbortSignal, say: (what: string) => void) => Promise<Result>;

/** Called when rows from `from` up to, but not including, `to` need drawing. `only` means that nothing but their values has arrived. */
type Listener = (from: number, to: number, only: boolean) => void;

/**
 * The state of a grid without its appearance: rows, selection, column layout and scroll position. It lives as long as its rows. The
 * component that shows it comes and goes with the tab.
 */
export class GridModel {
    public readonly source: GridSource;
    public readonly columns: ColumnLayout;
    public readonly selection = new CellSelection();
    public readonly changes = new RowChanges();
    /** The content that the column widths are based on. */
    public fitted: "nothing" | "titles" | "rows" = "nothing";
    /** How many columns have widths. The source may have added more since. */
    public fittedColumns = 0;
    /** Whether a filter has brought rows that weren't considered for the column widths. */
    public hasOtherRows = false;
    /** The widest that a text column becomes automatically (pixels). A UUID fits. */
    public widest = 320;
    /** The scroll position, in pixels. */
    public top = 0;
    public left = 0;
    public readonly works = new Works();
    /** Whether all rows have arrived. */
    public isComplete = false;
    /** Whether the current order or filter doesn't include the rows that have arrived since. */
    public isArrangedInPart = false;
    /** The latest error, for the user. */
    public problem: string | undefined;
    public order: Order[] = [];
    /** Whether the pointer is pressed on a cell. Its click may have ended the typing of a filter. */
    public isPressed = false;
    /** Whether the selected row is gone, so that another one has taken its place. Until the user selects a cell, nothing is changed there. */
    public hasLostRow = false;
    /** The text typed above the columns, by column number in the source. */
    public filters: ReadonlyMap<number, string> = new Map();
    public showsFilters = false;
    public search = "";
    public showsSearch = false;
    public showsValue = false;
    /** Stores the text being typed as a change. Must be called before saving. */
    public finishEditing: () => void = () => {};
    /** Additional entries for the menu of the cells. */
    public ownEntries: () => MenuEntries = () => [];
    /** Increases with every change except arriving values. */
    public version = 0;
    /** Increases when the rows are replaced or reordered. */
    public edition = 0;

    /** The latest requested arrangement, until its rows have arrived or the request has failed. */
    protected coming: Arrangement | undefined;
    private refusal: string | undefined;
    private cells: ShownCells;
    private rows: GridRows;
    /** The number of rows that have arrived, regardless of filters. */
    private arrivedRows = 0;
    private readonly listeners = new Set<Listener>();
    /** The numbers of the latest requested arrangement and of the current one. */
    private asked = 0;
    private taken = 0;

    public constructor(source: GridSource) {
        this.source = source;
        this.rows = source;
        this.columns = new ColumnLayout(source.columns.map(() => widthUnmeasured));
        this.cells = this.cellsOf(source, 0);
    }

    public subscribe = (listener: Listener): (() => void) => {
        this.listeners.add(listener);
        return () => this.listeners.delete(listener);
    };

    public changed(from = 0, to = Infinity): void {
        this.selection.keepWithin(this.rowCount);
        this.version += 1;
        this.listeners.forEach((listener) => listener(from, to, false));
    }

    /** The operation that the user is waiting for. */
    public get busy(): Busy | undefined {
        return this.works.latest("looks", "reads", "changes", "saves", "arranges");
    }

    /** The number of displayed rows: the loaded ones, followed by those that the user has added. */
    public get rowCount(): number {
        return this.cells.rowCount + this.changes.added.length;
    }

    /** The number of the source's rows that are loaded. There may be more until `isComplete` is true. */
    public get savedRowCount(): number {
        return this.cells.rowCount;
    }

    /** The last row that is visible or in use. */
    protected get lastUsed(): number {
        return Math.max(this.selection.active.row, Math.ceil(this.top / ROW_HEIGHT));
    }

    /** The rows in their current order. */
    public get shownRows(): GridRows {
        return this.rows;
    }

    public get isArranged(): boolean {
        return this.rows !== this.source;
    }

    public setRowCount(count: number, isComplete: boolean): void {
        const hasEnded = isComplete && !this.isComplete;
        const hasGrown = count !== this.arrivedRows;
        this.arrivedRows = count;
        this.isComplete = isComplete;
        if (!this.isArranged) {
            // Added rows stay at the end and stay selected.
            const here = this.cells.rowCount;
            if (this.changes.added.length > 0 && here > 0 && count > here) {
                this.selection.moveRows(here, count - here);
            }
            this.cells.rowCount = count;
        } else if (hasEnded) {
            void this.arrangeAgain();
        }
        if (hasGrown || hasEnded) {
            this.changed();
        }
    }

    /** Shows columns that the source has added. Its rows are then read again. */
    protected takeColumns(): void {
        const fresh = this.source.columns.slice(this.columns.known);
        if (fresh.length > 0) {
            this.columns.add(fresh.map(() => widthUnmeasured));
            this.reload();
        }
    }

    /** Reads all rows again, for example after a save. */
    public reload(rowCount = this.arrivedRows): void {
        this.arrivedRows = rowCount;
        if (this.isArranged) {
            void this.arrangeAgain();
        } else {
            this.cells = this.cellsOf(this.source, rowCount);
            this.changed();
        }
    }

    /** Undefined until the value has arrived, or if the database will supply the value of a new row. */
    public value(row: number, column: number): Value | undefined {
        const change = this.changeOf(row);
        return change?.values.has(column) ? change.values.get(column) : this.cells.cell(row, column);
    }

    /** The value in the database. */
    public savedValue(row: number, column: number): Value | undefined {
        return this.cells.cell(row, column);
    }

    /** Whether `savedValue` returns only the beginning. */
    public isCut(row: number, column: number): boolean {
        return this.cutFrom(row, column) !== undefined;
    }

    /** The length of the complete value if `savedValue` returns only the beginning. */
    public cutFrom(row: number, column: number): number | undefined {
        return this.cells.cutFrom(row, column);
    }

    /** The complete value, including the user's change. */
    public async wholeValue(row: number, column: number): Promise<string | Uint8Array | null> {
        const change = this.changeOf(row);
        if (change?.isNew || change?.values.has(column)) {
            return change.values.get(column) ?? null;
        }
        return this.rows.value(row, column);
    }

    /** Null if the row can't be identified; undefined until its key has arrived. */
    public keyOf(row: number): Value[] | null | undefined {
        const columns = this.source.key ?? [];
        const key = columns.map((column) => this.cells.cell(row, column));
        if (key.includes(undefined)) {
            return undefined;
        }
        return key.length === 0 || key.includes(null) || columns.some((column) => this.cells.cutFrom(row, column))
            ? null
            : (key as Value[]);
    }

    /** The name under which the row's changes are kept. */
    public nameOf(row: number): string | undefined {
        if (row >= this.cells.rowCount) {
            return this.changes.added[row - this.cells.rowCount];
        }
        const key = this.keyOf(row);
        return key ? rowName(key) : undefined;
    }

    /** The number of the row with this name, or -1. */
    public rowNamed(name: string): number {
        let row = 0;
        while (row < this.rowCount && this.nameOf(row) !== name) {
            row++;
        }
        return row < this.rowCount ? row : -1;
    }

    public changeOf(row: number): RowChange | undefined {
        return this.changes.rows.size > 0 ? this.changes.rows.get(this.nameOf(row) ?? "") : undefined;
    }

    /** For a cell with a checkbox, whether it is checked. The component that shows the grid handles clicks on it. */
    public tickOf(_row: number, _column: number): boolean | undefined {
        return undefined;
    }

    /** Loads missing cells. Listeners are notified when they have arrived. */
    public show(firstRow: number, endRow: number, columns: number[]): void {
        this.cells.show(firstRow, Math.min(endRow, this.cells.rowCount), [...columns, ...(this.source.key ?? [])]);
    }

    /** The arrangement that the next change builds on: the latest request, even if its rows haven't arrived yet. */
    public get wanted(): Arrangement {
        return this.coming ?? this;
    }

    public async sortBy(column: number, descending: boolean, adds: boolean): Promise<void> {
        const others = adds ? this.wanted.order.filter((order) => order.column !== column) : [];
        await this.arrange([...others, { column, descending }], this.wanted.filters);
    }

    /** Sorts ascending, then descending, then not at all. */
    public async sortNext(column: number): Promise<void> {
        const now = this.wanted.order.find((order) => order.column === column);
        await (now?.descending ? this.unsort(column) : this.sortBy(column, now !== undefined, false));
    }

    public async unsort(column: number): Promise<void> {
        const { order, filters } = this.wanted;
        await this.arrange(
            order.filter((by) => by.column !== column),
            filters,
        );
    }

    public async filterBy(column: number, typed: string): Promise<void> {
        const filters = new Map(this.wanted.filters).set(column, typed);
        if (this.filtersOf(column, typed).length === 0) {
            filters.delete(column);
        }
        await this.arrange(this.wanted.order, filters);
    }

    private filtersOf(column: number, typed: string): Filter[] {
        return filtersOf(column, typed, this.source.columns[column]!.kind);
    }

    public async clearFilters(): Promise<void> {
        await this.arrange(this.wanted.order, new Map());
    }

    /** Runs an operation that may take time, when its turn comes. Returns undefined if it was cancelled or failed; the user is told why. */
    public async work<Result>(what: string, task: Lasting<Result>, does: Does = "looks"): Promise<Result | undefined> {
        if (does !== "grows") {
            this.problem = undefined;
        }
        const tell = (): void => this.changed(0, 0);
        try {
            return await this.works.run(does, what, task, tell);
        } catch (error) {
            if (!(error instanceof Stopped)) {
                this.problem = (error as Error).message;
            }
            return undefined;
        } finally {
            this.changed();
        }
    }

    /** Explains why the user's last action had no effect. Unlike a failure, this disappears once the user selects another cell. */
    public refuse(why: string): void {
        this.refusal = why;
        this.problem = why;
        this.changed(0, 0);
    }

    public choose(place: Place, ...how: [extent: CellSelection["extent"], manner: "new" | "add" | "extend"]): void {
        const row = Math.max(0, Math.min(this.rowCount - 1, place.row));
        const column = Math.max(0, Math.min(this.columns.count - 1, place.column));
        this.selection.choose({ row, column }, ...how);
        this.problem = this.problem === this.refusal ? undefined : this.problem;
        this.hasLostRow = false;
        this.changed();
    }

    protected async arrange(order: Order[], filters: ReadonlyMap<number, string>): Promise<void> {
        if (await this.arrangeAgain({ order, filters })) {
            this.choose({ row: 0, column: this.selection.active.column }, "cell", "new");
        }
    }

    /** Sorts and filters again to include new rows. The scroll position stays. Returns whether the requested arrangement is now shown. */
    private async arrangeAgain({ order, filters } = this.wanted): Promise<boolean> {
        const coming = { order, filters };
        this.coming = coming;
        const wanted: Filter[] = [...filters].flatMap(([column, typed]) => this.filtersOf(column, typed));
        const what = wanted.length > 0 ? "Filtering" : "Sorting";
        const number = (this.asked += 1);
        const isTaken = await this.work(
            `${what} ${this.arrivedRows.toLocaleString("en")} rows`,
            async (signal) => {
                let arranged;
                let isComplete;
                do {
                    ({ isComplete } = this);
                    arranged =
                        order.length === 0 && wanted.length === 0
                            ? { rowCount: this.arrivedRows, rows: this.source }
                            : await this.source.arrange!(order, wanted, signal);
                    // The last rows may have arrived in the meantime.
                } while (!isComplete && this.isComplete && !signal.aborted);
                // A result that arrives after the cancellation is still used, since the previous rows may no longer exist.
                if (number < this.taken) {
                    return false;
                }
                this.taken = number;
                this.order = order;
                this.hasOtherRows ||= filters !== this.filters;
                this.filters = filters;
                this.rows = arranged.rows;
                this.isArrangedInPart = this.isArranged && !isComplete;
                this.cells = this.cellsOf(arranged.rows, arranged.rows === this.source ? this.arrivedRows : arranged.rowCount);
                return true;
            },
            "arranges",
        );
        if (this.coming === coming) {
            this.coming = undefined;
            this.changed();
        }
        return isTaken === true;
    }

    /** Loads the rows before `end` that exist but aren't loaded yet. */
    public async reach(_end: number, _signal: AbortSignal): Promise<void> {}

    /** Responses for rows that are no longer shown have no effect, since their blocks have been replaced. */
    private cellsOf(rows: GridRows, rowCount: number): ShownCells {
        this.edition += 1;
        const { held } = rows;
        if (held) {
            return heldRows({ held }, rowCount);
        }
        const blocks: RowBlocks = new RowBlocks(rows, this.source.columns.length, rowCount, {
            arrived: (from, to) => {
                if (blocks === this.cells) {
                    this.listeners.forEach((listener) => listener(from, to, true));
                }
            },
            failed: ({ message }) => {
                if (blocks === this.cells && !this.busy) {
                    this.problem = message;
                    this.changed(0, 0);
                }
            },
        });
        return blocks;
    }
}
