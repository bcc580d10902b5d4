import type { OutcomeError } from "./outcome.ts";

export interface DeadlockLimits {
    maxBytes: number;
    /** Top-level elements are at level 1. The tree is processed by recursion, so keep this below a few thousand. */
    maxDepth: number;
    /** The number of elements in the complete document. */
    maxNodes: number;
    maxIncidents: number;
    /** The time limit for one analysis, in milliseconds. */
    maxProcessingMs: number;
}

/** A normal report of the maximum size takes about a second. The time limit is for unusual reports and slow machines. */
export const DEFAULT_DEADLOCK_LIMITS: Readonly<DeadlockLimits> = {
    maxBytes: 32 * 1024 * 1024,
    maxDepth: 64,
    maxNodes: 500_000,
    maxIncidents: 5_000,
    maxProcessingMs: 10_000,
};

export const overBudgetError = (maxProcessingMs: number): OutcomeError => ({
    kind: "timeout",
    message: `Parsing exceeded the ${maxProcessingMs} ms budget.`,
});
