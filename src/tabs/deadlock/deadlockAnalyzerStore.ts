import { create } from "zustand";
import { DEFAULT_DEADLOCK_LIMITS, overBudgetError } from "../../deadlock/limits.ts";
import type { IncidentGroup } from "../../deadlock/incidentList.ts";
import type { DeadlockPicture } from "../../deadlock/picture.ts";
import { counted } from "../../pieces/shownTimes.ts";
import { tell } from "../../pieces/toasts.tsx";
import { onTabClosed, openTab, readTabText, setTabState, useWorkspaceStore, writeTabText } from "../../stores/workspaceStore.ts";
import { DEADLOCK_ANALYZER_TAB_KIND, DEADLOCK_ANALYZER_TAB_TITLE, type DeadlockState } from "./deadlockTab.tsx";
import type { AnalyzerReply, AnalyzerRequest } from "./messages.ts";

export type DeadlockParseStatus =
    | { step: "reading" }
    | { step: "refused"; message: string }
    | { step: "done"; incidentCount: number; groups: IncidentGroup[] };

interface Analysis {
    status: DeadlockParseStatus;
    /** The incident that was drawn last. */
    picture?: DeadlockPicture;
}

/** The analyses of the open tabs, by the tab's id. */
export const useDeadlockAnalyzerStore = create<{ analyses: ReadonlyMap<string, Analysis> }>()(() => ({ analyses: new Map() }));
const { getState, setState } = useDeadlockAnalyzerStore;

/** Undefined for a tab without a report. */
export const useDeadlockParseStatus = (tabId: string): DeadlockParseStatus | undefined =>
    useDeadlockAnalyzerStore(({ analyses }) => analyses.get(tabId)?.status);

/** Each report has its own worker, which stores the incidents and sends them one by one. */
const workers = new Map<string, { worker: Worker; alarm?: ReturnType<typeof setTimeout> }>();

function setAnalysis(tabId: string, analysis: Analysis): void {
    setState(({ analyses }) => ({ analyses: new Map(analyses).set(tabId, analysis) }));
}

function endWorker(tabId: string): void {
    const { worker, alarm } = workers.get(tabId) ?? {};
    clearTimeout(alarm);
    worker?.terminate();
    workers.delete(tabId);
}

const ask = (tabId: string, request: AnalyzerRequest): void => workers.get(tabId)?.worker.postMessage(request);

function analyze(tabId: string, report: string | File): void {
    endWorker(tabId);
    if (!useWorkspaceStore.getState().getTab(tabId)) {
        // The tab was closed while the report was being read. Nothing would end a new worker.
        return;
    }
    const worker = new Worker(new URL("./analyzerWorker.ts", import.meta.url), { type: "module", name: "deadlock" });
    workers.set(tabId, { worker });
    setAnalysis(tabId, { status: { step: "reading" } });

    const refuse = (message: string): void => {
        endWorker(tabId);
        setAnalysis(tabId, { status: { step: "refused", message } });
    };
    worker.addEventListener("error", ({ message }) => refuse(`The analyzer failed: ${message || "it could not be loaded"}.`));
    worker.addEventListener("message", ({ data }: MessageEvent<AnalyzerReply>) => {
        if (workers.get(tabId)?.worker !== worker) {
            // The message was sent before the worker was ended.
            return;
        }
        if ("started" in data) {
            // The analyzer checks the time only between its steps, so the window sets an alarm, too.
            const { maxProcessingMs } = DEFAULT_DEADLOCK_LIMITS;
            workers.set(tabId, { worker, alarm: setTimeout(refuse, maxProcessingMs, overBudgetError(maxProcessingMs).message) });
        } else if ("refusal" in data) {
            refuse(data.refusal);
        } else if ("incidentCount" in data) {
            clearTimeout(workers.get(tabId)?.alarm);
            const { incidentCount, groups, text, failures } = data;
            if (failures.length > 0) {
                tell(`${counted(failures.length, "deadlock")} could not be read: ${failures[0]}`, { failed: true });
            }
            if (text !== undefined) {
                writeTabText(tabId, () => text);
            }
            setAnalysis(tabId, { status: { step: "done", incidentCount, groups } });
        } else {
            const { status } = getState().analyses.get(tabId)!;
            setAnalysis(tabId, { status, picture: data.picture });
            if (status.step === "done" && status.incidentCount === 1) {
                endWorker(tabId);
            }
        }
    });
    ask(tabId, { report });
}

/** Analyzes a report in the given tab, or in a new tab if that one already has a report. */
export function openReport(tabId: string, file: File): string {
    const state: DeadlockState = { source: file.name, incident: 0 };
    const { step = "refused" } = getState().analyses.get(tabId)?.status ?? {};
    const target = step === "refused" ? tabId : openTab(DEADLOCK_ANALYZER_TAB_KIND, DEADLOCK_ANALYZER_TAB_TITLE, state);
    setTabState(target, state);
    analyze(target, file);
    return target;
}

/** Analyzes the report that the tab showed before it was closed. */
export async function restoreReport(tabId: string): Promise<void> {
    let text = "";
    let message = "The report wasn't saved with the tab. Open it again.";
    try {
        text = await readTabText(tabId);
    } catch (error) {
        message = `The saved report could not be read (${(error as Error).message}). Open it again.`;
    }
    if (getState().analyses.has(tabId)) {
        // Another report has been opened in the meantime.
        return;
    }
    if (text !== "") {
        analyze(tabId, text);
    } else {
        setAnalysis(tabId, { status: { step: "refused", message } });
    }
}

export function showIncident(tabId: string, incident: number): void {
    if (getState().analyses.get(tabId)?.picture?.index !== incident) {
        ask(tabId, { incident });
    }
}

onTabClosed(({ id }) => {
    endWorker(id);
    setState(({ analyses }) => ({ analyses: new Map([...analyses].filter(([tabId]) => tabId !== id)) }));
});
