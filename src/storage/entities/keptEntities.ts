// Stores unsaved changes in the tab's text, so that they survive a restart or a crash of the window.
import type { EntityType } from "../../../backend/azure-storage/tables/entityValues.ts";
import type { RowChange } from "../../grid/rowChanges.ts";
import { counted } from "../../pieces/shownTimes.ts";
import { tell } from "../../pieces/toasts.tsx";
import { readTabText, writeTabText } from "../../stores/workspaceStore.ts";
import type { EntityModel } from "./entityModel.ts";

type Cells = [column: string, value: string | null][];

interface KeptEntity extends Pick<RowChange, "isNew" | "isDeleted"> {
    name: string;
    key: (string | null)[];
    etag: string | undefined;
    values: Cells;
    before: Cells;
}

interface Kept {
    /** The address of the tables to which the changes belong. */
    address?: string;
    /** The types for the changed values. */
    columns: [name: string, type: EntityType][];
    rows: KeptEntity[];
}

/** A change applies to the entity's version when the change began, even if the entity has been read again since. */
function renewEtags(model: EntityModel): void {
    model.etags = new Map(
        [...model.changes.rows].flatMap(([name, { isNew }]): [string, string][] => {
            const etag = isNew ? undefined : (model.etags.get(name) ?? model.entities.entityNamed(name)?.etag);
            return etag === undefined ? [] : [[name, etag]];
        }),
    );
}

/** Changes to tables with this name in other accounts that the saved account led to earlier. They are kept until it leads there again. */
const madeElsewhere = new WeakMap<EntityModel, readonly Kept[]>();

function keptOf(model: EntityModel, address: string | undefined): Kept {
    const { columns } = model.entities;
    const used = new Set<number>();
    const cells = (values: RowChange["values"]): Cells =>
        [...values].map(([column, value]) => {
            used.add(column);
            return [columns[column]!.name, value];
        });
    const rows = [...model.changes.rows].map(([name, { key, isNew, isDeleted, values, before }]): KeptEntity => ({
        name,
        key: [...key],
        isNew,
        isDeleted,
        etag: model.etags.get(name),
        values: cells(values),
        before: cells(before),
    }));
    return { address, columns: [...used].map((column) => [columns[column]!.name, columns[column]!.type]), rows };
}

export function keepChanges(tab: string, model: EntityModel): void {
    renewEtags(model);
    const kept = [keptOf(model, model.entities.address), ...(madeElsewhere.get(model) ?? [])];
    writeTabText(tab, () => (kept.some(({ rows }) => rows.length > 0) ? JSON.stringify(kept) : ""));
}

function takeUp(model: EntityModel, { columns, rows }: Pick<Kept, "columns" | "rows">): void {
    const numbers = new Map(columns.map(([name, type]) => [name, model.entities.columnNamed(name, type)]));
    const numbered = (cells: Cells): RowChange["values"] => new Map(cells.map(([column, value]) => [numbers.get(column)!, value]));
    model.etags = new Map(rows.flatMap(({ name, etag }): [string, string][] => (etag === undefined ? [] : [[name, etag]])));
    model.changes.restore(
        new Map(rows.map(({ name, values, before, ...row }) => [name, { ...row, values: numbered(values), before: numbered(before) }])),
    );
}

/** Restores the stored changes of a newly opened table, before the columns of the first entities are added. */
export async function takeKeptChanges(tab: string, model: EntityModel): Promise<void> {
    const text = await readTabText(tab);
    if (text === "") {
        return;
    }
    // Earlier versions only stored the changes for one account.
    const [last, ...others] = [JSON.parse(text) as Kept | Kept[]].flat();
    model.entities.address = last!.address;
    madeElsewhere.set(model, others);
    takeUp(model, last!);
}

/** Keeps each change with the table to which it belongs. `before` is the address of the tables to which the current changes belong. */
export function partChanges(model: EntityModel, before: string): void {
    const { address } = model.entities;
    const mine = keptOf(model, before);
    const all = [mine, ...(madeElsewhere.get(model) ?? [])].filter(({ rows }) => rows.length > 0);
    madeElsewhere.set(
        model,
        all.filter((kept) => kept.address !== address),
    );
    takeUp(model, all.find((kept) => kept.address === address) ?? { columns: [], rows: [] });
    const count = mine.rows.length;
    if (count > 0) {
        const [were, them] = count === 1 ? ["was", "it"] : ["were", "them"];
        tell(
            `The account now leads elsewhere. ${counted(count, "change")} to ${model.table} ${were} made in the previous account and won't be saved here. To get ${them} back, connect to that account again.`,
            { failed: true },
        );
    }
}
