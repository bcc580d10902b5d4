import type { TableQuery } from "../../backend/table-explorer/queryBuilder/tableQuery.ts";
import type { TablePlace, TableShape } from "../../backend/table-explorer/requests.ts";
import type { Order } from "../../backend/sessions/requests.ts";
import { PagedModel, type WantedRows } from "../grid/pagedModel.ts";
import { tableFilters } from "./tableFilters.ts";
import { tableRequests, until } from "./tableRequests.ts";
import { TableRows } from "./tableRows.ts";
import type { TableStep } from "./tableState.ts";

/** How many rows below the user's position are read again during a refresh. */
const rowsBelow = 1000;

/** The rows of a table in a grid. The server sorts and filters them, and returns them page by page as the user scrolls. */
export class TableModel extends PagedModel {
    public readonly tableRows: TableRows;
    public readonly place: TablePlace;
    public readonly shape: TableShape;
    /** The number of all matching rows, once the user has asked for it. */
    public total: number | undefined;
    /** Called when the filters or the order change, so that they can be restored after a restart. */
    public onWanted: (wanted: Pick<TableStep, "filters" | "where" | "order">) => void = () => {};
    /** Columns that the filters use, but that no longer exist. */
    public readonly missing: readonly string[];
    /** The values that columns can have, if their definitions list them. */
    public listedValues: ReadonlyMap<number, string[]> = new Map();
    private readonly tab: string;

    public constructor(tab: string, place: TablePlace, shape: TableShape, mayChange: boolean, { filters, where, order }: TableStep) {
        const rows = new TableRows(tab, place, shape, mayChange);
        super(rows);
        this.tab = tab;
        this.place = place;
        this.shape = shape;
        this.tableRows = rows;
        this.where = where ?? "";
        this.showsWhere = this.where !== "";
        this.filters = new Map(Object.entries(filters).flatMap(([name, typed]) => this.numberOf(name).map((column) => [column, typed])));
        this.missing = Object.keys(filters).filter((name) => this.numberOf(name).length === 0);
        this.order = (order ?? []).flatMap(({ column, descending }) =>
            this.numberOf(column).map((number): Order => ({ column: number, descending })),
        );
        this.showsFilters = true;
    }

    /** The query that requests the current rows from the back end. */
    public queryOf(
        order: readonly Order[] = this.order,
        filters: ReadonlyMap<number, string> = this.filters,
        where = this.where,
    ): TableQuery {
        const { columns } = this.shape;
        return {
            filters: [...filters].flatMap(([column, typed]) => tableFilters(columns[column]!, typed)),
            ...(where.trim() !== "" && { where }),
            order: order.map(({ column, descending }) => ({ column: columns[column]!.name, descending })),
        };
    }

    /** Reads the rows again. Scroll position, selection and unsaved changes stay. */
    public async refresh(): Promise<void> {
        this.total = undefined;
        this.tableRows.doubtNames();
        // Only the rows up to the user's position are read now. Others follow when they are needed.
        await this.read({}, Math.min(this.tableRows.count, this.lastUsed + rowsBelow));
    }

    public async count(): Promise<void> {
        this.total = await this.work("Counting all rows", (signal) =>
            until(signal, tableRequests.count(this.tab, this.place, this.queryOf())),
        );
        this.changed(0, 0);
    }

    protected override async arrange(order: Order[], filters: ReadonlyMap<number, string>): Promise<void> {
        await this.read({ order, filters });
    }

    private numberOf(name: string): number[] {
        const number = this.shape.columns.findIndex((column) => column.name === name);
        return number < 0 ? [] : [number];
    }

    protected override async readWanted({ order, filters, where }: WantedRows, atLeast?: number): Promise<boolean> {
        const query = this.queryOf(order, filters, where);
        const by = order[0] && this.shape.columns[order[0].column]!;
        const asked = atLeast === undefined ? this.asking : undefined;
        const isSlow = by?.isIndexed === false && this.shape.key.length > 0;
        const what = isSlow ? `Sorting by ${by.name}. No index begins with it, so the server reads all rows` : "Reading rows";
        const hasCome = await this.work(
            what,
            async (signal) => {
                const put = await this.tableRows.begin(query, signal, atLeast);
                const isOther = JSON.stringify(query) !== JSON.stringify(this.queryOf());
                this.hasOtherRows ||= filters !== this.filters || where !== this.where;
                this.putRows(() => {
                    put();
                    Object.assign(this, { order, filters, where, hasBegun: true, total: isOther ? undefined : this.total });
                }, asked);
                return true;
            },
            "arranges",
        );
        if (!hasCome) {
            return false;
        }
        this.tellWanted();
        return true;
    }

    private tellWanted(): void {
        const { columns } = this.shape;
        const { order } = this.queryOf();
        this.onWanted({
            filters: Object.fromEntries([...this.filters].map(([column, typed]) => [columns[column]!.name, typed])),
            ...(this.where !== "" && { where: this.where }),
            ...(order.length > 0 && { order }),
        });
    }

    /** Loads the names that the visible values refer to. */
    public override show(firstRow: number, endRow: number, columns: number[]): void {
        super.show(firstRow, endRow, columns);
        const { naming, held } = this.tableRows;
        const rows = Array.from({ length: Math.min(endRow, this.savedRowCount) - firstRow }, (_, at) => firstRow + at);
        void this.learnNames(naming.flatMap((column) => rows.map((row) => [column, held.cell(row, column)] as const)));
    }

    /** Typed values can refer to something, too. */
    public async learnTyped(): Promise<void> {
        if (this.tableRows.naming.length > 0) {
            await this.learnNames([...this.changes.rows.values()].flatMap(({ values }) => [...values]));
        }
    }

    /** The names are optional, so errors are ignored. */
    private async learnNames(cells: Parameters<TableRows["learnNames"]>[0]): Promise<void> {
        if (await this.tableRows.learnNames(cells).catch(() => false)) {
            this.changed();
        }
    }
}
