import type { EntityType } from "../../../backend/azure-storage/tables/entityValues.ts";
import type { TableAddress } from "../../../backend/azure-storage/tables/requests.ts";
import type { Order } from "../../../backend/sessions/requests.ts";
import type { GridModel } from "../../grid/gridModel.ts";
import { PagedModel } from "../../grid/pagedModel.ts";
import { entityFilter } from "./entityFilter.ts";
import type { EntityState } from "./entityState.ts";
import { EntityRows, TIMESTAMP } from "./entityRows.ts";

/** The entities of a table in a grid. The service filters them, and gives them page by page while the user goes on. */
export class EntityModel extends PagedModel {
    public readonly entities: EntityRows;
    public readonly account: string;
    public readonly table: string;
    /** A condition in the service's own words. */
    public where: string;
    public showsWhere: boolean;
    /** Of the entities that are to be changed, as they were when the change began; by the rows' names. */
    public etags: ReadonlyMap<string, string> = new Map();
    /** Told when the user wants other entities, so that they can be wanted again after a restart. */
    public onWanted: (wanted: Pick<EntityState, "filters" | "where">) => void = () => {};
    /** Told when the account leads to other tables than those at this address, from which the entities were until now. */
    public onOtherTables: (before: string) => void = () => {};

    public constructor({ account, table, filters, where }: EntityState) {
        const entities = new EntityRows(account, table);
        super(entities);
        this.entities = entities;
        this.account = account;
        this.table = table;
        this.where = where;
        this.showsWhere = where !== "";
        this.filters = new Map(filters.map(({ name, type, typed }) => [entities.columnNamed(name, type), typed]));
        this.takeColumns();
        this.columns.hide(TIMESTAMP);
        this.showsFilters = true;
    }

    /** The table itself, wherever the account leads by now. */
    public get address(): TableAddress {
        return { account: this.account, table: this.table, address: this.entities.address };
    }

    /** What the service is asked for. Throws what is wrong with a filter. */
    public filterText(filters: GridModel["filters"] = this.filters, where = this.where): string {
        const conditions = [...filters].map(([column, typed]) => entityFilter(this.entities.columns[column]!, typed));
        const own = where.trim();
        return [...conditions, own && conditions.length > 0 ? `(${own})` : own].filter((text) => text !== "").join(" and ");
    }

    /** Reads the entities anew. The place, what is chosen and what waits to be saved stay. */
    public async refresh(): Promise<void> {
        await this.read(this.filters, this.where, this.entities.count);
    }

    public async setWhere(where: string): Promise<void> {
        if (await this.read(this.filters, where)) {
            this.choose({ row: 0, column: this.selection.active.column }, "cell", "new");
        }
    }

    /** A condition that is hidden holds no more. */
    public toggleWhere(): void {
        this.showsWhere = !this.showsWhere;
        this.changed();
        if (!this.showsWhere && this.where !== "") {
            void this.setWhere("");
        }
    }

    /** Answers its number. */
    public addColumn(name: string, type: EntityType): number {
        const column = this.entities.columnNamed(name, type);
        this.takeColumns();
        this.columns.unhide(column);
        return column;
    }

    public get isFiltered(): boolean {
        return this.filters.size > 0 || this.where !== "";
    }

    public async showAll(): Promise<void> {
        if (await this.read(new Map(), "")) {
            this.showsWhere = false;
            this.choose({ row: 0, column: this.selection.active.column }, "cell", "new");
        }
    }

    protected override async arrange(order: Order[], filters: GridModel["filters"]): Promise<void> {
        if (order.length > 0) {
            this.problem = "The service gives entities in the order of their keys, and has no other order.";
            this.changed(0, 0);
        } else if (await this.read(filters, this.where)) {
            this.choose({ row: 0, column: this.selection.active.column }, "cell", "new");
        }
    }

    /** Answers whether they came. */
    private async read(filters: GridModel["filters"], where: string, atLeast?: number): Promise<boolean> {
        const hasCome = await this.work(
            "Reading entities",
            async (signal) => {
                const before = this.entities.address;
                await this.entities.begin(this.filterText(filters, where), signal, atLeast);
                if (before !== undefined && before !== this.entities.address) {
                    this.onOtherTables(before);
                }
                Object.assign(this, { filters, where, hasBegun: true });
                this.takeRows();
                return true;
            },
            "arranges",
        );
        if (!hasCome) {
            return false;
        }
        const { columns } = this.entities;
        this.onWanted({
            filters: [...filters].map(([column, typed]) => ({ name: columns[column]!.name, type: columns[column]!.type, typed })),
            where,
        });
        return true;
    }
}
