import { tell } from "../pieces/toasts.tsx";
import { activateTab, openBehind, titleOf, useWorkspaceStore } from "../stores/workspaceStore.ts";

const modifiers = new Set(["Shift", "Control", "Alt", "AltGraph", "Meta"]);

/** Answers, once, whether the user has pressed a key or clicked since. */
export function watchUser(): () => boolean {
    const waiting = new AbortController();
    const { signal } = waiting;
    addEventListener("pointerdown", () => waiting.abort(), { capture: true, signal });
    addEventListener("keydown", ({ key, repeat }) => repeat || modifiers.has(key) || waiting.abort(), { capture: true, signal });
    return () => {
        const hasGoneOn = signal.aborted;
        waiting.abort();
        return hasGoneOn;
    };
}

/**
 * For a tab that can open only when a server has answered. Call this with the question, and what it returns with the answer. The tab then
 * comes to the front, unless the user has pressed a key or clicked since the question: then it opens behind, and a message leads to it.
 */
export function opensLater(): (open: () => string) => void {
    const hasGoneOn = watchUser();
    return (open) => {
        if (!hasGoneOn()) {
            open();
            return;
        }
        const id = openBehind(open);
        const tab = useWorkspaceStore.getState().getTab(id)!;
        if (useWorkspaceStore.getState().activeId !== id) {
            tell(`"${titleOf(tab)}" is ready in a tab of its own.`, { action: { label: "Show it", run: () => activateTab(id) } });
        }
    };
}
