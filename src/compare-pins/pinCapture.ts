import type { ComparePinDefinition } from "../../backend/compare-pins/requests.ts";
import { titleOf, type Tab } from "../stores/workspaceStore.ts";

type Capture = () => ComparePinDefinition | undefined;

const captures = new Map<string, Capture>();

/** Registers how a tab's comparison is pinned while the tab is shown. Returns the function that removes it again. */
export function registerPinCapture(tab: string, capture: Capture): () => void {
    captures.set(tab, capture);
    return () => {
        if (captures.get(tab) === capture) {
            captures.delete(tab);
        }
    };
}

/** Everything needed to open the tab's comparison again. Undefined if the tab has been closed. */
export const captureComparePinDefinition = (tab: Tab | undefined): ComparePinDefinition | undefined =>
    tab && { kind: tab.kind, title: titleOf(tab), state: tab.state };

/** The comparison that would be pinned now. Undefined if the tab shows none. */
export const capturedPin = (tab: string | null): ComparePinDefinition | undefined => (tab === null ? undefined : captures.get(tab)?.());
