/*
 * Lists the incidents in groups as a listbox with a single tab stop. The focus stays on the list,
 * and aria-activedescendant points to the option of the current incident by its id. The group that
 * contains this incident is open, so which group is open follows from the incident and needs no
 * state. Clicks and the up and down keys both report through goTo.
 */
import { useEffect, useRef, type KeyboardEvent, type ReactNode } from "react";
import type { IncidentGroup } from "../../deadlock/incidentList.ts";
import { Badge } from "../../pieces/Signs.tsx";
import { shownMinute } from "./shownTime.ts";

interface Props {
    groups: readonly IncidentGroup[];
    /** Counted from 0. */
    incident: number;
    goTo: (incident: number) => void;
}

const steps: Record<string, 1 | -1> = { ArrowDown: 1, ArrowUp: -1 };

function Group({ group, incident, goTo }: { group: IncidentGroup } & Omit<Props, "groups">): ReactNode {
    const { incidents, objects, victims, procedure } = group;
    // Relies on a group having at least one incident; the list also takes its key from the first
    // one.
    const [first] = incidents as [IncidentGroup["incidents"][number]];
    const isOpen = incidents.some(({ index }) => index === incident);
    // A lone incident has no list of times, so the heading itself is the option and carries the
    // id. In a larger group the options are the times, and a click on the heading goes to the
    // first incident.
    const isOne = incidents.length === 1;
    return (
        <li role="group" aria-label={objects.join(", ")} data-open={isOpen}>
            <div
                id={isOne ? `incident-${first.index}` : undefined}
                role={isOne ? "option" : undefined}
                aria-selected={isOne ? isOpen : undefined}
                onClick={() => goTo(first.index)}
            >
                <p>
                    <b>{objects.join(", ") || "No resources"}</b>
                    {!isOne && <Badge>{incidents.length.toLocaleString("en")} times</Badge>}
                </p>
                <p>{[victims, procedure].filter(Boolean).join(" in ")}</p>
                {(isOne || !isOpen) && <small>{first.timestamp && shownMinute(first.timestamp)}</small>}
            </div>
            {isOpen
                && !isOne
                && incidents.map(({ index, timestamp }) => (
                    <small
                        key={index}
                        id={`incident-${index}`}
                        role="option"
                        aria-selected={index === incident}
                        onClick={() => goTo(index)}
                    >
                        {timestamp ? shownMinute(timestamp) : `Incident ${index + 1}`}
                    </small>
                ))}
        </li>
    );
}

/**
 * Helps to find one incident among many by its tables, its victim and its time. Similar incidents are grouped, and the open group lists
 * their times.
 */
export function IncidentList({ groups, incident, goTo }: Props): ReactNode {
    const list = useRef<HTMLUListElement>(null);
    // Runs after the render, when the group of the new incident is already open and its option
    // exists. With "nearest", an option that is fully visible doesn't move.
    useEffect(() => {
        document.getElementById(`incident-${incident}`)?.scrollIntoView({ block: "nearest" });
    }, [incident]);

    // Follows the order on the screen, not the numbers: with groups of 0, 3 and 1, 2, the down key
    // goes from 3 to 1. Past either end the lookup gives undefined and the incident stays.
    // preventDefault keeps the keys from scrolling the list as well.
    function press(event: KeyboardEvent): void {
        const step = steps[event.key];
        if (step) {
            event.preventDefault();
            const order = groups.flatMap(({ incidents }) => incidents.map(({ index }) => index));
            goTo(order[order.indexOf(incident) + step] ?? incident);
        }
    }
    return (
        <ul
            className="incident-list"
            ref={list}
            role="listbox"
            aria-label="Incidents"
            tabIndex={0}
            aria-activedescendant={`incident-${incident}`}
            onKeyDown={press}
        >
            {groups.map((group) => (
                <Group key={group.incidents[0]!.index} group={group} incident={incident} goTo={goTo} />
            ))}
        </ul>
    );
}
