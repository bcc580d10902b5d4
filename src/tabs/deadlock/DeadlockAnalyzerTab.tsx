/*
 * Shows one deadlock report in a tab, in one of three views: the incidents with their picture, a
 * line while the report is read, or the opener. Which one appears depends on the parse status in
 * the store, while the name of the source and the chosen incident live in the state of the tab.
 * Buttons, list and arrow keys all change the incident through goTo; an effect then passes the new
 * number to the store, and the picture is read back from there.
 */
import { useEffect, useLayoutEffect, useRef, type KeyboardEvent, type ReactNode } from "react";
import { Icon } from "../../pieces/Icon.tsx";
import { Split } from "../../pieces/Split.tsx";
import { useRoom } from "../../pieces/useRoom.ts";
import { mayTakeKeys } from "../../workspace/focus.ts";
import type { TabProps } from "../tabKind.ts";
import { openReport, restoreReport, showIncident, useDeadlockAnalyzerStore, useDeadlockParseStatus } from "./deadlockAnalyzerStore.ts";
import type { DeadlockState } from "./deadlockTab.tsx";
import type { DeadlockPicture } from "../../deadlock/picture.ts";
import { Incident } from "./Incident.tsx";
import { IncidentBar } from "./IncidentBar.tsx";
import { IncidentList } from "./IncidentList.tsx";
import { ReportOpener } from "./ReportOpener.tsx";
import { useGivenFiles } from "./useGivenFiles.ts";
import "./deadlock.css";

const steps = new Map([
    ["ArrowLeft", -1],
    ["ArrowRight", 1],
]);

/** In pixels. In a narrower tab, the list is above the picture. */
const roomForBoth = 840;

/** The picture scrolls in its own region, which starts at the top for each incident. */
function Picture({ picture, isOneOfMany }: { picture: DeadlockPicture; isOneOfMany: boolean }): ReactNode {
    const region = useRef<HTMLDivElement>(null);
    const { height } = useRoom(region);
    // A layout effect runs before the browser paints, so the new incident is never seen at the old
    // scroll position.
    useLayoutEffect(() => {
        region.current!.scrollTop = 0;
    }, [picture.index]);
    return (
        <div className="deadlock-picture" ref={region} data-region="content" data-focus tabIndex={0} aria-label="Deadlock">
            <Incident picture={picture} isOneOfMany={isOneOfMany} height={height} />
        </div>
    );
}

export default function DeadlockAnalyzerTab({ id, state, setState }: TabProps<DeadlockState>): ReactNode {
    const status = useDeadlockParseStatus(id);
    const picture = useDeadlockAnalyzerStore(({ analyses }) => analyses.get(id)?.picture);
    const content = useRef<HTMLElement>(null);
    const { width } = useRoom(content);
    // Binds the id of this tab, so that a file from the opener and one from useGivenFiles take the
    // same path.
    const open = (file: File): void => void openReport(id, file);
    const isOver = useGivenFiles(open);

    const incidentCount = status?.step === "done" ? status.incidentCount : 0;
    // The saved number can be too high for the report: a saved 7 with 3 incidents becomes 2.
    // Without a finished report the count is 0 and this is -1, which the effect below takes as
    // nothing to show.
    const incident = Math.min(state.incident, incidentCount - 1);
    const goTo = (next: number): void => {
        // Callers needn't check the range: a step past either end does nothing. NaN from an empty
        // number field fails both comparisons and is ignored too.
        if (next >= 0 && next < incidentCount) {
            setState({ ...state, incident: next });
        }
    };

    // The tab state names a source but the store has no status for it. Neither the opener nor a
    // report is rendered until restoreReport leads to a status.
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

    // Takes the focus when the tab is shown, and again when the focused element is removed.
    useLayoutEffect(() => {
        // Focus that rests on the section itself also moves on. While a report is read there is
        // neither a button nor a picture, so the section gets the focus as a fallback and has to
        // hand it over later.
        const own = content.current!;
        if (document.activeElement === own || (mayTakeKeys(own) && !own.contains(document.activeElement))) {
            (own.querySelector<HTMLElement>(".push-button, .deadlock-picture") ?? own).focus();
        }
    }, [status]);

    function onKeyDown({ key, target, ctrlKey, altKey, metaKey, shiftKey }: KeyboardEvent): void {
        const step = steps.get(key);
        // Arrow keys in an input belong to its caret, and combinations with a modifier are left to
        // other shortcuts. Other keys have no entry in the map, so step is undefined.
        if (step && !ctrlKey && !altKey && !metaKey && !shiftKey && !(target instanceof HTMLInputElement)) {
            goTo(incident + step);
        }
    }

    return (
        <section className="deadlock" data-over={isOver} ref={content} tabIndex={-1} aria-label="Deadlock report" onKeyDown={onKeyDown}>
            {status?.step === "done" && picture && (
                <>
                    <IncidentBar source={state.source} picture={picture} incident={incident} incidentCount={incidentCount} goTo={goTo} />
                    <Split
                        name="incidents"
                        direction={width < roomForBoth ? "column" : "row"}
                        sized="first"
                        size={width < roomForBoth ? 140 : 300}
                        least={80}
                        leastRest={width < roomForBoth ? 240 : 480}
                        label="Size of the list of incidents"
                    >
                        {incidentCount > 1 && <IncidentList groups={status.groups} incident={incident} goTo={goTo} />}
                        <Picture picture={picture} isOneOfMany={incidentCount > 1} />
                    </Split>
                </>
            )}
            {status?.step === "reading" && (
                <p className="deadlock-reading" role="status">
                    Reading {state.source}…
                </p>
            )}
            {(status?.step === "refused" || (!status && !isToBeRestored)) && (
                <ReportOpener tab={id} open={open}>
                    {status && (
                        <p className="deadlock-refusal" role="alert">
                            <Icon name="failed" />
                            {state.source}: {status.message}
                        </p>
                    )}
                </ReportOpener>
            )}
        </section>
    );
}
