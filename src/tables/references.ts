import type { ExplorerRelation } from "../../backend/table-explorer/requests.ts";
import { fill } from "../grid/editing.ts";
import { hexadecimal } from "../grid/hexadecimal.ts";
import type { MenuEntries } from "../pieces/menus.tsx";
import { tell } from "../pieces/toasts.tsx";
import { shownKeys } from "../workspace/keys.ts";
import { fileEntries } from "./fileValues.ts";
import { navigationOf } from "./navigation.ts";
import { exactFilter } from "./tableFilters.ts";
import { useReferenceChoice } from "./referenceChoice.ts";
import type { TableModel } from "./tableModel.ts";

/** The active row's values in column order. Undefined for an unsaved row. */
export function activeRow(model: TableModel): (string | null)[] | undefined {
    const { row } = model.selection.active;
    return row < model.savedRowCount ? model.shape.columns.map((_, column) => model.value(row, column) ?? null) : undefined;
}

/** The complete values of the active row in the given columns, by name. If they can't be read, tells the user why and returns undefined. */
export async function wholeValues(model: TableModel, names: readonly string[]): Promise<Record<string, string | null> | undefined> {
    const { row } = model.selection.active;
    const columns = model.shape.columns.flatMap(({ name }, column) => (names.includes(name) ? [[name, column] as const] : []));
    const values = columns.map(async ([name, column]) => {
        const value = await model.wholeValue(row, column);
        return [name, value instanceof Uint8Array ? hexadecimal(value) : value] as const;
    });
    try {
        return Object.fromEntries(await Promise.all(values));
    } catch (error) {
        tell((error as Error).message, { failed: true });
        return undefined;
    }
}

/** A label for a row: its key and a descriptive column. */
export function rowLabel({ shape }: TableModel, row: readonly (string | null)[]): string {
    const key = shape.key.map((column) => row[column]);
    const telling = shape.referencedBy.find((relation) => relation.telling !== undefined)?.telling;
    return [...key, row[shape.columns.findIndex(({ name }) => name === telling)]]
        .filter((value) => typeof value === "string" && value !== "")
        .map((value) => value!.slice(0, 40))
        .join(" ");
}

/** The foreign key that the active cell's column belongs to. */
function referenceAt(model: TableModel): ExplorerRelation | undefined {
    const column = model.columns.order[model.selection.active.column];
    const name = column === undefined ? undefined : model.shape.columns[column]!.name;
    return model.shape.references.find(({ columns }) => columns.includes(name!));
}

/** Goes to the row that the active cell refers to. */
export async function followReference(tab: string, model: TableModel): Promise<void> {
    const reference = referenceAt(model);
    const row = activeRow(model);
    if (!reference || !row) {
        tell("This value doesn't refer to another row.");
        return;
    }
    const known = await wholeValues(model, reference.columns);
    const values = reference.columns.map((column) => known?.[column] ?? null);
    if (!known || values.includes(null)) {
        if (known) {
            tell("This value doesn't refer to another row.");
        }
        return;
    }
    const navigation = navigationOf(tab);
    navigation.ensureRoot(model.place.schema, model.place.name);
    navigation.pushTable({
        schema: reference.targetSchema,
        name: reference.targetTable,
        from: rowLabel(model, row),
        filters: Object.fromEntries(reference.targetColumns.map((column, at) => [column, exactFilter(values[at]!)])),
    });
}

export const mayFollow = (model: TableModel | undefined): boolean => model !== undefined && referenceAt(model) !== undefined;

/** The index of the foreign key that consists only of the active cell's column, so that a single value identifies a row. */
export function choosableReference(model: TableModel | undefined): number | undefined {
    const reference = model?.source.key && referenceAt(model);
    return reference && reference.columns.length === 1 ? model.shape.references.indexOf(reference) : undefined;
}

/** Menu entries for the cells of a table. */
export function cellEntries(tab: string, model: TableModel): MenuEntries {
    const reference = referenceAt(model);
    const values = model.source.key && model.listedValues.get(model.columns.order[model.selection.active.column]!);
    return [
        reference && {
            label: `Go to the row of ${reference.targetTable}`,
            icon: "relation",
            keys: shownKeys("F12"),
            run: () => void followReference(tab, model),
        },
        choosableReference(model) !== undefined && {
            label: `Choose a row of ${reference!.targetTable}…`,
            icon: "search",
            keys: shownKeys("Shift+F12"),
            run: () => useReferenceChoice.setState({ model, tab }),
        },
        values && {
            label: "Set to",
            icon: "edit",
            items: values.map((value) => ({ label: value === "" ? "an empty text" : value, run: () => void fill(model, value) })),
        },
        (reference || values) && null,
        ...fileEntries(tab, model),
    ];
}
