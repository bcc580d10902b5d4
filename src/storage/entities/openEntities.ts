/*
 * Keeps the models of opened tables outside React, by tab, and tells the components when one of
 * them appears or changes. openEntities builds a model, restores its unsaved changes, connects it
 * to the tab's stored state and only then publishes it and reads the first entities. The hooks
 * share one set of listeners, so a change in one model notifies them all, and each compares its
 * own result to decide whether to render. Closing a tab stops the model's work and drops it.
 */
import { useSyncExternalStore } from "react";
import { activateTab, onTabClosed, openTab, setTabState, setTabSubject, useWorkspaceStore } from "../../stores/workspaceStore.ts";
import { EntityModel } from "./entityModel.ts";
import { restoreEntityState, type EntityState } from "./entityState.ts";
import { typeEntries } from "./typeEntries.ts";
import { keepChanges, takeKeptChanges } from "./keptEntities.ts";

export const entitiesKind = "entities";

/** By tab. They outlive the components that show them. */
const models = new Map<string, EntityModel>();
/**
 * Tabs for which openEntities is still running. A second call in that time returns at once instead
 * of building a rival model with its own copy of the changes.
 */
const opening = new Set<string>();
const listeners = new Set<() => void>();

const tellAll = (): void => listeners.forEach((listener) => listener());

const subscribe = (listener: () => void): (() => void) => {
    listeners.add(listener);
    return () => listeners.delete(listener);
};

export const entitiesOf = (tab: string): EntityModel | undefined => models.get(tab);

/** All open models of a table, in any tab. */
export const shownEntities = (account: string, table: string): EntityModel[] =>
    [...models.values()].filter((model) => model.account === account && model.table === table);

/** Undefined until the table is opened. */
export const useEntities = (tab: string): EntityModel | undefined => useSyncExternalStore(subscribe, () => models.get(tab));

export const useEntityMark = (tab: string): "running" | "changed" | undefined =>
    useSyncExternalStore(subscribe, () => {
        const model = models.get(tab);
        // Running work hides the mark for unsaved changes. The result is a plain string or
        // undefined, so a component renders again only when the mark itself differs.
        return model?.busy ? "running" : model && model.changes.rows.size > 0 ? "changed" : undefined;
    });

/** Reads the first entities and restores the unsaved changes. */
export async function openEntities(tab: string, state: EntityState): Promise<void> {
    if (opening.has(tab)) {
        return;
    }
    opening.add(tab);
    try {
        const model = new EntityModel(state);
        await takeKeptChanges(tab, model);
        if (!useWorkspaceStore.getState().getTab(tab)) {
            // The tab was closed in the meantime.
            return;
        }
        model.onWanted = (wanted) => setTabState(tab, { ...state, ...wanted });
        model.ownEntries = () => typeEntries(model);
        // Remembered after the restore, so that the restored changes aren't stored again right
        // away. The comparison below is by identity: a change is stored only if it puts a new map
        // into changes.rows.
        let { rows } = model.changes;
        model.subscribe(() => {
            if (model.changes.rows !== rows) {
                ({ rows } = model.changes);
                keepChanges(tab, model);
            }
            tellAll();
        });
        // Published before the first read, so that the tab can show the model while it is loading.
        models.set(tab, model);
        tellAll();
        await model.refresh();
    } finally {
        opening.delete(tab);
    }
}

/** Shows a table's entities, in an existing tab if there is one. */
export function openEntitiesTab(account: string, table: string): void {
    // Filters and condition are ignored here: a tab that shows the table filtered is activated as
    // it is.
    const open = useWorkspaceStore.getState().tabs.find(({ kind, state }) => {
        const other = (state ?? {}) as Partial<EntityState>;
        return kind === entitiesKind && other.account === account && other.table === table;
    });
    if (open) {
        activateTab(open.id);
    } else {
        setTabSubject(openTab(entitiesKind, "Entities", restoreEntityState({ account, table })), table);
    }
}

onTabClosed(({ id }) => {
    // Work that is still running would otherwise continue for a model that nobody can reach. Tabs
    // of other kinds have no model, so nothing happens for them.
    models.get(id)?.works.stopAll();
    models.delete(id);
});
