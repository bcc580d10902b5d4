import { setTabState, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { tell } from "../pieces/toasts.tsx";
import { planOf, shownStatement } from "./planStore.ts";
import type { Operator } from "./plan.ts";
import type { PlanState } from "./planTab.tsx";

const scriptOf = ({ script }: PlanState) => (script === undefined ? undefined : useWorkspaceStore.getState().getTab(script));

/** The temporary tables are only known to the script's own session. */
export const mayEstimateAgain = (_id: string, state: PlanState): boolean => state.origin === "estimated" && scriptOf(state) !== undefined;

export async function estimateAgain(id: string, state: PlanState): Promise<void> {
    const { renewEstimate } = await import("./estimate.ts");
    await renewEstimate(id, state);
}

/** Returns Oracle's own text instead of the document that Pelquin builds around it, which no other program can read. */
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
        tell("The plan has been copied.");
    }
}

/** Some servers don't return any costs. In that case, tables that are read in full matter most. */
const weight = ({ share = 0, kind }: Operator): number => share + (kind === "wholeTable" ? 0.001 : 0);

/** The most expensive operators first. A tab shows the details of the first one unless another was selected. */
export const costliest = (operators: readonly Operator[]): Operator[] => operators.toSorted((one, other) => weight(other) - weight(one));

/** Selects the next most expensive operator, or the previous one with -1. After the last one it starts again. */
export function stepToCostly(id: string, state: PlanState, step: 1 | -1): void {
    const { reading } = planOf(id) ?? {};
    if (reading && "statements" in reading) {
        const all = costliest(shownStatement(reading.statements, state).operators);
        const most = all.filter(({ share = 0 }, at) => at === 0 || share >= 0.05);
        const at = most.findIndex((operator) => operator.id === (state.operator ?? all[0]!.id));
        setTabState(id, { ...state, operator: most.at((Math.max(at, 0) + step) % most.length)!.id });
    }
}
