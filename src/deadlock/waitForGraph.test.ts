/*
 * Tests `buildWaitForGraph` with small hand-made resources. The first test follows repeated and
 * unlisted processes through nodes, edges, blocking pairs and warnings. The table of cases then
 * puts each limit to the test with an input that just fits and one that goes a single pair
 * further, and checks that the edges stay complete in both.
 */
import { describe, expect, test } from "vitest";
import type { LockParticipant } from "./report.ts";
import { BUDGET_CHECK_INTERVAL, buildWaitForGraph, MAX_DERIVED_PAIRS, MAX_EXAMINED_PAIRS } from "./waitForGraph.ts";

/**
 * Only waiters get a request type, which is why only their edge ids end in ":wait".
 */
const participants = (role: LockParticipant["role"], ids: readonly string[], mode = "X") =>
    ids.map((processId) => ({ processId, role, mode, requestType: role === "waiter" ? "wait" : undefined }));
/**
 * The kind must be a lock and `partial` false, or no blocking pairs would be derived.
 */
const lock = (id: string, owners: readonly string[], waiters: readonly string[]) => ({
    id,
    kind: "keylock" as const,
    partial: false,
    owners: participants("owner", owners),
    waiters: participants("waiter", waiters),
});
const ids = (count: number, prefix = "p"): string[] => Array.from({ length: count }, (_, index) => `${prefix}${index}`);
const processes = (all: readonly string[]) => all.map((id) => ({ id }));

test("repeated entries keep their edges and block once", () => {
    const resource = lock("r", ["a", "b"], ["b", "c", "c"]);
    // The second entry of "c" differs in mode, so the expected "X" shows that the pairs use the
    // first entry.
    resource.waiters[2]!.mode = "S";
    const warnings: string[] = [];
    // The process "r" shares its name with the resource, yet both must get a node. "c" is missing
    // from the list, so its node comes last.
    const { nodes, edges, derivedBlocking } = buildWaitForGraph(processes(["a", "b", "a", "r"]), [resource], warnings);
    expect(nodes.map(({ processId, resourceId }) => processId ?? `<${resourceId}>`)).toEqual(["a", "b", "r", "<r>", "c"]);
    expect(new Set(nodes.map(({ id }) => id)).size).toBe(5);
    // The suffix means resource 0, entry 4: owners a and b are entries 0 and 1, waiters b, c and c
    // are 2 to 4.
    expect(edges.map(({ id }) => id)).toEqual(["owner:a->r", "owner:b->r", "waiter:b->r:wait", "waiter:c->r:wait", "waiter:c->r:wait#0.4"]);
    expect(derivedBlocking.map(({ id, waiterMode }) => `${id} ${waiterMode}`)).toEqual([
        "blocked:b<-a@r#0 X",
        "blocked:c<-a@r#0 X",
        "blocked:c<-b@r#0 X",
    ]);
    expect(warnings).toEqual([
        'Duplicate process id "a"; only the first is drawn.',
        'Owner/waiter entry references process "c" which is not in the process list.',
    ]);
});

describe("the number of blocking pairs is limited, the number of edges isn't", () => {
    const waiters = ids(MAX_DERIVED_PAIRS);
    // Would give a valid pair if it were reached, so its absence from the result proves that the
    // work stopped before it.
    const last = lock("last", ["p0"], ["p1"]);
    /** Pairs of a process with itself are examined but never kept. */
    const selfPairs = (count: number) => ids(count, "r").map((id) => lock(id, ["p0"], ["p0"]));

    // Each row has a name, the resources, the budget callback and the expected reason for
    // stopping. With 1,023 pairs the callback is never asked, although it would return true; the
    // pair from `last` is the 1,024th and triggers the question.
    test.each([
        ["as many pairs as are kept", [lock("r", ["o"], waiters)], undefined, undefined],
        ["one pair more", [lock("r", ["o"], waiters), last], undefined, `cut at ${MAX_DERIVED_PAIRS} pairs`],
        ["as many pairs as are examined", selfPairs(MAX_EXAMINED_PAIRS), undefined, undefined],
        [
            "one examined more",
            [...selfPairs(MAX_EXAMINED_PAIRS), last],
            undefined,
            `stopped after examining ${MAX_EXAMINED_PAIRS} owner/waiter pairs`,
        ],
        ["a spent budget, not yet asked for", selfPairs(BUDGET_CHECK_INTERVAL - 1), () => true, undefined],
        ["a spent budget", [...selfPairs(BUDGET_CHECK_INTERVAL - 1), last], () => true, "stopped at the processing budget"],
    ])("%s", (_case, resources, overBudget, stopped) => {
        const warnings: string[] = [];
        // All the processes used are listed, so a warning can only come from a limit.
        const graph = buildWaitForGraph(processes(["o", ...waiters]), resources, warnings, { overBudget });
        expect(graph.truncatedDerived).toBe(stopped !== undefined);
        expect(warnings).toEqual(stopped === undefined ? [] : [`Derived blocking view ${stopped}; the owner/waiter edges are complete.`]);
        expect(graph.derivedBlocking.some(({ resourceId }) => resourceId === "last")).toBe(false);
        // Resources after the stop count too, because edges aren't subject to the limits.
        expect(graph.edges.length).toBe(resources.reduce((sum, { owners, waiters: waiting }) => sum + owners.length + waiting.length, 0));
    });
});
