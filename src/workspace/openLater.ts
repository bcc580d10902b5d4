import { tell } from "../pieces/toasts.tsx";
import { activateTab, openBehind, titleOf, useWorkspaceStore } from "../stores/workspaceStore.ts";

const modifiers = new Set(["Shift", "Control", "Alt", "AltGraph", "Meta"]);

/** Returns a function that reports whether the user has pressed a key or clicked since. Call it only once. */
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
 * For a tab that can only open when a server has answered. Call this with the request, and the returned function with the answer. The tab
 * is then shown, unless the user has pressed a key or clicked since the request. In that case it opens in the background, and a message
 * leads to it.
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
            tell(`"${titleOf(tab)}" is ready in its own tab.`, { action: { label: "Show it", run: () => activateTab(id) } });
        }
    };
}
