import { useSyncExternalStore } from "react";
import { backend } from "./index.ts";

let isLost = false;
const listeners = new Set<() => void>();

async function waitForLoss(): Promise<void> {
    await backend.lost;
    isLost = true;
    listeners.forEach((listener) => listener());
}
void waitForLoss();

function listen(listener: () => void): () => void {
    listeners.add(listener);
    return () => listeners.delete(listener);
}

/** Whether the back end has ended, or another window has taken over. */
export const useLost = (): boolean => useSyncExternalStore(listen, () => isLost);
