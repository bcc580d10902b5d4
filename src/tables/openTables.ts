import { useSyncExternalStore } from "react";
import type { TablePlace } from "../../backend/table-explorer/requests.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { metaInfoRequests } from "../metaInfo/metaInfoStore.ts";
import { changesEnded } from "../grid/saves.ts";
import { onTabClosed, setTabState, setTabSubject, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { arrangeAsLeft, keepArrangement } from "./keptArrangements.ts";
import { forgetKeptChanges, keepChanges, keptChanges } from "./keptChanges.ts";
import { learnOutcome } from "./pendingChanges.ts";
import { cellEntries } from "./references.ts";
import { TableModel } from "./tableModel.ts";
import { tableRequests } from "./tableRequests.ts";
import { isSameName, restoreTableState, stepOf, withNewName, type TableState, type TableStep } from "./tableState.ts";

/** A table that is opening or open, or the reason why it can't be opened. */
export type OpenTable = { is: "opening" } | { is: "open"; model: TableModel } | { is: "failed"; why: string };

/** By tab, then by step number. They outlive the components that show them. */
const tables = new Map<string, Map<number, OpenTable>>();
const listeners = new Set<() => void>();
const opening: OpenTable = { is: "opening" };

const tell = (): void => listeners.forEach((listener) => listener());

const subscribe = (listener: () => void): (() => void) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
};

/** The open tables of all steps, with the steps' numbers. */
const modelSteps = (tab: string): [at: number, model: TableModel][] =>
    [...(tables.get(tab) ?? [])].flatMap(([at, table]): [number, TableModel][] => (table.is === "open" ? [[at, table.model]] : []));

export const modelsOf = (tab: string): TableModel[] => modelSteps(tab).map(([, model]) => model);

/** The table that a tab currently shows, if it is open. */
export function modelInFront(tab: string, { at }: TableState): TableModel | undefined {
    const table = tables.get(tab)?.get(at);
    return table?.is === "open" ? table.model : undefined;
}

export const stateOf = (tab: string): TableState | undefined => {
    const state = useWorkspaceStore.getState().getTab(tab)?.state;
    return state === undefined ? undefined : restoreTableState(state);
};

/** Stores the current filters and order with the tab. */
function keepStep(tab: string, at: number, wanted: Pick<TableStep, "filters" | "where" | "order">): void {
    const state = stateOf(tab);
    if (state) {
        const step: TableStep = { ...stepOf({ ...state, at }), where: undefined, order: undefined, ...wanted };
        const isPlain = state.tree.length === 0 && Object.keys(wanted.filters).length === 0 && !wanted.where && !wanted.order;
        const tree = isPlain ? state.tree : state.tree.length > 0 ? state.tree.with(at, step) : [step];
        setTabState(tab, { ...state, waits: false, tree });
    }
}

/**
 * Loads the values that columns can have according to their definitions, so that the user can choose one. Without them, values can still be
 * typed.
 */
async function learnValues(model: TableModel): Promise<void> {
    const { connection, database, schema, name } = model.place;
    const table = { kind: "table", schema, name, signature: "" } as const;
    const listed = await Promise.all(
        model.shape.columns.map((column) => metaInfoRequests.columnValues(connection, database, table, column.name).catch(() => undefined)),
    );
    model.listedValues = new Map(listed.flatMap((values, column) => (values ? [[column, values] as const] : [])));
}

/** Opens the table of a step, or reopens it after its structure has changed. */
export async function openTable(tab: string, state: TableState, isNew = false): Promise<void> {
    const { at, connection, database } = state;
    const own = tables.get(tab) ?? new Map<number, OpenTable>();
    const before = own.get(at);
    if (before?.is === "open") {
        // The new model gets the unsaved changes. A save in progress has to finish first, so that its changes aren't saved again.
        await changesEnded(before.model);
        if (tables.get(tab) !== own || own.get(at) !== before) {
            return;
        }
        before.model.tableRows.isReplaced = true;
    }
    const step = stepOf({ ...(stateOf(tab) ?? state), at });
    tables.set(tab, own);
    own.set(at, opening);
    tell();
    const put = (table: OpenTable): void => {
        if (own.get(at) === opening) {
            own.set(at, table);
            tell();
        }
    };
    try {
        const asked = { connection, database, schema: step.schema, name: step.name };
        const shape = await tableRequests.shape(tab, asked, isNew);
        const place = { ...asked, from: shape.from };
        const mayChange = connectionOf(connection)?.readOnly !== true;
        const model = new TableModel(tab, place, shape, mayChange, step);
        arrangeAsLeft(model);
        await keptChanges(tab, at, model);
        if (tables.get(tab) !== own) {
            // The tab was closed in the meantime, so its text must not be written again.
            forgetKeptChanges(tab);
            return;
        }
        // This writes the tab's text, without which a closed tab can't be reopened.
        keepChanges(tab, at, model);
        model.onWanted = (wanted) => keepStep(tab, at, wanted);
        let rows = model.changes.rows;
        let { save } = model.tableRows;
        let layout = model.columns.version;
        model.subscribe(() => {
            if (model.columns.version !== layout) {
                layout = model.columns.version;
                keepArrangement(model);
            }
            if (model.changes.rows !== rows) {
                void model.learnTyped();
            }
            if (model.changes.rows !== rows || model.tableRows.save !== save) {
                ({ rows } = model.changes);
                ({ save } = model.tableRows);
                keepChanges(tab, at, model);
            }
            tell();
        });
        model.ownEntries = () => cellEntries(tab, model);
        void learnValues(model);
        await learnOutcome(tab, model);
        put({ is: "open", model });
        if (model.missing.length > 0) {
            // Without the missing filter, all rows would look like the wanted ones.
            model.problem = `${step.name} has no column ${model.missing.join(", ")}, which its filter refers to.`;
            model.changed(0, 0);
        } else if (!state.waits) {
            await model.refresh();
        }
        if (!isNew) {
            // The cached structure may be days old. With an outdated key, rows would be missing.
            await checkShape(tab, at, model, askedBy);
        }
    } catch (error) {
        put({ is: "failed", why: (error as Error).message });
    }
}

