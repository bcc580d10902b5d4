// Changes that wait to be saved lie in the tab's text, so that neither a restart nor a crash of the window loses them.
import { connectionOf } from "../connections/connectionStore.ts";
import type { RowChange } from "../grid/rowChanges.ts";
import { counted } from "../pieces/shownTimes.ts";
import { tell } from "../pieces/toasts.tsx";
import { readTabText, writeTabText } from "../stores/workspaceStore.ts";
import type { TableModel } from "./tableModel.ts";

/** Columns go by their names, since the table may change meanwhile. */
interface KeptRow {
    name: string;
    /** Where the connection led when the change was made. */
    from?: string;
    /** The columns that its key's values are those of. */
    keyColumns?: string[];
    key: (string | null)[];
    does: "insert" | "update" | "delete";
    values: Record<string, string | null>;
    before: Record<string, string | null>;
    /** On the first of a table's rows: the save whose answer isn't here yet. */
    save?: string;
}

/** By the number of the step. There may be many, so they are made when somebody reads or writes them. */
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

/** Of each tab; steps that haven't been opened since the start are among them. */
const keptByTab = new Map<string, Kept>();
/** Changes to the same table in other databases, to which the connection led before. They wait until it leads there again. */
const madeElsewhere = new WeakMap<TableModel, readonly KeptRow[]>();

export function keepChanges(tab: string, at: number, model: TableModel): void {
    const keyColumns = keyColumnsOf(model);
    const { rows } = model.changes;
    const kept = new Map(keptByTab.get(tab));
    kept.delete(at);
    const others = madeElsewhere.get(model) ?? [];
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

/** Gives a newly opened table the changes that were left in it. */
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
        madeElsewhere.set(model, others);
        const [were, them] = others.length === 1 ? ["was", "it"] : ["were", "them"];
        tell(
            `${connectionOf(connection)?.name ?? "The connection"} leads elsewhere now. ${counted(others.length, "change")} to ${model.place.name} ${were} made in another database and won't be saved here. To get ${them} back, let the connection lead there again and read the rows again.`,
            { failed: true },
        );
    }
    const now = String(keyColumnsOf(model));
    const rows = kept.filter(({ does, keyColumns }) => does === "insert" || !keyColumns || String(keyColumns) === now);
    if (rows.length < kept.length) {
        tell(
            `${model.place.name} has another key now, which may lead to other rows. So ${counted(kept.length - rows.length, "change")} of ${counted(kept.length)} ${kept.length === 1 ? "is" : "are"} given up.`,
            { failed: true },
        );
    }
    const numbered = (values: Record<string, string | null>): Map<number, string | null> =>
        new Map(
            Object.entries(values).flatMap(([name, value]) => {
                const column = model.shape.columns.findIndex((other) => other.name === name);
                return column < 0 ? [] : [[column, value] as const];
            }),
        );
    model.tableRows.save = kept.find(({ save }) => save !== undefined)?.save;
    if (rows.length > 0) {
        model.changes.restore(
            new Map(
                rows.map(({ name, key, does, values, before }) => [
                    name,
                    { key, isNew: does === "insert", isDeleted: does === "delete", values: numbered(values), before: numbered(before) },
                ]),
            ),
        );
    }
}

export const forgetKeptChanges = (tab: string): unknown => keptByTab.delete(tab);
