import { nameOfPath } from "../../files/paths.ts";
import { setTabState, setTabSubject, useWorkspaceStore } from "../../stores/workspaceStore.ts";
import { restoredTab } from "../restoredTab.ts";
import type { ScriptFile } from "./scriptFile.ts";
import type { ScriptState } from "./scriptTab.tsx";

/** Returns the current state of an open script, or undefined for a tab that is closed or of another kind. */
export function scriptStateOf(tabId: string | null): ScriptState | undefined {
    const tab = tabId === null ? undefined : useWorkspaceStore.getState().getTab(tabId);
    return tab?.kind === "script" ? ((restoredTab(tab) as { state?: unknown }).state as ScriptState | undefined) : undefined;
}

/** Assigns a file to an open script, or updates its state. */
export function changeFile(tabId: string, file: ScriptFile): void {
    const state = scriptStateOf(tabId);
    if (state) {
        setTabState(tabId, { ...state, copyOf: undefined, file });
        setTabSubject(tabId, nameOfPath(file.path));
    }
}