/** The parts that requests depend on, since they identify columns and relations by number. */
const askedBy = ({ key, columns, references, referencedBy }: TableModel["shape"]): string =>
    JSON.stringify([key, columns.map(({ name }) => name), references, referencedBy]);

/**
 * Reopens the table if its structure has changed, or if the connection now leads to another database. Unsaved changes stay with the
 * database in which they were made. Returns whether the table was reopened.
 */
async function checkShape(tab: string, at: number, model: TableModel, told: (shape: TableModel["shape"]) => string): Promise<boolean> {
    const shape = await tableRequests.shape(tab, model.place, true).catch(() => undefined);
    const table = tables.get(tab)?.get(at);
    const isOther =
        shape !== undefined
        && (shape.from !== model.place.from || told(shape) !== told(model.shape))
        && table?.is === "open"
        && table.model === model;
    if (isOther) {
        const state = stateOf(tab);
        // The tab may have been closed in the meantime.
        if (state) {
            await openTable(tab, { ...state, at }, true);
        }
    }
    return isOther;
}

/** Reads the rows again, then checks whether the table's structure has changed. */
export async function refreshTable(tab: string, state: TableState): Promise<void> {
    const model = modelInFront(tab, state)!;
    await learnOutcome(tab, model);
    await model.refresh();
    const hasFailed = model.problem !== undefined;
    if (!(await checkShape(tab, state.at, model, JSON.stringify)) && hasFailed) {
        await model.refresh();
    }
}

/**
 * Updates the tabs that show a table after its structure has been changed elsewhere in the window. `before` is its previous name. If a tab
 * has unsaved changes, it is only updated if the table was renamed, since they may be in a column that no longer exists.
 */
export async function refreshTabsOf(place: TablePlace, before: Pick<TablePlace, "schema" | "name"> = place): Promise<void> {
    const isRenamed = !isSameName(place, before);
    const updates = useWorkspaceStore.getState().tabs.flatMap(({ id, kind }) => {
        const old = kind === "table" ? stateOf(id) : undefined;
        if (old?.connection !== place.connection || old.database !== place.database) {
            return [];
        }
        const state = withNewName(old, before, place);
        if (isRenamed && JSON.stringify(state) !== JSON.stringify(old)) {
            setTabState(id, state);
            setTabSubject(id, state.name);
        }
        return modelSteps(id).map(async ([at, model]) => {
            if (!isSameName(stepOf({ ...state, at }), place) || state.waits) {
                return;
            }
            if (isRenamed) {
                await openTable(id, { ...state, at }, true);
            } else if (model.changes.rows.size === 0) {
                await refreshTable(id, { ...state, at });
            }
        });
    });
    await Promise.all(updates);
}

/** Undefined until the table is opened. */
export const useOpenTable = (tab: string, at: number): OpenTable | undefined =>
    useSyncExternalStore(subscribe, () => tables.get(tab)?.get(at));

/** The tab's marker, based on all its steps. */
export const useTableMark = (tab: string): "running" | "changed" | undefined =>
    useSyncExternalStore(subscribe, () => {
        const models = modelsOf(tab);
        return models.some(({ busy }) => busy) ? "running" : models.some(({ changes }) => changes.rows.size > 0) ? "changed" : undefined;
    });

export const useIsTabConnected = (tab: string): boolean => useSyncExternalStore(subscribe, () => modelsOf(tab).length > 0);

/** The number of rows with unsaved changes in all steps. */
export const waitingRows = (tab: string): number => modelsOf(tab).reduce((sum, { changes }) => sum + changes.rows.size, 0);

onTabClosed(({ id, kind }) => {
    if (kind === "table") {
        tables.delete(id);
        forgetKeptChanges(id);
        void tableRequests.end(id);
    }
});
