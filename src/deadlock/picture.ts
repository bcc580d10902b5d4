import { groupBy } from "../utils/groupBy.ts";
import { clipName, drawSession, type PictureSession } from "./pictureSession.ts";
import { deadlockProcessLabel } from "./processes.ts";
import type { DeadlockIncident, DeadlockResource } from "./report.ts";
import { resourceKindLabel } from "./resourceKinds.ts";
import { findWaitCycle } from "./waitCycle.ts";
import { processNodeIdOf, resourceNodeIdOf, type WaitForEdge } from "./waitForGraph.ts";

/**
 * An incident as it is drawn: sessions in two outer columns, with the resources between them. An arrow joins two neighbours in a column, or
 * an outer column and the middle one, so no arrow crosses a text. The length of all lists is limited, however large the report is.
 */
export interface DeadlockPicture {
    /** The incident's position in the report, starting at 0. */
    index: number;
    timestamp?: string;
    /** Who waited for whom, and who was the victim. */
    summary: string;
    left: PictureNode[];
    middle: PictureResource[];
    right: PictureNode[];
    locks: PictureLock[];
    warnings: string[];
    /** The incident's exact text in the report. */
    rawXml?: string;
}

export type PictureNode = PictureSession | PictureResource;

export interface PictureResource {
    /** Unique within the picture. */
    key: string;
    name: string;
    kind: string;
    /** The session that it is drawn below; missing in the middle column. */
    below?: PictureSession;
}

/**
 * A lock that a session holds or waits for, drawn as an arrow. It points from a session to the resource that it waits for, or from a
 * resource to the session that holds it.
 */
export interface PictureLock {
    session: PictureSession;
    resource: PictureResource;
    role: WaitForEdge["role"];
    mode: string;
    isInCycle: boolean;
}

// Real incidents are far smaller. Larger pictures would be unreadable and too slow to draw.
const mostSessions = 80;
const mostResources = 80;
const mostLocks = 1000;
const mostWarnings = 50;
/** How many sessions are tried as the start of a cycle. */
const mostStarts = 20;

/** Arranges the cycle of waiting sessions clockwise from the upper left. The others go below. */
function columnsOf(cycle: readonly string[], others: readonly string[]): [left: string[], right: string[]] {
    const lowerRight = Math.floor(cycle.length / 2);
    const right = cycle.slice(1, lowerRight + 1);
    const left = [...cycle.slice(0, 1), ...cycle.slice(lowerRight + 1).toReversed()];
    for (const process of others) {
        (left.length > right.length ? right : left).push(process);
    }
    return [left, right];
}

const listed = (names: readonly string[]): string => new Intl.ListFormat("en").format(names);

const mostNamed = 4;

const named = (sessions: readonly string[]): string =>
    sessions.length > mostNamed ? `${sessions.length.toLocaleString("en")} sessions` : listed(sessions.map(clipName));

function summaryOf(cycle: readonly string[], waits: readonly string[], victims: readonly string[]): string {
    const circle = cycle.length === 2 ? "waited for each other" : "waited for one another in a circle";
    return [
        cycle.length === 0 ? "The report shows no circle of waiting sessions." : `${named(cycle)} ${circle}.`,
        ...waits,
        victims.length === 0 ? "" : `${named(victims)} ${victims.length === 1 ? "was the victim" : "were the victims"}.`,
    ]
        .join(" ")
        .trim();
}

