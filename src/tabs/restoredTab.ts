import { onTabClosed, type Tab } from "../stores/workspaceStore.ts";
import { tabKinds } from "./index.ts";
import type { TabKind } from "./tabKind.ts";

/** A tab's kind and its state, made once of what was stored; or why there is none. */
export type RestoredTab = { kind: TabKind<unknown>; state: unknown; failure?: undefined } | { kind?: undefined; failure: string };

const restored = new Map<string, { stored: unknown; tab: RestoredTab }>();
onTabClosed(({ id }) => restored.delete(id));

function restore({ kind: id, state: stored }: Tab): RestoredTab {
    const kind = tabKinds.get(id);
    if (!kind) {
        return { failure: `This version of Pelquin can't show a tab of the kind "${id}". It stays here for one that can.` };
    }
    try {
        return { kind, state: kind.restore(stored) };
    } catch (error) {
        return { failure: `What was saved of this tab can't be read: ${(error as Error).message}` };
    }
}

/** For a tab that is about to be shown, or likely to be. */
export function prepareTab(tab: Tab): void {
    const restored = restoredTab(tab);
    if (restored.kind) {
        restored.kind.prepare?.(restored.state);
    }
}

/** The one place that restores: strip, content and commands all ask here, and a faulty kind costs its own tabs only. */
export function restoredTab(tab: Tab): RestoredTab {
    const known = restored.get(tab.id);
    if (known && Object.is(known.stored, tab.state)) {
        return known.tab;
    }
    const found = restore(tab);
    restored.set(tab.id, { stored: tab.state, tab: found });
    return found;
}
