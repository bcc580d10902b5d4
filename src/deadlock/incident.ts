/*
 * Turns one deadlock element of the parsed tree into an incident. The victims are read first,
 * because each process is marked against them, then the processes and resources, and finally the
 * graph that connects both. All steps append to one shared warnings array, so their order is also
 * the order of the warnings.
 */
import { readTextAttribute } from "./attributes.ts";
import type { FoundIncident } from "./incidentSearch.ts";
import { readDeadlockProcess } from "./processes.ts";
import type { DeadlockIncident } from "./report.ts";
import { readDeadlockResource } from "./resources.ts";
import { buildWaitForGraph } from "./waitForGraph.ts";
import { childrenNamed, firstChildNamed, type XmlTreeNode } from "./xmlTree.ts";

/** In document order, without duplicates. */
function readVictimIds(deadlock: XmlTreeNode): Set<string> {
    const list = firstChildNamed(deadlock, "victim-list");
    const listed = list ? childrenNamed(list, "victimProcess").map(({ attributes }) => attributes.get("id")) : [];
    // The attribute comes before the list, and absent or blank ids become undefined and are
    // filtered out. The Set keeps the order of first appearance.
    const ids = [deadlock.attributes.get("victim"), ...listed].map(readTextAttribute);
    return new Set(ids.filter((id) => id !== undefined));
}

/** Missing or unusual parts of the element become warnings of the incident. */
export function buildDeadlockIncident(
    { element, timestamp }: FoundIncident,
    index: number,
    rawXml: string | undefined,
    overBudget: () => boolean,
): DeadlockIncident {
    const warnings: string[] = [];
    const victims = readVictimIds(element);
    const processList = firstChildNamed(element, "process-list");
    const resourceList = firstChildNamed(element, "resource-list");
    if (!processList) {
        warnings.push("No <process-list> element; the incident has no processes.");
    }
    if (!resourceList) {
        warnings.push("No <resource-list> element; the incident has no resources.");
    }
    const processes = (processList ? childrenNamed(processList, "process") : []).map((process, position) =>
        readDeadlockProcess(process, position, victims, warnings),
    );
    // Every child is read, whatever its name, so that an unknown kind of resource is shown with a
    // warning instead of vanishing.
    const resources = (resourceList?.children ?? []).map((resource, position) => readDeadlockResource(resource, position, warnings));

    const processIds = new Set(processes.map(({ id }) => id));
    for (const id of victims) {
        if (!processIds.has(id)) {
            warnings.push(`Victim "${id}" is not in the process list.`);
        }
    }
    if (victims.size === 0) {
        warnings.push("No victim recorded for this incident.");
    }
    // Must stay after the checks above, since it adds its own warnings to the same array that is
    // returned below.
    const graph = buildWaitForGraph(processes, resources, warnings, { overBudget });
    return { index, id: `incident-${index}`, timestamp, victimProcessIds: [...victims], processes, resources, graph, warnings, rawXml };
}
