/*
 * Runs the search over a fixed list of labels and compares the matches, their order and their
 * marked letters as plain strings.
 */
import { expect, test } from "vitest";
import { search } from "./search.ts";

const labels = ["Close the tab", "Close the other tabs", "Commit", "Run the script", "dbo.OrderLine", "Reopen the last closed tab"];

/** The matching letters are in brackets. */
const found = (typed: string): string[] =>
    search(
        labels.map((label) => ({ label })),
        typed,
        10,
    ).map(({ item, marks }) => [...item.label].map((letter, at) => (marks.includes(at) ? `[${letter}]` : letter)).join(""));

// With "OL", dbo.OrderLine comes first because both letters begin a word (score 2), while in
// "Reopen the last closed tab" only the l does (score 1).
test.each([
    ["", labels],
    ["tab ", ["Close the [t][a][b]", "Close the other [t][a][b]s", "Reopen the last closed [t][a][b]"]],
    ["OL", ["dbo.[O]rder[L]ine", "Re[o]pen the [l]ast closed tab"]],
    ["ctt", ["[C]lose [t]he [t]ab", "[C]lose [t]he other [t]abs"]],
    ["xyz", []],
])("%j finds %j", (typed, expected) => {
    expect(found(typed)).toEqual(expected);
});
