/*
 * Builds a graph of processes and resources from the owner and waiter lists of one incident. Each
 * list entry becomes an edge, and from complete lock resources pairs of blocked and blocking
 * processes are derived as well. Edges grow linearly with the input and are never cut, whereas the
 * pairs grow quadratically and stop at the first limit reached. Problems are added to the caller's
 * `warnings` and don't prevent a result.
 */
import type { DeadlockProcess, DeadlockResource, LockParticipant } from "./report.ts";
import { isLockKind } from "./resourceKinds.ts";

export interface WaitForNode {
    id: string;
    type: "process" | "resource";
    /** Only for process nodes. */
    processId?: string;
    /** Only for resource nodes. */
    resourceId?: string;
}

/** An entry of a resource's owner or waiter list. */
export interface WaitForEdge {
    id: string;
    /**
     * Refers to the `id` of a node, with its prefix, unlike the process ids in
     * `DerivedBlockingPair`, which are plain.
     */
    processNodeId: string;
    resourceNodeId: string;
    role: LockParticipant["role"];
    mode?: string;
    requestType?: string;
}

/** One process waits for something that another one holds. */
export interface DerivedBlockingPair {
    id: string;
    blockedProcessId: string;
    blockingProcessId: string;
    resourceId: string;
    waiterMode?: string;
    ownerMode?: string;
}

export interface WaitForGraph {
    nodes: WaitForNode[];
    edges: WaitForEdge[];
    /**
     * After a stop, this still holds the pairs found until then.
     */
    derivedBlocking: DerivedBlockingPair[];
    /** Whether the list of blocking pairs is incomplete. The edges are always complete. */
    truncatedDerived: boolean;
}

/**
 * Asks only for the fields that the graph uses, so callers need not supply labels or attributes.
 */
type GraphResource = Pick<DeadlockResource, "id" | "kind" | "partial"> & Record<"owners" | "waiters", readonly GraphParticipant[]>;
type GraphParticipant = Omit<LockParticipant, "attributes">;

/** For each incident, like the next limit. */
export const MAX_EXAMINED_PAIRS = 100_000;
export const MAX_DERIVED_PAIRS = 2_000;
/**
 * The budget callback is asked once per this many examined pairs, which keeps its cost out of the
 * inner loop.
 */
export const BUDGET_CHECK_INTERVAL = 1024;

/**
 * The prefixes keep a process and a resource with the same id apart, since all nodes share one
 * map.
 */
export const processNodeIdOf = (processId: string): string => `process:${processId}`;
export const resourceNodeIdOf = (resourceId: string): string => `resource:${resourceId}`;

/** The first entry of each process. */
function distinctByProcess(participants: readonly GraphParticipant[]): GraphParticipant[] {
    const seen = new Set<string>();
    // `add` returns the set, which is truthy, so a new process is recorded and kept in one
    // expression.
    return participants.filter(({ processId }) => !seen.has(processId) && seen.add(processId));
}

function ownerAndWaiterEdges(resources: readonly GraphResource[]): WaitForEdge[] {
    const edges: WaitForEdge[] = [];
    const ids = new Set<string>();
    for (const [r, resource] of resources.entries()) {
        // `p` counts through the owners and on into the waiters, so a position is unique within
        // its resource.
        for (const [p, { processId, role, mode, requestType }] of [...resource.owners, ...resource.waiters].entries()) {
            let id = `${role}:${processId}->${resource.id}`;
            if (requestType !== undefined) {
                id += `:${requestType}`;
            }
            // Only a repeated id gets the suffix; the first entry keeps the plain form, such as
            // "waiter:c->r:wait", and a later one becomes "waiter:c->r:wait#0.4".
            if (ids.has(id)) {
                id += `#${r}.${p}`;
            }
            ids.add(id);
            edges.push({
                id,
                processNodeId: processNodeIdOf(processId),
                resourceNodeId: resourceNodeIdOf(resource.id),
                role,
                mode,
                requestType,
            });
        }
    }
    return edges;
}

