/*
 * Holds the dashboards and the unfinished tile drafts for the whole window. Changes appear in the
 * store first and are then sent to the backend, and if that fails, a message is shown but the
 * change stays in the store. Changes to tiles go through setTiles and saveDashboard, so a
 * dashboard is always saved as a whole. Drafts are kept only here and are never sent.
 */
import { create } from "zustand";
import { isQueryBackedTile, type Dashboard, type Tile } from "../../backend/dashboards/dashboardTile.ts";
import { DASHBOARD_CHANNELS, type DashboardRequests } from "../../backend/dashboards/requests.ts";
import { backend } from "../backend/index.ts";
import { onRedirected } from "../connections/connectionStore.ts";
import { tell } from "../pieces/toasts.tsx";
import { forgetReading } from "./tileReadings.ts";

const requests = backend.client<DashboardRequests>(DASHBOARD_CHANNELS);

interface Dashboards {
    /** Undefined until they have loaded. */
    dashboards?: readonly Dashboard[];
    failure?: string;
    /** The tile that is being added or changed, by its dashboard. */
    drafts: ReadonlyMap<string, Tile>;
}

export const useDashboards = create<Dashboards>(() => ({ drafts: new Map() }));
const { getState, setState } = useDashboards;

/**
 * Does nothing once the dashboards have loaded, but tries again after a failure.
 */
export async function loadDashboards(): Promise<void> {
    if (!getState().dashboards || getState().failure !== undefined) {
        try {
            const saved = await requests.list();
            // Keeps dashboards that were added while the list was loading.
            setState(({ dashboards = [] }) => ({
                dashboards: [...saved.filter(({ id }) => !dashboards.some((made) => made.id === id)), ...dashboards],
                failure: undefined,
            }));
        } catch (error) {
            setState({ failure: (error as Error).message });
        }
    }
}

/**
 * Reads the current state without subscribing, so a component that calls it doesn't render again
 * when the dashboard changes.
 */
export const dashboardOf = (id: string): Dashboard | undefined => getState().dashboards?.find((dashboard) => dashboard.id === id);

const failed = (error: Error): void => void tell(`The dashboards could not be saved: ${error.message}`, { failed: true });

/**
 * Adds the dashboard at the end if its id is new, and otherwise replaces it in place.
 */
export function saveDashboard(dashboard: Dashboard): void {
    setState(({ dashboards = [] }) => {
        const at = dashboards.findIndex(({ id }) => id === dashboard.id);
        return { dashboards: at < 0 ? [...dashboards, dashboard] : dashboards.with(at, dashboard) };
    });
    requests.save(dashboard).catch(failed);
}

/**
 * Restoring saves the dashboard as a new one, so it returns at the end of the list and its tiles
 * have to be read again.
 */
export function removeDashboard(dashboard: Dashboard): void {
    setState(({ dashboards = [] }) => ({ dashboards: dashboards.filter(({ id }) => id !== dashboard.id) }));
    requests.remove(dashboard.id).catch(failed);
    dashboard.tiles.forEach(({ id }) => forgetReading(id));
    tell(`${dashboard.name} removed.`, { action: { label: "Restore it", run: () => saveDashboard(dashboard) } });
}

/**
 * Calls the change once with the current tiles and before returning, which removing a tile relies
 * on. It has to return a new array. An unknown dashboard is ignored.
 */
export function setTiles(id: string, change: (tiles: Tile[]) => Tile[]): void {
    const dashboard = dashboardOf(id);
    if (dashboard) {
        saveDashboard({ ...dashboard, tiles: change(dashboard.tiles) });
    }
}

export const setDraft = (dashboard: string, draft: Tile | undefined): void =>
    setState(({ drafts }) => {
        // Subscribers compare by identity, so a change within the same map would go unnoticed.
        const next = new Map(drafts);
        if (draft) {
            next.set(dashboard, draft);
        } else {
            next.delete(dashboard);
        }
        return { drafts: next };
    });

// The tiles must not continue to show the previous server's figures.
onRedirected((connection) =>
    getState()
        .dashboards?.flatMap(({ tiles }) => tiles.filter(isQueryBackedTile))
        .filter((tile) => tile.connection === connection)
        .forEach(({ id }) => forgetReading(id)),
);

/** The defaults of a new tile. */
export const newTile = (connection: string | undefined): Tile => ({
    id: crypto.randomUUID(),
    tileType: "number",
    title: "",
    connection: connection ?? "",
    sql: "",
    pace: 300,
});
