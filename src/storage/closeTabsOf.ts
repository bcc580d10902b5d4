import { closeTab, useWorkspaceStore } from "../stores/workspaceStore.ts";

/** Closes tabs that show something that has just been deleted. `isGone` is called with each tab's state, whatever its kind. */
export async function closeTabsOf(isGone: (state: Readonly<Record<string, unknown>>) => boolean): Promise<void> {
    const open = useWorkspaceStore.getState().tabs.filter(({ state }) => isGone((state ?? {}) as Record<string, unknown>));
    await Promise.all(open.map(({ id }) => closeTab(id)));
}
