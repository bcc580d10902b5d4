import { lazy } from "react";
import type { TabKind } from "../tabKind.ts";

export interface DeadlockState {
    /** The source of the report, such as a file's name. Empty before there is a report. */
    source: string;
    /** The number of the incident on screen, counted from 0. */
    incident: number;
}

export const DEADLOCK_ANALYZER_TAB_KIND = "deadlock";
export const DEADLOCK_ANALYZER_TAB_TITLE = "Deadlock";

const DeadlockAnalyzerTab = lazy(() => import("./DeadlockAnalyzerTab.tsx"));

export const deadlockTab: TabKind<DeadlockState> = {
    name: DEADLOCK_ANALYZER_TAB_TITLE,
    icon: "deadlock",
    takesFiles: true,
    beginnings: [{ label: "Deadlock report", state: { source: "", incident: 0 } }],
    restore(stored) {
        const { source, incident } = (stored ?? {}) as { source?: unknown; incident?: unknown };
        return {
            source: typeof source === "string" ? source : "",
            incident: Number.isSafeInteger(incident) ? Math.max(0, incident as number) : 0,
        };
    },
    useSigns: (_, { source }) => ({ place: source || "no report yet" }),
    render: (props) => <DeadlockAnalyzerTab {...props} />,
};
