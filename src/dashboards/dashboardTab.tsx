/*
 * Describes the dashboard tab: how its state is restored, the line shown about it, its commands
 * and its lazily loaded page. The state holds only a dashboard's id. The tiles are looked up in
 * the dashboard store by that id, so an id that finds nothing must be handled everywhere.
 */
import { lazy } from "react";
import { isQueryBackedTile } from "../../backend/dashboards/dashboardTile.ts";
import { useConnectionStore } from "../connections/connectionStore.ts";
import { counted } from "../pieces/shownTimes.ts";
import type { TabKind } from "../tabs/tabKind.ts";
import { dashboardOf, newTile, setDraft, useDashboards } from "./dashboardStore.ts";
import { readTiles } from "./tileReadings.ts";

export interface DashboardState {
    /** Empty until the user has chosen one. */
    dashboard: string;
}

const DashboardPage = lazy(() => import("./DashboardPage.tsx"));

export const dashboardTab: TabKind<DashboardState> = {
    name: "Dashboard",
    icon: "dashboard",
    beginnings: [{ label: "Dashboard", state: { dashboard: "" } }],
    // Whatever was stored, even null or a number in place of the id, ends up as a string. "" means
    // that none is chosen.
    restore(stored) {
        const { dashboard } = (stored ?? {}) as Partial<Record<keyof DashboardState, unknown>>;
        return { dashboard: typeof dashboard === "string" ? dashboard : "" };
    },
    useSigns(_, { dashboard }) {
        const tiles = useDashboards(({ dashboards }) => dashboards?.find(({ id }) => id === dashboard)?.tiles);
        // Counts distinct connections: tiles on a, a and b give 2. Without a dashboard, the set is
        // empty and gives 0.
        const connections = new Set(tiles?.filter(isQueryBackedTile).map(({ connection }) => connection)).size;
        return { place: connections === 0 ? "Queries at a glance" : counted(connections, "connection") };
    },
    commands: {
        readTiles: {
            label: "Refresh all tiles",
            keys: ["F5"],
            applies: (_, { dashboard }) => dashboardOf(dashboard)?.tiles.some(isQueryBackedTile) ?? false,
            // The assertion relies on `applies`, which is false without a dashboard.
            run: (_, { dashboard }) => readTiles(dashboardOf(dashboard)!.tiles),
        },
        addTile: {
            label: "Add a tile",
            applies: (_, { dashboard }) => dashboardOf(dashboard) !== undefined,
            run(_, { dashboard }) {
                // The last query-backed tile suggests the connection, then the first known
                // connection. With neither, `newTile` gets undefined.
                const latest = dashboardOf(dashboard)?.tiles.findLast(isQueryBackedTile);
                setDraft(dashboard, newTile(latest?.connection ?? useConnectionStore.getState().connections[0]?.id));
            },
        },
    },
    render: (props) => <DashboardPage {...props} />,
};
