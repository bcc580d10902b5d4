/*
 * Describes the performance tab to the workspace: its state, how it is opened and restored, its
 * signs and its refresh command. New and stored states both pass through restore, so the defaults
 * are in one place. The figures aren't part of the tab's state but are kept in the performance
 * store under the connection's id, by which the signs and the command reach them. The page itself
 * is only loaded when it is first rendered.
 */
import { lazy } from "react";
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import { useConnection } from "../connections/connectionStore.ts";
import { activateTab, openTab, setTabState, setTabSubject, useWorkspaceStore } from "../stores/workspaceStore.ts";
import type { TabKind } from "../tabs/tabKind.ts";
import { readServerNow, useServer } from "./performanceStore.ts";

export interface PerformanceState {
    connection: string;
    /** The period that the charts show. */
    minutes: 5 | 60;
    isPaused: boolean;
    /** Which of the most expensive statements are listed: those of the last hour, or all since the server's counters were last reset. */
    period: "lately" | "everSince";
}

/**
 * Keeps to one tab for each connection: an open one is activated with its state unchanged.
 */
export function openPerformance({ id }: SavedConnection): void {
    const open = useWorkspaceStore
        .getState()
        .tabs.find(({ kind, state }) => kind === "performance" && (state as PerformanceState).connection === id);
    if (open) {
        activateTab(open.id);
    } else {
        setTabSubject(openTab("performance", "Performance", restore({ connection: id })), "Performance");
    }
}

/**
 * Stored data can have any shape, so unexpected values fall back to a default: 30 minutes become
 * 60. Only the connection has no sensible default, so its absence throws.
 */
function restore(stored: unknown): PerformanceState {
    const { connection, minutes, isPaused, period } = (stored ?? {}) as Partial<Record<keyof PerformanceState, unknown>>;
    if (typeof connection !== "string") {
        throw new Error("it doesn't say whose performance it shows.");
    }
    return {
        connection,
        minutes: minutes === 5 ? 5 : 60,
        isPaused: isPaused === true,
        period: period === "lately" ? "lately" : "everSince",
    };
}

const PerformancePage = lazy(() => import("./PerformancePage.tsx"));

export const performanceTab: TabKind<PerformanceState> = {
    name: "Performance",
    icon: "performance",
    // The tab can only be opened from a connection in the tree.
    beginnings: [],
    restore,
    // A failure that was read as undefined adds no mark at all, and a removed connection still
    // gets a text for its place.
    useSigns(_, { connection }) {
        const on = useConnection(connection);
        const { failure } = useServer(connection);
        return { engine: on?.engine, place: on?.name ?? "its connection is gone", ...(failure !== undefined && { mark: "failed" }) };
    },
    commands: {
        readPerformance: {
            label: "Refresh the figures",
            keys: ["F5"],
            run(id, state) {
                // Refreshing also ends a pause.
                setTabState(id, { ...state, isPaused: false });
                readServerNow(state.connection);
            },
        },
    },
    render: (props) => <PerformancePage {...props} />,
};
