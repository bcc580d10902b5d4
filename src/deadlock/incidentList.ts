import { groupBy } from "../utils/groupBy.ts";
import { clipName } from "./pictureSession.ts";
import { deadlockProcessLabel, deadlockProcessStatement } from "./processes.ts";
import type { DeadlockIncident, DeadlockProcess } from "./report.ts";

/** Incidents that are alike: the same statements met at the same objects. */
export interface IncidentGroup {
    /** By their positions in the report, from 0. */
    incidents: { index: number; timestamp?: string }[];
    /** What was locked, the most telling names first. */
    objects: string[];
    /** The victims of the first one. */
    victims: string;
    /** Where the victim's statement stands, else how it begins. */
    procedure?: string;
}

const mostObjects = 4;
const statementLength = 80;

/** The server writes "unknown" for what has left its plan cache, and "adhoc" for what stands in no procedure. */
const procedureOf = ({ executionStack }: DeadlockProcess): string | undefined =>
    executionStack.find(({ procName }) => procName !== undefined && !/^(?:unknown|adhoc)$/i.test(procName))?.procName;

function whatRan(process: DeadlockProcess): string | undefined {
    const statement = deadlockProcessStatement(process)?.replaceAll(/\s+/g, " ").trim();
    return (
        procedureOf(process) ?? (statement && statement.length > statementLength ? `${statement.slice(0, statementLength)}…` : statement)
    );
}

const objectsOf = ({ resources }: DeadlockIncident): string[] => [
    ...new Set(resources.map(({ objectName, label }) => objectName ?? label)),
];

/** Sessions and pages differ each time; what ran and what was locked does not. */
function kindOf(incident: DeadlockIncident): string {
    const named = incident.resources.flatMap(({ objectName, indexName }) => (objectName ? [`${objectName} ${indexName ?? ""}`] : []));
    const ran = incident.processes.map((process) => whatRan(process) ?? "");
    return JSON.stringify([[...new Set(named)].toSorted(), [...new Set(ran)].toSorted()]);
}

/** What finds one incident among many, equal ones together, in the order of the report. */
export function groupIncidents(incidents: readonly DeadlockIncident[]): IncidentGroup[] {
    return [...groupBy(incidents, kindOf).values()].map((alike) => {
        const [first] = alike as [DeadlockIncident, ...DeadlockIncident[]];
        const victims = first.processes.filter(({ isVictim }) => isVictim);
        const procedure = victims[0] && whatRan(victims[0]);
        return {
            incidents: alike.map(({ index, timestamp }) => ({
                index,
                timestamp: timestamp === undefined ? undefined : clipName(timestamp),
            })),
            objects: objectsOf(first).slice(0, mostObjects).map(clipName),
            victims: victims.slice(0, mostObjects).map(deadlockProcessLabel).map(clipName).join(", "),
            procedure: procedure && clipName(procedure),
        };
    });
}
