/*
 * Checks that any tile type except "note", even a missing one, counts as query-backed.
 */
import { expect, test } from "vitest";
import { isQueryBackedTile } from "./dashboardTile.ts";

test("only a note has no query", () => {
    expect([{ tileType: "note" }, { tileType: "chart" }, {}].map(isQueryBackedTile)).toEqual([false, true, true]);
});
