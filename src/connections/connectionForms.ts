import { create } from "zustand";
import type { ConnectionProblem, Diagnosis, StepReport } from "../../backend/connection-diagnostics/connectionDiagnosticsServiceTypes.ts";
import { CONNECTION_DIAGNOSTICS_CHANNELS, type ConnectionDiagnosticsRequests } from "../../backend/connection-diagnostics/requests.ts";
import type { ConnectionSecrets, SavedConnection } from "../../backend/connections/savedConnection.ts";
import { engines } from "../../language/engines.ts";
import { backend } from "../backend/index.ts";
import { tell } from "../pieces/toasts.tsx";
import { closeTab, openTab, setTabState, useWorkspaceStore } from "../stores/workspaceStore.ts";
import { opensLater } from "../workspace/openLater.ts";
import { connectionRequests } from "./connectionStore.ts";
import { completed, type ConnectionDraft, type ConnectionFormState } from "./connectionDraft.ts";

/** The progress of a test. */
export interface Trial {
    steps: StepReport[];
    diagnosis?: Diagnosis;
}

interface FormWork {
    /** The secrets typed in this form. They are never part of a tab's saved state, and saved secrets are never sent back to the window. */
    secrets: ConnectionSecrets;
    trial?: Trial;
}

const nothing: FormWork = { secrets: {} };

const useForms = create<{ forms: ReadonlyMap<string, FormWork> }>(() => ({ forms: new Map() }));

/** Returns the state of a form that isn't saved with its tab. */
export const useFormWork = (tabId: string): FormWork => useForms(({ forms }) => forms.get(tabId) ?? nothing);

export const workOf = (tabId: string): FormWork => useForms.getState().forms.get(tabId) ?? nothing;

const change = (tabId: string, changes: Partial<FormWork>): void =>
    useForms.setState(({ forms }) => ({ forms: new Map(forms).set(tabId, { ...(forms.get(tabId) ?? nothing), ...changes }) }));

export const setSecrets = (tabId: string, secrets: ConnectionSecrets): void => change(tabId, { secrets });

const diagnostics = backend.client<ConnectionDiagnosticsRequests>(CONNECTION_DIAGNOSTICS_CHANNELS);
const running = new Map<string, { cancel(): void }>();

export function stopTrial(tabId: string): void {
    running.get(tabId)?.cancel();
    running.delete(tabId);
    change(tabId, { trial: undefined });
}

const brokenOff = (error: Error): ConnectionProblem => ({
    step: "name",
    what: "The test could not be finished.",
    advice: "Try again.",
    detail: error.message,
    remedies: [],
});

/** Tests the draft and cancels any earlier test. Returns whether a session could be opened. */
export async function tryDraft(
    tabId: string,
    draft: ConnectionDraft,
    how: { trustedHostKey?: string; isAssistant?: boolean } = {},
): Promise<boolean> {
    stopTrial(tabId);
    const steps = new Map<string, StepReport>();
    const test = diagnostics.test(completed(draft), workOf(tabId).secrets, how).onPart((report) => {
        if (running.get(tabId) === test) {
            steps.set(report.step, report);
            change(tabId, { trial: { steps: [...steps.values()] } });
        }
    });
    running.set(tabId, test);
    change(tabId, { trial: { steps: [] } });
    const diagnosis = await test.catch((error: Error): Diagnosis => ({ problem: brokenOff(error) }));
    if (running.get(tabId) !== test) {
        return false;
    }
    running.delete(tabId);
    change(tabId, { trial: { steps: [...steps.values()], diagnosis } });
    return diagnosis.problem === undefined;
}

const stateOf = (tabId: string): ConnectionFormState | undefined =>
    useWorkspaceStore.getState().getTab(tabId)?.state as ConnectionFormState | undefined;

async function save(tabId: string, connection: SavedConnection): Promise<boolean> {
    const { secrets } = workOf(tabId);
    try {
        await connectionRequests.save(connection, secrets);
        const state = stateOf(tabId);
        if (state) {
            setTabState(tabId, { ...state, base: connection } satisfies ConnectionFormState);
        }
        // The secrets are stored now, except for any typed in the meantime.
        if (workOf(tabId).secrets === secrets) {
            setSecrets(tabId, {});
        }
        return true;
    } catch (error) {
        tell(`${connection.name} could not be saved: ${(error as Error).message}`, { failed: true });
        return false;
    }
}

/** Saves the connection as it is, whether it works or not. */
export async function saveDraft(tabId: string, draft: ConnectionDraft): Promise<void> {
    const connection = completed(draft);
    if (await save(tabId, connection)) {
        tell(`${connection.name} saved.`);
    }
}

export const openScriptOn = ({ id, engine }: Pick<SavedConnection, "id" | "engine">, database?: string): string =>
    openTab("script", "Script", { language: engines[engine].language, connection: id, database, connectsAtOnce: true });

/** Forms whose connection is being tested and saved. */
const connecting = new Set<string>();

/**
 * Tests and saves the connection, and opens a script on it. The form shows any failure, and it stays open if something was typed in the
 * meantime.
 */
export async function connectDraft(tabId: string, draft: ConnectionDraft): Promise<void> {
    if (connecting.has(tabId)) {
        return;
    }
    connecting.add(tabId);
    const openNow = opensLater();
    const begun = stateOf(tabId)?.draft;
    try {
        if ((await tryDraft(tabId, draft)) && (await save(tabId, completed(draft)))) {
            openNow(() => openScriptOn(draft));
            if (stateOf(tabId)?.draft === begun && Object.keys(workOf(tabId).secrets).length === 0) {
                await closeTab(tabId);
            }
        }
    } finally {
        connecting.delete(tabId);
    }
}
