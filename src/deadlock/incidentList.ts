import { groupBy } from "../utils/groupBy.ts";
import { clipName } from "./pictureSession.ts";
import { deadlockProcessLabel, deadlockProcessStatement } from "./processes.ts";
import type { DeadlockIncident, DeadlockProcess } from "./report.ts";

/** Similar incidents: the same statements collided on the same objects. */
export interface IncidentGroup {
    /** By position in the report, starting at 0. */
    incidents: { index: number; timestamp?: string }[];
    /** The locked objects, most informative names first. */
    objects: string[];
    /** The victims of the first incident. */
    victims: string;
    /** The procedure and line of the victim's statement, or the beginning of the statement. */
    procedure?: string;
}

const mostObjects = 4;
const statementLength = 80;

/** The server writes "unknown" for a statement that has left its plan cache, and "adhoc" for one outside procedures. */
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

/** Sessions and pages differ each time, but the statements and the locked objects are the same. */
function kindOf(incident: DeadlockIncident): string {
    const named = incident.resources.flatMap(({ objectName, indexName }) => (objectName ? [`${objectName} ${indexName ?? ""}`] : []));
    const ran = incident.processes.map((process) => whatRan(process) ?? "");
    return JSON.stringify([[...new Set(named)].toSorted(), [...new Set(ran)].toSorted()]);
}

/** Groups similar incidents, in the order of the report. */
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
