// Stores unsaved changes in the tab's text, so that they survive a restart or a crash of the window.
import { connectionOf } from "../connections/connectionStore.ts";
import type { RowChange } from "../grid/rowChanges.ts";
import { counted } from "../pieces/shownTimes.ts";
import { tell } from "../pieces/toasts.tsx";
import { readTabText, writeTabText } from "../stores/workspaceStore.ts";
import type { TableModel } from "./tableModel.ts";

/** Columns are stored by name, since the table may change. */
interface KeptRow {
    name: string;
    /** The database that the connection led to when the change was made. */
    from?: string;
    /** The names of the key columns. */
    keyColumns?: string[];
    key: (string | null)[];
    does: "insert" | "update" | "delete";
    values: Record<string, string | null>;
    before: Record<string, string | null>;
    /** Only set on a table's first row: the id of a save without a response so far. */
    save?: string;
}

/** By step number. There may be many rows, so they are only generated when they are read or written. */
type Kept = ReadonlyMap<number, () => KeptRow[]>;

const textOf = (kept: Kept): string => JSON.stringify(Object.fromEntries([...kept].map(([at, rows]) => [at, rows()])));

const readText = (text: string): Kept =>
    new Map(
        Object.entries(text === "" ? {} : (JSON.parse(text) as Record<string, KeptRow[]>)).map(([at, rows]) => [Number(at), () => rows]),
    );

const namedValues = (model: TableModel, values: ReadonlyMap<number, string | null>): Record<string, string | null> =>
    Object.fromEntries([...values].map(([column, value]) => [model.shape.columns[column]!.name, value]));

export const editOf = (model: TableModel, name: string, { key, isNew, isDeleted, values, before }: RowChange): KeptRow => ({
    name,
    key: [...key],
    does: isNew ? "insert" : isDeleted ? "delete" : "update",
    values: isDeleted ? {} : namedValues(model, values),
    before: isDeleted ? {} : namedValues(model, before),
});

const keyColumnsOf = ({ shape }: TableModel): string[] => shape.key.map((column) => shape.columns[column]!.name);

/** By tab. Includes steps that haven't been opened since the program started. */
const keptByTab = new Map<string, Kept>();
/**
 * Changes that can't be shown now: to the same table in other databases that the connection led to earlier, or to rows that can't be
 * identified because the table's key couldn't be read. They are kept until they fit again.
 */
const keptAside = new WeakMap<TableModel, readonly KeptRow[]>();

export function keepChanges(tab: string, at: number, model: TableModel): void {
    const keyColumns = keyColumnsOf(model);
    const { rows } = model.changes;
    const kept = new Map(keptByTab.get(tab));
    kept.delete(at);
    const others = keptAside.get(model) ?? [];
    const { from } = model.place;
    if (rows.size + others.length > 0) {
        const { save } = model.tableRows;
        const own = (): KeptRow[] =>
            Array.from(rows, ([name, change], row) => ({
                from,
                keyColumns,
                ...editOf(model, name, change),
                ...(row === 0 && save !== undefined && { save }),
            }));
        kept.set(at, () => [...others, ...own()]);
    }
    keptByTab.set(tab, kept);
    writeTabText(tab, () => textOf(kept));
}

/** Restores the stored changes of a newly opened table. */
export async function keptChanges(tab: string, at: number, model: TableModel): Promise<void> {
    if (!keptByTab.has(tab)) {
        keptByTab.set(tab, readText(await readTabText(tab)));
    }
    const { from, connection } = model.place;
    const all = keptByTab.get(tab)!.get(at)?.() ?? [];
    const isHere = (row: KeptRow): boolean => (row.from ?? from) === from;
    const kept = all.filter(isHere);
    if (kept.length < all.length) {
        const others = all.filter((row) => !isHere(row));
        keptAside.set(model, others);
        const [were, them] = others.length === 1 ? ["was", "it"] : ["were", "them"];
        tell(
            `${connectionOf(connection)?.name ?? "The connection"} now leads to a different database. ${counted(others.length, "change")} to ${model.place.name} ${were} made in the previous one and won't be saved here. To get ${them} back, connect to that database again and refresh the rows.`,
            { failed: true },
        );
    }
    const now = keyColumnsOf(model);
    const rows = kept.filter(({ does, keyColumns }) => does === "insert" || !keyColumns || String(keyColumns) === String(now));
    if (rows.length < kept.length) {
        const left = counted(kept.length - rows.length, "unsaved change");
        if (now.length > 0) {
            tell(`${model.place.name} has a different key now, which may identify other rows. ${left} had to be discarded.`, {
                failed: true,
            });
        } else {
            keptAside.set(model, [...(keptAside.get(model) ?? []), ...kept.filter((row) => !rows.includes(row))]);
            tell(`The key of ${model.place.name} can't be found. ${left} will be back once the table has its key again.`, { failed: true });
        }
    }
    const columns = new Map(model.shape.columns.map(({ name }, column) => [name, column]));
    const lost = rows.flatMap(({ values }) => Object.entries(values).filter(([name]) => !columns.has(name)));
    if (lost.length > 0) {
        const names = [...new Set(lost.map(([name]) => name))].join(", ");
        tell(`${model.place.name} no longer has ${names}. ${counted(lost.length, "unsaved value")} had to be discarded.`, {
            failed: true,
            action: {
                label: lost.length === 1 ? "Copy it" : "Copy them",
                run: () => void navigator.clipboard.writeText(lost.map(([, value]) => value ?? "").join("\n")),
            },
        });
    }
    const numbered = (values: Record<string, string | null>): Map<number, string | null> =>
        new Map(Object.entries(values).flatMap(([name, value]) => (columns.has(name) ? [[columns.get(name)!, value] as const] : [])));
    // An update without any values would be an invalid statement.
    const left = rows.filter(({ does, values }) => does !== "update" || numbered(values).size > 0);
    model.tableRows.save = kept.find(({ save }) => save !== undefined)?.save;
    if (left.length > 0) {
        model.changes.restore(
            new Map(
                left.map(({ name, key, does, values, before }) => [
                    name,
                    { key, isNew: does === "insert", isDeleted: does === "delete", values: numbered(values), before: numbered(before) },
                ]),
            ),
        );
    }
}

export const forgetKeptChanges = (tab: string): unknown => keptByTab.delete(tab);
