/*
 * Checks which rows a tree gives for a set of open nodes and a filter, and that a search in a
 * large tree is quick. The rows are turned into short strings, so that a case shows depth,
 * expansion and state at a glance.
 */
import { expect, test } from "vitest";
import { quickest } from "../../tools/quickest.ts";
import { treeRows, type Children, type TreeNode } from "./treeRows.ts";

/**
 * A leaf gets no `children` key at all, since `treeRows` tells a leaf from a closed node by that.
 */
const node = (label: string, children?: Children): TreeNode => ({ id: label, label, ...(children && { children: () => children }) });
const tree = [
    node("Shop live", [node("Tables", [node("dbo.Customer", [node("Name")]), node("dbo.Invoice")]), node("Views", [node("dbo.Owed")])]),
    node("Webshop", "loading"),
    node("Ledger", { failure: "No such host" }),
    { id: "Archive", label: "Archive", children: () => undefined },
];

/** Each row with its depth, and a sign if it is expanded. */
const shown = (open: string[], filter = ""): string[] =>
    treeRows(tree, (id) => open.includes(id), filter).map(
        ({ node, level, isOpen, state }) =>
            `${" ".repeat(level - 1)}${node.label}${isOpen ? " -" : ""}${state ? ` ${JSON.stringify(state)}` : ""}`,
    );

// The filter `dbo inv` is split into two words, and "dbo.invoice" contains both. In quotes it
// stays one text with a space, which no label contains. "Name" is listed under "dbo.Customer"
// without matching, because its parent matches and is open.
test.each<[string[], string, string[]]>([
    [
        ["Shop live", "Tables"],
        "",
        ["Shop live -", " Tables -", "  dbo.Customer", "  dbo.Invoice", " Views", "Webshop", "Ledger", "Archive"],
    ],
    // A node that the user left open is shown as closed until its children are known.
    [
        ["Webshop", "Ledger", "Archive"],
        "",
        ["Shop live", 'Webshop - "loading"', 'Ledger - {"failure":"No such host"}', 'Archive "unasked"'],
    ],
    // Matches are shown in their place, and the nodes above them are expanded.
    [[], "dbo inv", ["Shop live -", " Tables -", "  dbo.Invoice"]],
    [["dbo.Customer"], "customer", ["Shop live -", " Tables -", "  dbo.Customer -", "   Name"]],
    [[], "= dbo.customer", ["Shop live -", " Tables -", "  dbo.Customer"]],
    [[], '"dbo inv"', []],
    [[], "nowhere", []],
])("with %j open, %j shows %j", (open, filter, rows) => {
    expect(shown(open, filter)).toEqual(rows);
});

test("filtering 20,000 tables keeps up with typing", () => {
    const tables = Array.from({ length: 20_000 }, (_, at) => node(`dbo.stock_region_${at}`, "loading"));
    const large = [node("Shop", [node("Tables", tables)])];
    treeRows(large, () => true, "s");
    const seek = (): unknown[] => treeRows(large, (id) => id === "Shop" || id === "Tables", "region_199");
    // Shop and Tables lead to the matches: 199 itself, 1990 to 1999, and 19900 to 19999, which are
    // 1 + 10 + 100. This first search also fills the store of lower-case labels for the timed
    // ones.
    expect(seek()).toHaveLength(2 + 111);
    expect(quickest(seek)).toBeLessThan(200);
});
