/*
 * Follows inbound foreign keys from one row to the rows that refer to it, then checks the
 * resulting tree of tables and the recorded events. A module-level state stands in for a tab: the
 * small navigation object replaces it with what the functions of tableState.ts return, and the
 * test also changes it directly to go back. The steps build on one another, so their order
 * matters.
 */
import { beforeEach, expect, test } from "vitest";
import { recordedEvents } from "../utils/analytics.ts";
import { createDrillDown, type InboundForeignKey } from "./drillDown.ts";
import type { Navigation } from "./navigation.ts";
import { ensureRoot, isUntravelled, pushTable, stepBack, stepOf, wayTo, type TableState } from "./tableState.ts";

const kept = new Map<string, string>();
let state: TableState;
beforeEach(() => {
    kept.clear();
    // Like the browser's own storage, this returns null for a key that was never set.
    const storage = { getItem: (key: string) => kept.get(key) ?? null, setItem: (key: string, value: string) => kept.set(key, value) };
    Object.assign(globalThis, { localStorage: storage });
    state = { connection: "shop", schema: "dbo", name: "orders", tree: [], at: 0 };
});

/**
 * Only has the three methods that a drill-down calls, hence the cast.
 */
const navigation = {
    isEmpty: () => isUntravelled(state),
    ensureRoot(schema, name) {
        state = ensureRoot(state, schema, name);
    },
    pushTable(table) {
        state = pushTable(state, table);
    },
} as Navigation;

const lines: InboundForeignKey = {
    referencingSchema: "dbo",
    referencingTable: "lines",
    referencingColumns: ["order_id"],
    referencedColumns: ["id"],
    isLoose: false,
};

/**
 * Starts from whichever table the state shows now, so a second call drills on from the result of
 * the first.
 */
const drill = (foreignKey: InboundForeignKey, parentRow: Record<string, string | null>): void => {
    const { schema, name: table } = stepOf(state);
    createDrillDown({ engine: "mssql", schema, table, parentRow, from: "7", navigation, forgetRelated() {} }).onDrillInboundFk(
        foreignKey,
        foreignKey.isLoose,
    );
};

test("a row leads to the rows that refer to it, step by step, and each step is recorded on this machine", () => {
    // The tree stores the first table's filter, which isn't a step by itself.
    state.tree = [{ schema: "dbo", name: "orders", filters: { id: "> 5" } }];
    drill(lines, { id: "7" });
    expect(state.tree).toEqual([
        { schema: "dbo", name: "orders", filters: { id: "> 5" } },
        {
            schema: "dbo",
            name: "lines",
            filters: { order_id: "= 7" },
            ledBy: { order_id: "= 7" },
            from: "7",
            reverseFkColumn: "order_id",
            parent: 0,
        },
    ]);
    // Without referencing columns no filters can be built, so the step gets neither `ledBy` nor
    // `reverseFkColumn`, and its filters are empty.
    drill({ ...lines, referencingTable: "returns", referencingColumns: [], isLoose: true }, { id: "7" });
    expect(stepOf(state)).toEqual({ schema: "dbo", name: "returns", filters: {}, from: "7", parent: 1 });
    expect(wayTo(state)).toEqual([0, 1, 2]);

    // Following the same reference again returns to the same step.
    state = stepBack(stepBack(state));
    drill(lines, { id: "7" });
    // Going back twice led from step 2 to step 0 without removing anything, so the tree still has
    // three entries and step 1 is reused.
    expect([state.at, state.tree.length]).toEqual([1, 3]);
    // A different key leads to a different row of the same table.
    state = pushTable(stepBack(state), {
        schema: "dbo",
        name: "lines",
        filters: { order_id: "= 8" },
        from: "7",
        reverseFkColumn: "order_id",
    });
    expect([state.at, stepOf(state).filters]).toEqual([3, { order_id: "= 8" }]);
    state = stepBack(state);
    // There are three events for four pushes, because the push for key 8 bypasses `drill`. The
    // last event has `treeWasEmpty` false although it started at the root, since the tree already
    // had further steps.
    expect(recordedEvents().map(({ name, details }) => [name, details.treeWasEmpty, details.viaLooseFk])).toEqual([
        ["feature:fk_nav_drilldown", true, false],
        ["feature:fk_nav_drilldown", false, true],
        ["feature:fk_nav_drilldown", false, false],
    ]);
    expect(recordedEvents()[0]!.details).toEqual({
        engine: "mssql",
        source: "related-section-open",
        targetKind: "table",
        direction: "reverse",
        treeWasEmpty: true,
        viaLooseFk: false,
        joinCollapsed: false,
    });
});
