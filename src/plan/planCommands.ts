import { setTabState, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { tell } from "../pieces/toasts.tsx";
import { planOf, shownStatement } from "./planStore.ts";
import type { Operator } from "./plan.ts";
import type { PlanState } from "./planTab.tsx";

const scriptOf = ({ script }: PlanState) => (script === undefined ? undefined : useWorkspaceStore.getState().getTab(script));

/** The session that knows its temporary tables is that of its script. */
export const mayEstimateAgain = (_id: string, state: PlanState): boolean => state.origin === "estimated" && scriptOf(state) !== undefined;

export async function estimateAgain(id: string, state: PlanState): Promise<void> {
    const { renewEstimate } = await import("./estimate.ts");
    await renewEstimate(id, state);
}

/** Oracle's text is in the same document as its rows, which nobody else reads. */
export function rawText(raw: string): string {
    if (!/^\s*\{\s*"plan_table"/.test(raw)) {
        return raw;
    }
    const { text } = JSON.parse(raw) as { text?: string };
    return text ?? raw;
}

export async function copyPlan(id: string, state: PlanState): Promise<void> {
    const { written = [], reading } = planOf(id) ?? {};
    const shown = reading && "statements" in reading ? shownStatement(reading.statements, state).written : 0;
    const plan = written[shown];
    if (plan) {
        await navigator.clipboard.writeText(rawText(plan.raw));
        tell("The plan is in the clipboard.");
    }
}

/** Some servers tell no cost: then tables that are read whole matter most. */
const weight = ({ share = 0, kind }: Operator): number => share + (kind === "wholeTable" ? 0.001 : 0);

/** The costliest first: the operator that a tab shows the details of, unless another was chosen. */
export const costliest = (operators: readonly Operator[]): Operator[] => operators.toSorted((one, other) => weight(other) - weight(one));

/** Goes from the costliest to the next costly one, or with -1 back, and round at the ends. */
export function stepToCostly(id: string, state: PlanState, step: 1 | -1): void {
    const { reading } = planOf(id) ?? {};
    if (reading && "statements" in reading) {
        const all = costliest(shownStatement(reading.statements, state).operators);
        const most = all.filter(({ share = 0 }, at) => at === 0 || share >= 0.05);
        const at = most.findIndex((operator) => operator.id === (state.operator ?? all[0]!.id));
        setTabState(id, { ...state, operator: most.at((Math.max(at, 0) + step) % most.length)!.id });
    }
}
