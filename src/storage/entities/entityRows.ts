import { cellOf, ownTypeAt, valueIn, type EntityType } from "../../../backend/azure-storage/tables/entityValues.ts";
import type { TableAddress } from "../../../backend/azure-storage/tables/requests.ts";
import type { Entity } from "../../../backend/azure-storage/tables/tablePort.ts";
import type { ResultColumn, ValueKind } from "../../../backend/sessions/engineSession.ts";
import type { RowWindow } from "../../../backend/sessions/requests.ts";
import type { PagedSource } from "../../grid/pagedModel.ts";
import { rowName } from "../../grid/rowChanges.ts";
import { until } from "../../tables/tableRequests.ts";
import { ENTITY_FILTER_HINT } from "./entityFilter.ts";
import { entityRequests } from "./entityRequests.ts";

const pageEntities = 200;
/** The service returns at most this many entities at once. */
const mostAtOnce = 1000;

const kinds: Record<EntityType, ValueKind> = {
    String: "text",
    Int32: "integer",
    Int64: "integer",
    Double: "number",
    DateTime: "instant",
    Guid: "text",
    Binary: "binary",
    Boolean: "boolean",
};

export interface EntityColumn extends ResultColumn {
    type: EntityType;
}

export const columnOf = (name: string, type: EntityType): EntityColumn => ({ name, type, kind: kinds[type] });

export const TIMESTAMP = 2;
/** The columns that every entity has. */
const ownColumns = [columnOf("PartitionKey", "String"), columnOf("RowKey", "String"), columnOf("Timestamp", "DateTime")];

interface EntityPages {
    entities: Entity[];
    next: string | undefined;
}

/** The entities of a table that have been read so far. The columns are those of the entities that have arrived. */
export class EntityRows implements PagedSource {
    public readonly columns: EntityColumn[] = [...ownColumns];
    public readonly key = [0, 1];
    public readonly nothing = "missing";
    public readonly showsTypes = true;
    public readonly filterHint = ENTITY_FILTER_HINT;
    public readonly whyUnsorted = "only by their keys";
    public readonly noteAt = ownTypeAt;
    public readonly held = {
        cell: (row: number, column: number): string | null => (this.loaded[row] ? this.cell(this.loaded[row], column) : null),
    };
    public isComplete = false;
    public isSaving = false;
    private readonly place: TableAddress;
    private filter = "";
    private next: string | undefined;
    private loaded: Entity[] = [];
    private byName = new Map<string, Entity>();

    public constructor(account: string, table: string) {
        this.place = { account, table };
    }

    public get count(): number {
        return this.loaded.length;
    }

    /** The grid only offers filtering if this exists. The model does it itself. */
    public readonly arrange = (): never => {
        throw new Error("The service arranges the entities of a table.");
    };

    public whyFixed(column: number, isNewRow: boolean): string | undefined {
        if (column === TIMESTAMP) {
            return "the service sets it";
        }
        return column < TIMESTAMP && !isNewRow ? "an entity's keys can't be changed. Add a new entity, and delete this one" : undefined;
    }

    /** Invalid values stay as typed, and the list of changes shows what is wrong with them. */
    public kept(column: number, typed: string): string {
        const { type } = this.columns[column]!;
        const value = valueIn(typed, type);
        return value ? cellOf(value, type) : typed;
    }

    /** Returns the number of a column, and adds it if no entity has it yet. */
    public columnNamed(name: string, type: EntityType): number {
        const known = this.columns.findIndex((column) => column.name === name);
        return known >= 0 ? known : this.columns.push(columnOf(name, type)) - 1;
    }

    public async rows(first: number, count: number, firstColumn: number, endColumn: number): Promise<RowWindow> {
        const columns = this.columns.slice(firstColumn, endColumn);
        return {
            rows: this.loaded
                .slice(first, first + count)
                .map((entity) => columns.map((column, at) => this.cell(entity, firstColumn + at, column))),
            cut: [],
        };
    }

