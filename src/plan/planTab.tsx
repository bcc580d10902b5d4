import { lazy } from "react";
import { useConnection } from "../connections/connectionStore.ts";
import type { TabKind } from "../tabs/tabKind.ts";
import { copyPlan, estimateAgain, mayEstimateAgain, stepToCostly } from "./planCommands.ts";

export const planViews = ["picture", "list", "text"] as const;
export type PlanView = (typeof planViews)[number];

export interface PlanState {
    /** The script, or the file, that it comes from; "" before there is a plan. */
    source: string;
    origin: "estimated" | "real" | "file";
    connection?: string;
    /** The tab of its script. */
    script?: string;
    /** The result that a real plan came as, and when its run began. */
    result?: string;
    /** Where its statement began there. */
    line?: number;
    /** When it came, in milliseconds since 1970. */
    at?: number;
    /** Of several the one shown, counted from 0; the costliest unless given. */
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
        copyPlan: { label: "Copy the plan as its server wrote it", keys: ["Ctrl+Shift+C"], run: (id, state) => void copyPlan(id, state) },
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