/** Sentences about victims outside the cycle: who they were waiting for. */
function waitsOfOthers(
    edges: readonly WaitForEdge[],
    cycle: readonly string[],
    victims: readonly string[],
    labelOf: (nodeId: string) => string,
): string[] {
    const others = new Set(victims.filter((victim) => !cycle.includes(victim)));
    if (others.size === 0) {
        return [];
    }
    const holders = groupBy(
        edges.filter(({ role }) => role === "owner"),
        ({ resourceNodeId }) => resourceNodeId,
    );
    const awaited = new Map<string, Set<string>>();
    for (const { processNodeId, resourceNodeId } of edges.filter(
        ({ role, processNodeId }) => role === "waiter" && others.has(processNodeId),
    )) {
        const whom = awaited.get(processNodeId) ?? new Set();
        holders.get(resourceNodeId)?.forEach((hold) => hold.processNodeId !== processNodeId && whom.add(hold.processNodeId));
        awaited.set(processNodeId, whom);
    }
    const isForCycle = ([, whom]: [string, Set<string>]): boolean => cycle.some((nodeId) => whom.has(nodeId));
    const waiting = [...awaited].filter(([, whom]) => whom.size > 0);
    const forCycle = waiting.filter(isForCycle).map(([nodeId]) => labelOf(nodeId));
    const elsewhere = groupBy(
        waiting.filter((wait) => !isForCycle(wait)),
        ([, whom]) => named([...whom].map(labelOf)),
    );
    return [
        ...(forCycle.length > 0 ? [`${named(forCycle)} waited for them, too.`] : []),
        ...[...elsewhere]
            .slice(0, mostNamed)
            .map(([whom, waits]) => `${named(waits.map(([nodeId]) => labelOf(nodeId)))} waited for ${whom}.`),
    ];
}

/** Kinds of locks that only newer servers have. */
const otherKinds: Partial<Record<string, string>> = { xactlock: "Transaction lock" };

/** The name of a resource without a table. Its ID is only an address in the server's memory. */
function ownName({ kind, attributes }: DeadlockResource): string | undefined {
    const names = kind === "applicationlock" ? ["hash"] : kind === "metadatalock" ? ["subresource", "classid"] : [];
    return names.flatMap((name) => attributes.get(name)?.trim() || []).join(" ") || undefined;
}

function drawResource(resource: DeadlockResource, index: number): PictureResource {
    const { kind, label, rawTagName, underlying } = resource;
    const objectName = resource.objectName ?? underlying?.get("objectname");
    const indexName = resource.indexName ?? underlying?.get("indexname");
    const shownKind = kind === "unknown" ? (otherKinds[rawTagName.toLowerCase()] ?? clipName(rawTagName)) : resourceKindLabel(kind);
    return {
        key: `resource ${index}`,
        name: clipName(objectName ?? ownName(resource) ?? label),
        kind: objectName && indexName ? `${shownKind}, ${clipName(indexName)}` : shownKind,
    };
}

function locksOf(
    edges: Iterable<WaitForEdge>,
    sessions: ReadonlyMap<string, PictureSession>,
    resources: ReadonlyMap<string, PictureResource>,
    cycle: ReadonlySet<WaitForEdge>,
): PictureLock[] {
    /** A report may list the same wait several times. */
    const locks = new Map<string, PictureLock>();
    for (const edge of edges) {
        const session = sessions.get(edge.processNodeId);
        const resource = resources.get(edge.resourceNodeId);
        const mode = clipName(edge.mode ?? "");
        const key = `${session?.key} ${edge.role} ${resource?.key} ${mode}`;
        // A session that converts a lock is also listed as an owner, with the mode that it is only requesting.
        if (edge.role === "owner" && edge.requestType === "convert" && !cycle.has(edge)) {
            continue;
        }
        if (session && resource && !locks.has(key) && locks.size < mostLocks) {
            locks.set(key, { session, resource, role: edge.role, mode, isInCycle: cycle.has(edge) });
        }
    }
    return [...locks.values()];
}

/** A note about items that don't fit into the picture. */
function leftOut(what: string, shown: number, all: number): string[] {
    return shown < all ? [`Only ${shown} of ${all.toLocaleString("en")} ${what} are shown.`] : [];
}

interface Columns {
    left: PictureSession[];
    right: PictureSession[];
}

/**
 * Puts a resource that only joins two neighbours in a column between them. All others go into the middle, at the height of their sessions.
 */
