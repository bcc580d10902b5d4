import { lazy } from "react";
import { useConnection } from "../connections/connectionStore.ts";
import type { TabKind } from "../tabs/tabKind.ts";
import { copyPlan, estimateAgain, mayEstimateAgain, stepToCostly } from "./planCommands.ts";

export const planViews = ["picture", "list", "text"] as const;
export type PlanView = (typeof planViews)[number];

export interface PlanState {
    /** The name of the script or file that the plan comes from; "" before there is a plan. */
    source: string;
    origin: "estimated" | "real" | "file";
    connection?: string;
    /** The ID of the script's tab. */
    script?: string;
    /** Identifies the result that contained a real plan, together with the start of its run. */
    result?: string;
    /** The line where the statement begins in the script. */
    line?: number;
    /** When the plan arrived, in milliseconds since 1970. */
    at?: number;
    /** The index of the shown statement if there are several; the most expensive one unless given. */
    statement?: number;
    operator?: number;
    view: PlanView;
}

const PlanPage = lazy(() => import("./PlanPage.tsx"));

const textIn = (value: unknown): string | undefined => (typeof value === "string" ? value : undefined);
const countIn = (value: unknown): number | undefined => (Number.isSafeInteger(value) && Number(value) >= 0 ? Number(value) : undefined);

export const planTab: TabKind<PlanState> = {
    name: "Plan",
    icon: "plan",
    beginnings: [{ label: "Execution plan", state: { source: "", origin: "file", view: "picture" } }],
    takesFiles: true,
    restore(stored) {
        const { source, origin, connection, script, result, line, at, statement, operator, view } = (stored ?? {}) as Record<
            keyof PlanState,
            unknown
        >;
        return {
            source: textIn(source) ?? "",
            origin: origin === "estimated" || origin === "real" ? origin : "file",
            connection: textIn(connection),
            script: textIn(script),
            result: textIn(result),
            line: countIn(line),
            at: countIn(at),
            statement: countIn(statement),
            operator: countIn(operator),
            view: planViews.find((known) => known === view) ?? "picture",
        };
    },
    useSigns(_, { source, origin, connection }) {
        const on = useConnection(connection);
        const kind = source === "" ? "no plan yet" : origin === "file" ? "opened plan" : `${origin} plan`;
        return on ? { engine: on.engine, place: `${origin}, ${on.name}` } : { place: kind };
    },
    commands: {
        planAgain: {
            label: "Estimate the plan again",
            keys: ["F5", "Ctrl+L"],
            applies: mayEstimateAgain,
            run: (id, state) => void estimateAgain(id, state),
        },
        copyPlan: { label: "Copy the plan in the server's format", keys: ["Ctrl+Shift+C"], run: (id, state) => void copyPlan(id, state) },
        nextCostly: { label: "Go to the next costly step", keys: ["F8"], repeats: true, run: (id, state) => stepToCostly(id, state, 1) },
        previousCostly: {
            label: "Go to the previous costly step",
            keys: ["Shift+F8"],
            repeats: true,
            run: (id, state) => stepToCostly(id, state, -1),
        },
    },
    render: (props) => <PlanPage {...props} />,
};
