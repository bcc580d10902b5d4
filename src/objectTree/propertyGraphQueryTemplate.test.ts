/*
 * Checks that the starting query for a property graph has the expected clauses and passes the
 * editor's own Oracle check, both with and without a known pattern of labels.
 */
import { expect, test } from "vitest";
import { scriptMakers } from "../../language/scripts.ts";
import { propertyGraphQuery } from "./propertyGraphQueryTemplate.ts";

/**
 * BANK can stay bare, while the name with spaces has to be quoted.
 */
const graph = { schema: "BANK", name: "Transfers of 2026" };

test.each([
    [undefined, "MATCH (a) -[e]-> (b)", "VERTEX_ID(a) AS a"],
    [
        {
            source: { label: "ACCOUNT", properties: ["ID", "Owner's name"] },
            edge: { label: "TRANSFER", properties: [] },
            destination: { label: "ACCOUNT", properties: ["ID"] },
        },
        "MATCH (a IS ACCOUNT) -[e IS TRANSFER]-> (b IS ACCOUNT)",
        `a."Owner's name" AS "A_Owner's name"`,
    ],
])("a starting query names the vertices that the graph's edges join, without errors in the editor", async (pattern, match, column) => {
    const text = propertyGraphQuery(graph, pattern);
    expect(text).toContain('FROM GRAPH_TABLE (BANK."Transfers of 2026"');
    expect(text).toContain(match);
    expect(text).toContain(column);
    // The check runs in steps, and its result is the value of the last one, so it has to be run to
    // the end before the errors can be read.
    const reading = (await scriptMakers.oracle())(text).check();
    let step = reading.next();
    while (!step.done) {
        step = reading.next();
    }
    expect(step.value.errors).toEqual([]);
});
