import type { OutcomeError } from "./outcome.ts";

export interface DeadlockLimits {
    maxBytes: number;
    /** Top-level elements are at level 1. The tree is walked by recursion: keep this below a few thousand. */
    maxDepth: number;
    /** Elements of the whole document, all levels together. */
    maxNodes: number;
    maxIncidents: number;
    /** For one analysis, in milliseconds. */
    maxProcessingMs: number;
}

/** An honest report of the largest size takes about a second; the time budget is there for odd ones and slow machines. */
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
