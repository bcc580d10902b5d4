import { create } from "zustand";
import {
    activateTab,
    onTabClosed,
    openTab,
    readTabText,
    setTabState,
    setTabSubject,
    useWorkspaceStore,
    writeTabText,
} from "../stores/workspaceStore.ts";
import { plansInText, textOfPlans, type PlanReading, type ReadStatement, type WrittenPlan } from "./planDocument.ts";
import type { PlanState } from "./planTab.tsx";
import { readBeside } from "./readBeside.ts";

interface ShownPlans {
    written: WrittenPlan[];
    /** Missing while the plan is being read. */
    reading?: PlanReading;
}

/** The plans of the open tabs, by tab ID. */
export const usePlanStore = create<{ plans: ReadonlyMap<string, ShownPlans> }>(() => ({ plans: new Map() }));
const { getState, setState } = usePlanStore;

export const planOf = (tabId: string): ShownPlans | undefined => getState().plans.get(tabId);

function put(tabId: string, shown: ShownPlans): void {
    // Plans for a closed tab would never be removed.
    if (useWorkspaceStore.getState().getTab(tabId)) {
        setState(({ plans }) => ({ plans: new Map(plans).set(tabId, shown) }));
    }
}

async function show(tabId: string, written: WrittenPlan[]): Promise<void> {
    put(tabId, { written });
    const reading = await readBeside(written);
    if (planOf(tabId)?.written === written) {
        put(tabId, { written, reading });
    }
}

/** Replaces the plans in a tab. */
export function setPlans(tabId: string, state: PlanState, written: WrittenPlan[]): void {
    setTabState(tabId, state);
    setTabSubject(tabId, state.source);
    writeTabText(tabId, () => textOfPlans(written));
    void show(tabId, written);
}

/** Restores the plans that the tab had before the window was closed. */
export async function restorePlans(tabId: string): Promise<void> {
    let written: WrittenPlan[] = [];
    let refusal = "The plan was not saved with the tab. Open it again.";
    try {
        const text = await readTabText(tabId);
        written = text === "" ? [] : plansInText(text);
    } catch (error) {
        refusal = `The saved plan could not be read (${(error as Error).message}). Open it again.`;
    }
    if (planOf(tabId)) {
        // Another plan has arrived in the meantime.
        return;
    }
    if (written.length > 0) {
        await show(tabId, written);
    } else {
        put(tabId, { written, reading: { refusal } });
    }
}

/** Opens plans in a new tab, or in the one with the previous plan of the same kind. */
export function openPlans(written: WrittenPlan[], state: Omit<PlanState, "view">, renewed?: (other: PlanState) => boolean): string {
    const { tabs } = useWorkspaceStore.getState();
    const before = renewed && tabs.find((tab) => tab.kind === "plan" && renewed(tab.state as PlanState));
    const view = (before?.state as PlanState | undefined)?.view ?? "picture";
    const id = before?.id ?? openTab("plan", "Plan", { ...state, view });
    setPlans(id, { ...state, view }, written);
    activateTab(id);
    return id;
}

/** The statement that a tab shows: the selected one, or the most expensive one. */
export function shownStatement(statements: readonly ReadStatement[], { statement }: PlanState): ReadStatement {
    return (
        statements[statement ?? -1]
        ?? statements.reduce((most, other) => ((other.total ?? 0) > (most.total ?? 0) ? other : most), statements[0]!)
    );
}

onTabClosed(({ id }) => setState(({ plans }) => ({ plans: new Map([...plans].filter(([tabId]) => tabId !== id)) })));
