import { groupBy } from "../utils/groupBy.ts";
import type { WaitForEdge } from "./waitForGraph.ts";

/** A session's wait, and the lock of the next session that it is waiting for. */
export type WaitStep = readonly [wait: WaitForEdge, hold: WaitForEdge];

/**
 * Finds a shortest cycle of sessions that wait for each other. Starts with the first of the given process nodes that is part of a cycle. It
 * follows the edges, so it also finds the cycles of parallel exchanges.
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
        // The list grows during the loop.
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
