// Changes that wait to be saved lie in the tab's text, so that neither a restart nor a crash of the window loses them.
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
    /** The address of the tables in which they were changed. */
    address?: string;
    /** The types that the values are written for. */
    columns: [name: string, type: EntityType][];
    rows: KeptEntity[];
}

/** An entity's change holds for what it was when the change began, also when it has been read anew since. */
function renewEtags(model: EntityModel): void {
    model.etags = new Map(
        [...model.changes.rows].flatMap(([name, { isNew }]): [string, string][] => {
            const etag = isNew ? undefined : (model.etags.get(name) ?? model.entities.entityNamed(name)?.etag);
            return etag === undefined ? [] : [[name, etag]];
        }),
    );
}

/** Changes to the table of this name in other accounts, to which the saved one led before. They wait until it leads there again. */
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

/** Gives a newly opened table the changes that were left in it, before any entity makes the columns. */
export async function takeKeptChanges(tab: string, model: EntityModel): Promise<void> {
    const text = await readTabText(tab);
    if (text === "") {
        return;
    }
    // Earlier versions kept those of one account only.
    const [last, ...others] = [JSON.parse(text) as Kept | Kept[]].flat();
    model.entities.address = last!.address;
    madeElsewhere.set(model, others);
    takeUp(model, last!);
}

/** Each change stays with the table in which it was made. `before` is the address of those that are waiting now. */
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
            `The account leads elsewhere now. ${counted(count, "change")} to ${model.table} ${were} made in another account and won't be saved here. To get ${them} back, let the account lead there again.`,
            { failed: true },
        );
    }
}
