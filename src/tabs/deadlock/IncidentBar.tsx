import { ChevronLeft, ChevronRight } from "lucide-react";
import { useState, type ReactNode } from "react";
import type { DeadlockPicture } from "../../deadlock/picture.ts";
import { CopyButton } from "./CopyButton.tsx";

interface Props {
    source: string;
    picture: DeadlockPicture;
    /** Counted from 0. */
    incident: number;
    incidentCount: number;
    goTo: (incident: number) => void;
}

/** 2024-06-01T01:02:03.004Z reads better with a blank and its zone in words; other forms stay. */
const shownTime = (timestamp: string): string =>
    timestamp.replace(
        /^(\d{4}-\d\d-\d\d)T([\d:.]+)(Z?)$/,
        (_, day: string, time: string, zone: string) => `${day} ${time}${zone && " UTC"}`,
    );

/** Keeps what is being typed, also while it names no incident. */
function IncidentField({ incident, incidentCount, goTo }: Pick<Props, "incident" | "incidentCount" | "goTo">): ReactNode {
    const [typed, setTyped] = useState<string>();
    return (
        <input
            type="number"
            min={1}
            max={incidentCount}
            value={typed ?? incident + 1}
            onChange={({ target }) => {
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
                    <button
                        type="button"
                        className="icon-button"
                        aria-label="Previous incident"
                        title="Previous incident (←)"
                        aria-disabled={incident === 0}
                        onClick={() => goTo(incident - 1)}
                    >
                        <ChevronLeft />
                    </button>
                    <label>
                        Incident
                        <IncidentField incident={incident} incidentCount={incidentCount} goTo={goTo} />
                        of {incidentCount.toLocaleString("en")}
                    </label>
                    <button
                        type="button"
                        className="icon-button"
                        aria-label="Next incident"
                        title="Next incident (→)"
                        aria-disabled={incident === incidentCount - 1}
                        onClick={() => goTo(incident + 1)}
                    >
                        <ChevronRight />
                    </button>
                </div>
            )}
            {timestamp && <time>{shownTime(timestamp)}</time>}
            {rawXml && <CopyButton label="Copy XML" text={rawXml} isLabelled />}
        </div>
    );
}
