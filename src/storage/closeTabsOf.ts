import { closeTab, useWorkspaceStore } from "../stores/workspaceStore.ts";

/** Closes the tabs that show something which has just been deleted. `isGone` gets a tab's state, of whatever kind it is. */
export async function closeTabsOf(isGone: (state: Readonly<Record<string, unknown>>) => boolean): Promise<void> {
    const open = useWorkspaceStore.getState().tabs.filter(({ state }) => isGone((state ?? {}) as Record<string, unknown>));
    await Promise.all(open.map(({ id }) => closeTab(id)));
}