function placeResources(resources: Iterable<PictureResource>, locks: readonly PictureLock[], columns: Columns): PictureResource[] {
    const middle: { resource: PictureResource; height: number }[] = [];
    const taken = new Set<PictureSession>();
    for (const resource of resources) {
        const own = locks.filter((lock) => lock.resource === resource);
        const [upper, lower, ...more] = [...new Set(own.map(({ session }) => session))].toSorted((one, other) => one.row - other.row);
        if (upper && lower && more.length === 0 && upper.side === lower.side && upper.row + 1 === lower.row && !taken.has(upper)) {
            taken.add(upper);
            resource.below = upper;
            continue;
        }
        // The resource that the first session is waiting for comes first, so that the cycle runs clockwise here, too.
        const isFirst = own.some(({ session, role, isInCycle }) => isInCycle && role === "waiter" && session === columns.left[0]);
        const heights = own.map(({ session: { side, row } }) => (row + 0.5) / columns[side].length);
        const mean = heights.reduce((sum, height) => sum + height, 0) / heights.length;
        middle.push({ resource, height: isFirst ? 0 : heights.length > 0 ? mean : 1 });
    }
    return middle.toSorted((one, other) => one.height - other.height).map(({ resource }) => resource);
}

export function drawIncident({ index, timestamp, processes, resources, graph, warnings, rawXml }: DeadlockIncident): DeadlockPicture {
    // If several processes have the same ID, the first one counts.
    const processOf = new Map(processes.toReversed().map((process) => [processNodeIdOf(process.id), process]));
    const resourceOf = new Map(resources.toReversed().map((resource) => [resourceNodeIdOf(resource.id), resource]));
    const processIds = new Map(graph.nodes.filter(({ type }) => type === "process").map(({ id, processId }) => [id, processId!]));
    const victims = processes.filter((process) => process.isVictim && processOf.get(processNodeIdOf(process.id)) === process);

    const starts = [...victims.map(({ id }) => processNodeIdOf(id)), ...processIds.keys()].slice(0, mostStarts);
    const steps = findWaitCycle(graph.edges, starts);
    const circle = steps.map(([wait]) => wait.processNodeId);
    const cycle = circle.slice(0, mostSessions);
    const others = [...processIds.keys()].filter((nodeId) => !cycle.includes(nodeId)).slice(0, mostSessions - cycle.length);
    const [leftIds, rightIds] = columnsOf(cycle, others);
    const sessions = new Map<string, PictureSession>();
    const drawColumn = (side: PictureSession["side"], nodeIds: string[]): PictureSession[] =>
        nodeIds.map((nodeId, row) => {
            const session = drawSession(processIds.get(nodeId)!, processOf.get(nodeId), side, row);
            sessions.set(nodeId, session);
            return session;
        });
    const columns = { left: drawColumn("left", leftIds), right: drawColumn("right", rightIds) };

    // Edges of the cycle come first, so that the limit doesn't exclude them.
    const cycleEdges = new Set(steps.flat());
    const edges = new Set([...cycleEdges, ...graph.edges]);
    const resourceIds = [...new Set([...[...cycleEdges].map(({ resourceNodeId }) => resourceNodeId), ...resourceOf.keys()])].slice(
        0,
        mostResources,
    );
    const shownResources = new Map(resourceIds.map((nodeId, index) => [nodeId, drawResource(resourceOf.get(nodeId)!, index)]));
    const locks = locksOf(edges, sessions, shownResources, cycleEdges);
    const middle = placeResources(shownResources.values(), locks, columns);
    const between = [...shownResources.values()].filter(({ below }) => below);
    const withResources = (column: PictureSession[]): PictureNode[] =>
        column.flatMap((session) => [session, ...between.filter(({ below }) => below === session)]);

    const labelOf = (nodeId: string): string => deadlockProcessLabel(processOf.get(nodeId) ?? { id: processIds.get(nodeId)! });

    return {
        index,
        timestamp: timestamp === undefined ? undefined : clipName(timestamp),
        summary: summaryOf(
            circle.map(labelOf),
            waitsOfOthers(
                graph.edges,
                circle,
                victims.map(({ id }) => processNodeIdOf(id)),
                labelOf,
            ),
            victims.map(deadlockProcessLabel),
        ),
        left: withResources(columns.left),
        middle,
        right: withResources(columns.right),
        locks,
        warnings: [
            ...leftOut("sessions", sessions.size, processIds.size),
            ...leftOut("resources", shownResources.size, resourceOf.size),
            ...leftOut("locks", locks.length, locks.length < mostLocks ? 0 : graph.edges.length),
            ...warnings.slice(0, mostWarnings).map(clipName),
            ...leftOut("warnings", mostWarnings, warnings.length),
        ],
        rawXml,
    };
}