    public async value(row: number, column: number): Promise<string | Uint8Array | null> {
        const cell = this.cell(this.loaded[row]!, column);
        const value = cell === null ? undefined : valueIn(cell, this.columns[column]!.type);
        return value?.type === "Binary" ? Uint8Array.from(value.text.match(/../g) ?? [], (byte) => Number.parseInt(byte, 16)) : cell;
    }

    /** Reads the first entities. Returns a function that replaces the old ones with them. */
    public async begin(filter: string, signal: AbortSignal, atLeast = 0): Promise<() => void> {
        const read = await this.read(filter, undefined, atLeast, signal);
        return () => {
            Object.assign(this, { filter, loaded: [], byName: new Map() });
            this.take(read);
        };
    }

    public async more(signal: AbortSignal, count = 1): Promise<void> {
        const { filter, next, loaded } = this;
        const read = await this.read(filter, next, count, signal);
        // The entities may have been refreshed in the meantime.
        if (loaded === this.loaded && next === this.next) {
            this.take(read);
        }
    }

    /** Finds an entity by its row name. */
    public entityNamed(name: string): Entity | undefined {
        return this.byName.get(name);
    }

    public readonly nameOf = (entity: Entity): string => rowName([this.cell(entity, 0), this.cell(entity, 1)]);

    /** Replaces entities with their current state, and removes those that are null. New ones are added at the end. */
    public put(entities: ReadonlyMap<string, Entity | null>): void {
        const known = new Set<string>();
        const kept = this.loaded.flatMap((entity) => {
            const name = this.nameOf(entity);
            known.add(name);
            return entities.has(name) ? (entities.get(name) ?? []) : entity;
        });
        const fresh = [...entities].flatMap(([name, entity]) => (known.has(name) || !entity ? [] : entity));
        this.learnColumns(fresh);
        this.loaded = [...kept, ...fresh];
        this.byName = new Map(this.loaded.map((entity) => [this.nameOf(entity), entity]));
    }

    public cell(entity: Entity, at: number, { name, type } = this.columns[at]!): string | null {
        const own = [entity.partition, entity.row, entity.changed][at];
        if (own !== undefined) {
            return cellOf({ type, text: own }, type);
        }
        const value = Object.hasOwn(entity.values, name) ? entity.values[name] : undefined;
        return value ? cellOf(value, type) : null;
    }

    /** A page may be empty although others follow, since the service only searches a limited number of entities at once. */
    private async read(filter: string, from: string | undefined, atLeast: number, signal: AbortSignal): Promise<EntityPages> {
        const entities: Entity[] = [];
        let next = from;
        do {
            const count = Math.min(mostAtOnce, Math.max(pageEntities, atLeast - entities.length));
            const page = await until(signal, entityRequests.page(this.place, filter, next, count));
            signal.throwIfAborted();
            entities.push(...page.entities);
            ({ next } = page);
        } while (next !== undefined && entities.length < Math.max(1, atLeast));
        return { entities, next };
    }

    private take({ entities, next }: EntityPages): void {
        this.learnColumns(entities);
        // Entities that were added here may be returned again.
        for (const entity of entities) {
            const name = this.nameOf(entity);
            if (!this.byName.has(name)) {
                this.byName.set(name, entity);
                this.loaded.push(entity);
            }
        }
        this.next = next;
        this.isComplete = next === undefined;
    }

    /** A new column gets the type of most of its values. */
    private learnColumns(entities: readonly Entity[]): void {
        const known = new Set(this.columns.map(({ name }) => name));
        const fresh = new Map<string, Map<EntityType, number>>();
        for (const { values } of entities) {
            for (const [name, { type }] of Object.entries(values)) {
                if (!known.has(name)) {
                    const types = fresh.get(name) ?? new Map<EntityType, number>();
                    fresh.set(name, types.set(type, (types.get(type) ?? 0) + 1));
                }
            }
        }
        for (const [name, types] of fresh) {
            const [[type]] = [...types].toSorted(([, one], [, other]) => other - one) as [[EntityType, number]];
            this.columns.push(columnOf(name, type));
        }
    }
}
