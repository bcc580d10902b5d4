import type { EntityType } from "../../../backend/azure-storage/tables/entityValues.ts";
import type { TableAddress } from "../../../backend/azure-storage/tables/requests.ts";
import type { Order } from "../../../backend/sessions/requests.ts";
import type { GridModel } from "../../grid/gridModel.ts";
import { PagedModel, type WantedRows } from "../../grid/pagedModel.ts";
import { entityFilter } from "./entityFilter.ts";
import type { EntityState } from "./entityState.ts";
import { EntityRows, TIMESTAMP } from "./entityRows.ts";

/** How many entities below the user's position are read again during a refresh. */
const entitiesBelow = 1000;

/** The entities of a table in a grid. The service filters them, and returns them page by page as the user scrolls. */
export class EntityModel extends PagedModel {
    public readonly entities: EntityRows;
    public readonly account: string;
    public readonly table: string;
    /** The etags of changed entities from when the change began, by row name. */
    public etags: ReadonlyMap<string, string> = new Map();
    /** Called when the filters change, so that they can be restored after a restart. */
    public onWanted: (wanted: Pick<EntityState, "filters" | "where">) => void = () => {};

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

    public get address(): TableAddress {
        return { account: this.account, table: this.table };
    }

    /** Returns the filter for the service. Throws an error if a filter is invalid. */
    public filterText(filters: GridModel["filters"] = this.filters, where = this.where): string {
        const conditions = [...filters].map(([column, typed]) => entityFilter(this.entities.columns[column]!, typed));
        const own = where.trim();
        return [...conditions, own && conditions.length > 0 ? `(${own})` : own].filter((text) => text !== "").join(" and ");
    }

    /** Reads the entities again. Scroll position, selection and unsaved changes stay. */
    public async refresh(): Promise<void> {
        // Only the entities up to the user's position are read now. Others follow when they are needed.
        await this.read({}, Math.min(this.entities.count, this.lastUsed + entitiesBelow));
    }

    /** Returns the column's number. */
    public addColumn(name: string, type: EntityType): number {
        const column = this.entities.columnNamed(name, type);
        this.takeColumns();
        this.columns.unhide(column);
        return column;
    }

    protected override async arrange(order: Order[], filters: GridModel["filters"]): Promise<void> {
        if (order.length > 0) {
            this.problem = "The service only returns entities in the order of their keys.";
            this.changed(0, 0);
        } else {
            await this.read({ filters });
        }
    }

    protected override async readWanted({ filters, where }: WantedRows, atLeast?: number): Promise<boolean> {
        const asked = atLeast === undefined ? this.asking : undefined;
        const hasCome = await this.work(
            "Reading entities",
            async (signal) => {
                const put = await this.entities.begin(this.filterText(filters, where), signal, atLeast);
                this.hasOtherRows ||= filters !== this.filters || where !== this.where;
                this.putRows(() => {
                    put();
                    Object.assign(this, { filters, where, hasBegun: true });
                }, asked);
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
