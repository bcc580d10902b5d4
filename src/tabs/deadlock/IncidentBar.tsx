/*
 * Shows the source of a report and the time of the current incident, with controls to step to
 * another one and to copy its XML. Incidents are counted from 0 in the code and from 1 on the
 * screen. The stepper appears only if there is more than one incident.
 */
import { useState, type ReactNode } from "react";
import type { DeadlockPicture } from "../../deadlock/picture.ts";
import { IconButton } from "../../pieces/buttons.tsx";
import { CopyButton } from "./CopyButton.tsx";
import { shownTime } from "./shownTime.ts";

interface Props {
    source: string;
    picture: DeadlockPicture;
    /** Counted from 0. */
    incident: number;
    incidentCount: number;
    goTo: (incident: number) => void;
}

/** Keeps what is being typed, even while it isn't the number of an incident. */
function IncidentField({ incident, incidentCount, goTo }: Pick<Props, "incident" | "incidentCount" | "goTo">): ReactNode {
    // Undefined means that nothing is being typed, and the field follows the current incident. An
    // emptied field is "", which ?? keeps, so the number doesn't jump back while it is retyped.
    const [typed, setTyped] = useState<string>();
    return (
        <input
            type="number"
            min={1}
            max={incidentCount}
            value={typed ?? incident + 1}
            onChange={({ target }) => {
                // Every keystroke navigates: typing 12 goes to index 0 and then to 11. With 20
                // incidents, 50 stays in the field but the tab's goTo ignores index 49, and on
                // blur the field shows the current incident again.
                setTyped(target.value);
                goTo(target.valueAsNumber - 1);
            }}
            onBlur={() => setTyped(undefined)}
        />
    );
}

export function IncidentBar({ source, picture: { timestamp, rawXml }, incident, incidentCount, goTo }: Props): ReactNode {
    return (
        <div className="incident-bar">
            <span className="incident-source">{source}</span>
            {incidentCount > 1 && (
                <div className="incident-stepper" role="group" aria-label="Incidents">
                    <IconButton icon="back" label="Previous incident (←)" disabled={incident === 0} onClick={() => goTo(incident - 1)} />
                    <label>
                        Incident
                        <IncidentField incident={incident} incidentCount={incidentCount} goTo={goTo} />
                        of {incidentCount.toLocaleString("en")}
                    </label>
                    <IconButton
                        icon="forward"
                        label="Next incident (→)"
                        disabled={incident === incidentCount - 1}
                        onClick={() => goTo(incident + 1)}
                    />
                </div>
            )}
            {timestamp && <time>{shownTime(timestamp)}</time>}
            {rawXml && <CopyButton label="Copy XML" text={rawXml} isLabelled />}
        </div>
    );
}
