import { activateTab, openTab, setTabSubject, useWorkspaceStore } from "../stores/workspaceStore.ts";
import type { JobState } from "./jobEditors.ts";

const kind = "job";

/** Opens a job for editing, in the tab that already has it if there is one. */
export function openJob(connection: string, { id, name }: { id: string; name: string }): void {
    const open = useWorkspaceStore.getState().tabs.find((tab) => {
        const state = tab.state as JobState;
        return tab.kind === kind && state.connection === connection && state.job === id;
    });
    if (open) {
        activateTab(open.id);
    } else {
        setTabSubject(openTab(kind, "Job", { connection, job: id } satisfies JobState), name);
    }
}

/** Starts a new job, or a copy of an existing one. */
export function openNewJob(connection: string, copied?: { id: string; name: string }): void {
    const state: JobState = { connection, ...(copied && { copied: copied.id }) };
    setTabSubject(openTab(kind, "Job", state), copied ? `Copy of ${copied.name}` : "New job");
}