/** The time is quadratic in the number of owners and waiters of a resource, so it is limited. `stopped` is the limit that was reached. */
function deriveBlocking(
    resources: readonly GraphResource[],
    overBudget?: () => boolean,
): { pairs: DerivedBlockingPair[]; stopped?: string } {
    const pairs: DerivedBlockingPair[] = [];
    let examined = 0;
    for (const [r, resource] of resources.entries()) {
        // Other resources still have their edges, but their lists aren't read as one process
        // blocking another.
        if (!isLockKind(resource.kind) || resource.partial) {
            continue;
        }
        const owners = distinctByProcess(resource.owners);
        for (const waiter of distinctByProcess(resource.waiters)) {
            for (const owner of owners) {
                // Pairs of a process with itself count too, because this limit is about time spent
                // and not about results.
                examined++;
                if (examined > MAX_EXAMINED_PAIRS) {
                    return { pairs, stopped: `stopped after examining ${MAX_EXAMINED_PAIRS} owner/waiter pairs` };
                }
                // Incidents with fewer than 1,024 examined pairs never ask for the budget.
                if (examined % BUDGET_CHECK_INTERVAL === 0 && overBudget?.()) {
                    return { pairs, stopped: "stopped at the processing budget" };
                }
                // A process can be in both lists, for example while it converts a lock it already
                // holds. It doesn't block itself.
                if (owner.processId === waiter.processId) {
                    continue;
                }
                // Comes after the check for the same process and before the push, so exactly 2,000
                // pairs count as complete and only a further real pair reports a cut.
                if (pairs.length >= MAX_DERIVED_PAIRS) {
                    return { pairs, stopped: `cut at ${MAX_DERIVED_PAIRS} pairs` };
                }
                // The resource's position keeps ids apart when two resources have the same id.
                pairs.push({
                    id: `blocked:${waiter.processId}<-${owner.processId}@${resource.id}#${r}`,
                    blockedProcessId: waiter.processId,
                    blockingProcessId: owner.processId,
                    resourceId: resource.id,
                    waiterMode: waiter.mode,
                    ownerMode: owner.mode,
                });
            }
        }
    }
    return { pairs };
}

/**
 * Nodes come out in the order they are added: listed processes, then resources, then processes
 * that appear only as owners or waiters.
 */
export function buildWaitForGraph(
    processes: readonly Pick<DeadlockProcess, "id">[],
    resources: readonly GraphResource[],
    warnings: string[],
    { overBudget }: { overBudget?: () => boolean } = {},
): WaitForGraph {
    const nodes = new Map<string, WaitForNode>();
    // The first node with an id wins; a later one only leaves a warning.
    const addNode = (node: WaitForNode, duplicateWarning: string): void => {
        if (nodes.has(node.id)) {
            warnings.push(duplicateWarning);
        } else {
            nodes.set(node.id, node);
        }
    };
    for (const { id } of processes) {
        addNode({ id: processNodeIdOf(id), type: "process", processId: id }, `Duplicate process id "${id}"; only the first is drawn.`);
    }
    for (const { id } of resources) {
        addNode({ id: resourceNodeIdOf(id), type: "resource", resourceId: id }, `Duplicate resource id "${id}"; only the first is drawn.`);
    }

    const edges = ownerAndWaiterEdges(resources);
    const { pairs, stopped } = deriveBlocking(resources, overBudget);
    if (stopped !== undefined) {
        warnings.push(`Derived blocking view ${stopped}; the owner/waiter edges are complete.`);
    }

    // Without these nodes, some edges would point to a process that isn't in the graph. Adding the
    // node at once also means that each missing process is reported only once.
    for (const { processId } of resources.flatMap(({ owners, waiters }) => [...owners, ...waiters])) {
        const id = processNodeIdOf(processId);
        if (!nodes.has(id)) {
            warnings.push(`Owner/waiter entry references process "${processId}" which is not in the process list.`);
            nodes.set(id, { id, type: "process", processId });
        }
    }
    return { nodes: [...nodes.values()], edges, derivedBlocking: pairs, truncatedDerived: stopped !== undefined };
}
