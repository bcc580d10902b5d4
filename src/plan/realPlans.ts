/*
 * Decides what a script's tab offers for real plans, depending on its connection's engine.
 * `hasRealPlans` and the tooltip share the lookup in `realPlansIn`, while the toggle only flips
 * the flag in the tab's state.
 */
import { engines, type EngineId } from "../../language/engines.ts";
import { connectionOf } from "../connections/connectionStore.ts";
import { setTabState } from "../stores/workspaceStore.ts";
import type { ScriptState } from "../tabs/script/scriptTab.tsx";

/** What a run with real plans returns for a statement besides its plan. SQLite only has estimated plans. */
const realPlans = {
    mssql: "rows",
    mysql: "plan only",
    oracle: "rows",
    pgsql: "plan only",
    sqlite: "no plan",
} as const satisfies Record<EngineId, "rows" | "plan only" | "no plan">;

/**
 * Without a known connection, SQLite's entry applies, so the answer is "no plan".
 */
const realPlansIn = (connection: string | undefined): (typeof realPlans)[EngineId] =>
    realPlans[connectionOf(connection)?.engine ?? "sqlite"];

export const hasRealPlans = (connection: string | undefined): boolean => realPlansIn(connection) !== "no plan";

export const toggleRealPlans = (id: string, state: ScriptState): void => setTabState(id, { ...state, realPlans: !state.realPlans });

/** For the button's tooltip. */
export function realPlansHint(connection: string | undefined): string {
    const engine = connectionOf(connection)?.engine;
    switch (realPlansIn(connection)) {
        case "rows":
            return "Real plan with each run";
        case "plan only":
            // `engine` is defined here, since a missing one gives "no plan".
            return `Real plan with each run; ${engines[engine!].name} returns it instead of the rows`;
        default:
            // "no plan" has two causes, which only `engine` tells apart.
            return engine ? `${engines[engine].name} has no real plans` : "Real plans need a connection";
    }
}
