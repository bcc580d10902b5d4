import { activateTab, openTab, setTabSubject, useWorkspaceStore } from "../stores/workspaceStore.ts";

function openOnce(kind: string, name: string, state: object): void {
    const open = useWorkspaceStore.getState().tabs.find((tab) => tab.kind === kind);
    if (open) {
        activateTab(open.id);
    } else {
        setTabSubject(openTab(kind, name, state), name);
    }
}

/** Shows what the assistant may do, and how to connect agents. */
export const openAssistant = (): void => openOnce("assistant", "Assistant", {});

/** Shows what the assistant has done. */
export const openRecord = (): void => openOnce("assistantRecord", "What it did", {});
