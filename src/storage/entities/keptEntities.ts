// Stores unsaved changes in the tab's text, so that they survive a restart or a crash of the window.
import type { EntityType } from "../../../backend/azure-storage/tables/entityValues.ts";
import type { RowChange } from "../../grid/rowChanges.ts";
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

export function keepChanges(tab: string, model: EntityModel): void {
    renewEtags(model);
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
    const kept: Kept = { columns: [...used].map((column) => [columns[column]!.name, columns[column]!.type]), rows };
    writeTabText(tab, () => (rows.length > 0 ? JSON.stringify(kept) : ""));
}

/** Restores the stored changes of a newly opened table, before the columns of the first entities are added. */
export async function takeKeptChanges(tab: string, model: EntityModel): Promise<void> {
    const text = await readTabText(tab);
    if (text === "") {
        return;
    }
    // An earlier version stored a list, with the changes for the current account first.
    const { columns, rows } = [JSON.parse(text) as Kept | Kept[]].flat()[0]!;
    const numbers = new Map(columns.map(([name, type]) => [name, model.entities.columnNamed(name, type)]));
    const numbered = (cells: Cells): RowChange["values"] => new Map(cells.map(([column, value]) => [numbers.get(column)!, value]));
    model.etags = new Map(rows.flatMap(({ name, etag }): [string, string][] => (etag === undefined ? [] : [[name, etag]])));
    model.changes.restore(
        new Map(rows.map(({ name, values, before, ...row }) => [name, { ...row, values: numbered(values), before: numbered(before) }])),
    );
}
