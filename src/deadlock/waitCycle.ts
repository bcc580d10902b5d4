import { groupBy } from "../utils/groupBy.ts";
import type { WaitForEdge } from "./waitForGraph.ts";

/** A session's wait, and the lock of the next session that it waits for. */
export type WaitStep = readonly [wait: WaitForEdge, hold: WaitForEdge];

/**
 * A shortest circle of sessions of which each waits for the next one, through the first of the given process nodes
 * that lies on any. It goes by the edges, so it finds the circles of parallel exchanges, too.
 */
export function findWaitCycle(edges: readonly WaitForEdge[], starts: readonly string[]): WaitStep[] {
    const owning = edges.filter(({ role }) => role === "owner");
    const waits = groupBy(
        edges.filter(({ role }) => role === "waiter"),
        ({ processNodeId }) => processNodeId,
    );
    const holds = groupBy(owning, ({ resourceNodeId }) => resourceNodeId);

    for (const start of starts) {
        const holdsOfStart = new Map(
            owning.filter(({ processNodeId }) => processNodeId === start).map((hold) => [hold.resourceNodeId, hold]),
        );
        const stepTo = new Map<string, WaitStep>();
        const searched = new Set<string>();
        const reached = new Set([start]);
        // Grows while it is walked.
        for (const process of reached) {
            for (const wait of waits.get(process) ?? []) {
                const closing = process === start ? undefined : holdsOfStart.get(wait.resourceNodeId);
                if (closing) {
                    const steps: WaitStep[] = [[wait, closing]];
                    while (steps[0]![0].processNodeId !== start) {
                        steps.unshift(stepTo.get(steps[0]![0].processNodeId)!);
                    }
                    return steps;
                }
                if (!searched.has(wait.resourceNodeId)) {
                    searched.add(wait.resourceNodeId);
                    for (const hold of holds.get(wait.resourceNodeId) ?? []) {
                        if (!reached.has(hold.processNodeId)) {
                            reached.add(hold.processNodeId);
                            stepTo.set(hold.processNodeId, [wait, hold]);
                        }
                    }
                }
            }
        }
    }
    return [];
}
