import type { KeyboardEvent } from "react";

const steps: Partial<Record<string, number>> = { ArrowUp: -1, ArrowDown: 1, PageUp: -15, PageDown: 15, Home: -Infinity, End: Infinity };

/** Returns the row that a key moves to in a small table, or undefined for other keys. */
export function rowByKey(event: KeyboardEvent, chosen: number, count: number): number | undefined {
    const step = steps[event.key];
    if (step === undefined || count === 0 || event.ctrlKey || event.altKey || event.metaKey) {
        return undefined;
    }
    event.preventDefault();
    return Math.max(0, Math.min(count - 1, chosen + step));
}

/**
 * How long (ms) a row must stay selected before its details are read. Someone who moves through a list with the arrow keys only needs those
 * of the last row, and the server answers one question after the other.
 */
export const choicePause = 150;
