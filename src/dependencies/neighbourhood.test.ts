/*
 * Checks how the objects around a centre are chosen, on small graphs written as pairs of names.
 * One test covers sides, circles and the list's references to other lines, the other the limit on
 * the number of shown objects.
 */
import { expect, test } from "vitest";
import type { DependencyGraph } from "../../backend/dependencies/dependencyTypes.ts";
import { around, listed, mostShown } from "./neighbourhood.ts";

/** "a b" means that a needs b. */
const graphOf = (...pairs: string[]): DependencyGraph & { at: number } => {
    // Objects are numbered in the order in which they first appear, and the tests pass these
    // numbers as centres. In the first graph "line" is 0 and "invoice" is 1.
    const names = [...new Set(pairs.flatMap((pair) => pair.split(" ")))];
    return {
        objects: names.map((name) => ({ kind: "table", schema: "", name, signature: "" })),
        dependencies: pairs.map((pair) => {
            const [from, to] = pair.split(" ").map((name) => names.indexOf(name)) as [number, number];
            return { from, to, because: "", namesIt: false };
        }),
        at: 0,
    };
};

test("objects that need one are to its right, the ones it needs are to its left, and circles appear once", () => {
    const graph = graphOf(
        "line invoice",
        "invoice customer",
        "customer invoice",
        "view line",
        "far view",
        "customer city",
        "invoice invoice",
    );
    const named = around(graph, 1, 2).neighbours.map(
        ({ object, step, isCircle }) => `${graph.objects[object]!.name} ${step}${isCircle ? " circle" : ""}`,
    );
    // "far" is missing because it is three steps away. The customer is needed too, but appears
    // once with its positive step, and the invoice's dependency on itself adds nothing.
    expect(named).toEqual(["invoice 0", "line 1", "customer 1 circle", "view 2", "city -2"]);
    const linesOf = (shown: typeof graph, centre: number, steps: number): string[] =>
        listed(shown, centre, "needs it", steps).map(({ object, level, told = "" }) =>
            `${level} ${shown.objects[object]!.name} ${told}`.trim(),
        );
    // The centre counts as already listed, so each way back to the invoice ends with "above".
    expect(linesOf(graph, 1, 3)).toEqual(["0 line", "1 view", "2 far", "0 customer", "1 invoice above", "0 invoice above"]);
    // An object that is reached in the last step may be closer by another path.
    expect(linesOf(graphOf("a t", "b a", "b t", "d b"), 1, 2)).toEqual(["0 a", "1 b below", "0 b", "1 d"]);
});

test("only the nearest of a thousand objects are shown, and the total counts all of them", () => {
    const graph = graphOf(...Array.from({ length: 1000 }, (_, at) => `user${at} log`), "far user0");
    // The centre is "log", the second name. The total is 1000 users, "far" and the log itself.
    const { neighbours, total } = around(graph, 1, 2);
    expect([neighbours.length, total]).toEqual([mostShown + 1, 1002]);
    // "far" is two steps away and sorted last, so the limit cuts it off.
    expect(neighbours.every(({ step }) => step < 2)).toBe(true);
});
