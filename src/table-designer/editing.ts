// Everything that keys, pointer and menus can do to the rows of a design. Each action can be undone as one step.
import { noOptions, type Index, type IndexPart } from "../../backend/metaInfo/schemaModel.ts";
import type { EngineId } from "../../language/engines.ts";
import { loadObjects } from "../metaInfo/metaInfoStore.ts";
import { tell } from "../pieces/toasts.tsx";
import { useWorkspaceStore } from "../stores/workspaceStore.ts";
import { addPart, dropPart, isEqual, isGone, movePart, setPart, undoRow, type Draft } from "./designDraft.ts";
import { restoreDesignerState } from "./designerState.ts";
import { amend, changeDesign, designIn, edit, step, type ActiveCell } from "./designStore.ts";
import { finishField } from "./openField.ts";
import { sections, type Cell, type Entry, type SectionId, type Surroundings } from "./sections.ts";

/** Moves the keyboard focus to a cell. With `field`, the cell is opened for editing. */
export function goTo(tab: string, section: SectionId, cell: ActiveCell, field?: { typed?: string }): void {
    changeDesign(tab, { active: { ...designIn(tab)!.active, [section]: cell }, field });
}

/** Adds a row before the one at `place`, or at the end, and opens its first cell. */
export function addEntry(tab: string, section: SectionId, place?: number): void {
    if (designIn(tab)!.saving || !finishField(tab)) {
        return;
    }
    const { draft, id } = sections[section].add(designIn(tab)!.draft, place);
    edit(tab, draft);
    const at = sections[section].entries(draft).findIndex(({ row }) => row.id === id);
    goTo(tab, section, { row: id, at, cell: 0 }, {});
}

/** Removes a new row that was never filled, without leaving an undo step. */
export function dropIfEmpty(tab: string, section: SectionId, id: string): void {
    const { draft, past } = designIn(tab)!;
    const entry = sections[section].entries(draft).find(({ row }) => row.id === id);
    const before = past.at(-1);
    const wasAdded = before && !sections[section].entries(before).some(({ row }) => row.id === id);
    const empty = sections[section].add(draft);
    const fresh = sections[section].entries(empty.draft).find(({ row }) => row.id === empty.id);
    if (entry && wasAdded && isEqual(entry.row.now, fresh!.row.now)) {
        step(tab, "past");
        changeDesign(tab, { future: [] });
    }
}

/** Fills in the other table's key if a foreign key names no columns. */
async function completeTarget(tab: string, id: string): Promise<void> {
    const { now } = designIn(tab)!.draft.foreignKeys.find((row) => row.id === id)!;
    const { connection, database } = restoreDesignerState(useWorkspaceStore.getState().getTab(tab)?.state);
    const target = { kind: "table", schema: now.targetSchema, name: now.targetTable, signature: "" } as const;
    const [table] = await loadObjects(connection, database, [target]);
    const key = table?.kind === "table" ? table.indexes.find(({ role }) => role === "primary key") : undefined;
    if (key) {
        const targetColumns = key.parts.map(({ column }) => column);
        amend(tab, (draft) => {
            const isStill = draft.foreignKeys.some((row) => row.id === id && row.now === now);
            return isStill ? setPart(draft, "foreignKeys", id, { ...now, targetColumns }) : draft;
        });
    }
}

/** Writes a text into a cell, or throws what is wrong with it. The text that the cell already shows changes nothing. */
export function writeCell(tab: string, given: Surroundings, entry: Entry, cell: Cell, text: string): void {
    const around = { ...given, draft: designIn(tab)!.draft };
    if (text === cell.read(entry.row.now, around)) {
        return;
    }
    edit(tab, cell.write!(around, entry, text));
    const key = designIn(tab)!.draft.foreignKeys.find(({ id }) => id === entry.row.id);
    if (key && key.now !== entry.row.now && key.now.targetTable !== "" && key.now.targetColumns.length === 0) {
        // If this fails, the server will report what is missing.
        completeTarget(tab, key.id).catch(() => {});
    }
}

export function undoEntry(tab: string, { list, row }: Entry): void {
    if (finishField(tab)) {
        edit(tab, undoRow(designIn(tab)!.draft, list, row.id));
    }
}

/** Marks a row as dropped, or restores it. */
export function dropOrKeep(tab: string, entry: Entry): void {
    const { draft } = designIn(tab)!;
    const { list, row } = entry;
    if (isGone(draft, list, row)) {
        undoEntry(tab, entry);
    } else {
        edit(tab, dropPart(draft, list, row.id));
    }
}

/**
 * Returns why a row can't be moved down by this many places, or up if negative. Only MySQL can insert a column between others. In other
 * engines, new columns come after the existing ones, in their own order.
 */
export function whyStays(engine: EngineId, { columns }: Draft, { list, row }: Entry, by: number): string | undefined {
    const at = columns.findIndex(({ id }) => id === row.id);
    if (list !== "columns") {
        return "these rows have no order";
    }
    if (!columns[at + by]) {
        return by < 0 ? "first" : "last";
    }
    const passed = columns.slice(Math.min(at, at + by), Math.max(at, at + by) + 1);
    return engine === "mysql" || passed.every(({ before }) => !before) ? undefined : "the database keeps the order";
}

export function moveEntry(tab: string, engine: EngineId, entry: Entry, by: number): void {
    const { draft } = designIn(tab)!;
    const why = whyStays(engine, draft, entry, by);
    if (why === undefined) {
        const at = draft.columns.findIndex(({ id }) => id === entry.row.id);
        edit(tab, movePart(draft, "columns", entry.row.id, at + by));
    } else if (why.includes(" ")) {
        tell(`${entry.row.now.name} stays in its place: ${why}.`);
    }
}

const primaryKey = (draft: Draft) => draft.indexes.find((row) => row.now.role === "primary key" && !row.isDropped);

export const isInKey = (draft: Draft, { list, row }: Entry): boolean =>
    list === "columns" && (primaryKey(draft)?.now.parts.some(({ column }) => column === row.id) ?? false);

/** Adds a column to the primary key or removes it. */
export function toggleKey(tab: string, entry: Entry): void {
    const { draft } = designIn(tab)!;
    const { id, now, before } = entry.row;
    if (entry.list !== "columns") {
        return;
    }
    const key = primaryKey(draft);
    const part: IndexPart = { column: id, isExpression: false, descending: false, options: noOptions };
    if (isInKey(draft, entry)) {
        const parts = key!.now.parts.filter(({ column }) => column !== id);
        edit(tab, parts.length > 0 ? setPart(draft, "indexes", key!.id, { ...key!.now, parts }) : dropPart(draft, "indexes", key!.id));
        return;
    }
    // Columns of a primary key can't be NULL.
    const required = before ? draft : setPart(draft, "columns", id, { ...(now as Draft["columns"][number]["now"]), nullable: false });
    const index: Index = { name: "", named: false, role: "primary key", parts: [part], options: noOptions };
    edit(
        tab,
        key
            ? setPart(required, "indexes", key.id, { ...key.now, parts: [...key.now.parts, part] })
            : addPart(required, "indexes", index).draft,
    );
}
