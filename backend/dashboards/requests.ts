/*
 * Pairs the calls for listing, saving and removing dashboards with their channel names, whose
 * literal types `as const` keeps.
 */
import type { Channels } from "../../desktop/requests.ts";
import type { Dashboard } from "./dashboardTile.ts";

export interface DashboardRequests {
    list: () => Dashboard[];
    save: (dashboard: Dashboard) => void;
    remove: (id: string) => void;
}

export const DASHBOARD_CHANNELS = {
    list: "dashboards:list",
    save: "dashboards:save",
    remove: "dashboards:remove",
} as const satisfies Channels<DashboardRequests>;
