import { FileWarning } from "lucide-react";
import { useEffect, useLayoutEffect, useRef, type KeyboardEvent, type ReactNode } from "react";
import type { TabProps } from "../tabKind.ts";
import { openReport, restoreReport, showIncident, useDeadlockAnalyzerStore, useDeadlockParseStatus } from "./deadlockAnalyzerStore.ts";
import type { DeadlockState } from "./deadlockTab.tsx";
import { Incident } from "./Incident.tsx";
import { IncidentBar } from "./IncidentBar.tsx";
import { ReportOpener } from "./ReportOpener.tsx";
import { useGivenFiles } from "./useGivenFiles.ts";
import "./deadlock.css";

const steps = new Map([
    ["ArrowLeft", -1],
    ["ArrowRight", 1],
]);

export default function DeadlockAnalyzerTab({ id, state, setState }: TabProps<DeadlockState>): ReactNode {
    const status = useDeadlockParseStatus(id);
    const picture = useDeadlockAnalyzerStore(({ analyses }) => analyses.get(id)?.picture);
    const content = useRef<HTMLElement>(null);
    const open = (file: File): void => openReport(id, file);
    const isOver = useGivenFiles(open);

    const incidentCount = status?.step === "done" ? status.incidentCount : 0;
    const incident = Math.min(state.incident, incidentCount - 1);
    const goTo = (next: number): void => {
        if (next >= 0 && next < incidentCount) {
            setState({ ...state, incident: next });
            content.current!.scrollTop = 0;
        }
    };

    const isToBeRestored = status === undefined && state.source !== "";
    useEffect(() => {
        if (isToBeRestored) {
            void restoreReport(id);
        }
    }, [id, isToBeRestored]);
    useEffect(() => {
        if (incident >= 0) {
            showIncident(id, incident);
        }
    }, [id, incident]);

    // Takes the keys when the tab is shown, and again when what had them is gone.
    const takeFocus = (): void => (content.current!.querySelector<HTMLElement>(".push-button") ?? content.current!).focus();
    useLayoutEffect(takeFocus, []);
    useLayoutEffect(() => {
        if (document.activeElement === document.body || document.activeElement === content.current) {
            takeFocus();
        }
    }, [status]);

    function onKeyDown({ key, target, ctrlKey, altKey, metaKey, shiftKey }: KeyboardEvent): void {
        const step = steps.get(key);
        if (step && !ctrlKey && !altKey && !metaKey && !shiftKey && !(target instanceof HTMLInputElement)) {
            goTo(incident + step);
        }
    }

    return (
        <section className="deadlock" data-over={isOver} ref={content} tabIndex={-1} aria-label="Deadlock report" onKeyDown={onKeyDown}>
            {status?.step === "done" && picture && (
                <>
                    <IncidentBar source={state.source} picture={picture} incident={incident} incidentCount={incidentCount} goTo={goTo} />
                    <Incident picture={picture} isOneOfMany={incidentCount > 1} />
                </>
            )}
            {status?.step === "reading" && (
                <p className="deadlock-reading" role="status">
                    Reading {state.source}…
                </p>
            )}
            {(status?.step === "refused" || (!status && !isToBeRestored)) && (
                <ReportOpener open={open}>
                    {status && (
                        <p className="deadlock-refusal" role="alert">
                            <FileWarning />
                            {state.source}: {status.message}
                        </p>
                    )}
                </ReportOpener>
            )}
        </section>
    );
}
