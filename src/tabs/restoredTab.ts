import { onTabClosed, type Tab } from "../stores/workspaceStore.ts";
import { tabKinds } from "./index.ts";
import type { TabKind } from "./tabKind.ts";

/** A tab's kind and its state, restored once from what was saved, or the reason why that failed. */
export type RestoredTab = { kind: TabKind<unknown>; state: unknown; failure?: undefined } | { kind?: undefined; failure: string };

const restored = new Map<string, { stored: unknown; tab: RestoredTab }>();
onTabClosed(({ id }) => restored.delete(id));

function restore({ kind: id, state: stored }: Tab): RestoredTab {
    const kind = tabKinds.get(id);
    if (!kind) {
        return { failure: `This version of Pelquin can't show tabs of the kind "${id}". The tab stays here for a version that can.` };
    }
    try {
        return { kind, state: kind.restore(stored) };
    } catch (error) {
        return { failure: `The saved state of this tab can't be read: ${(error as Error).message}` };
    }
}

/** Starts loading a tab that is about to be shown, or likely to be. */
export function prepareTab(tab: Tab): void {
    const restored = restoredTab(tab);
    if (restored.kind) {
        restored.kind.prepare?.(restored.state);
    }
}

/** The only place that restores tabs: the strip, the content and the commands all call it. A faulty kind affects only its own tabs. */
export function restoredTab(tab: Tab): RestoredTab {
    const known = restored.get(tab.id);
    if (known && Object.is(known.stored, tab.state)) {
        return known.tab;
    }
    const found = restore(tab);
    restored.set(tab.id, { stored: tab.state, tab: found });
    return found;
}
