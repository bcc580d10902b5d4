/*
 * Moves a tab through its tree of visited tables and keeps the tab's subject in line with the step
 * shown. The state lives in the workspace store, not here, so each change reads it, computes the
 * next one and writes it back.
 */
import { setTabState, setTabSubject, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { ensureRoot, isUntravelled, nextStep, pushTable, restoreTableState, stepBack, stepOf, type TableState } from "./tableState.ts";

/** The history of tables that the user has visited in a tab. */
export interface Navigation {
    isEmpty(): boolean;
    ensureRoot(schema: string, name: string): void;
    pushTable(table: Parameters<typeof pushTable>[1]): void;
    goTo(step: number): void;
    back(): void;
    forward(): void;
}

export function navigationOf(tab: string): Navigation {
    // Reading the state anew lets `pushTable` build on an `ensureRoot` just before it. If the tab
    // no longer exists, nothing happens.
    const change = (next: (state: TableState) => TableState): void => {
        const stored = useWorkspaceStore.getState().getTab(tab);
        if (stored) {
            const state = next(restoreTableState(stored.state));
            setTabState(tab, state);
            setTabSubject(tab, stepOf(state).name);
        }
    };
    return {
        isEmpty: () => isUntravelled(restoreTableState(useWorkspaceStore.getState().getTab(tab)?.state)),
        ensureRoot: (schema, name) => change((state) => ensureRoot(state, schema, name)),
        pushTable: (table) => change((state) => pushTable(state, table)),
        // The step isn't checked here, so callers must pass one that exists in the tree.
        goTo: (at) => change((state) => ({ ...state, at })),
        back: () => change(stepBack),
        // Without a next step, the position stays the same.
        forward: () => change((state) => ({ ...state, at: nextStep(state) ?? state.at })),
    };
}
