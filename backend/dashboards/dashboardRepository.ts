import { join } from "node:path";
import { createTextFiles } from "../../desktop/safeFiles.ts";
import { createTurns } from "../../desktop/turns.ts";
import type { Dashboard } from "./dashboardTile.ts";

export interface DashboardRepository {
    /** In the order in which they were made. */
    list(): Promise<Dashboard[]>;
    /** A new one, or another state of one that is there. */
    save(dashboard: Dashboard): Promise<void>;
    remove(id: string): Promise<void>;
}

/** The user's dashboards, in one file of the user data. */
export function createDashboardRepository(userData: string): DashboardRepository {
    const path = join(userData, "dashboards.json");
    const files = createTextFiles();
    const turns = createTurns();

    async function list(): Promise<Dashboard[]> {
        const json = await files.read(path);
        try {
            return json === undefined ? [] : (JSON.parse(json) as Dashboard[]);
        } catch {
            throw new Error(`The dashboards in ${path} can't be read. Mend or remove that file.`);
        }
    }

    /** Changes follow one another, so that none is lost. */
    const change = (change: (dashboards: Dashboard[]) => Dashboard[]): Promise<void> =>
        turns.take("", async () => files.write(path, JSON.stringify(change(await list()), undefined, 4)));

    return {
        list,
        save: (dashboard) =>
            change((dashboards) => {
                const at = dashboards.findIndex(({ id }) => id === dashboard.id);
                return at < 0 ? [...dashboards, dashboard] : dashboards.with(at, dashboard);
            }),
        remove: (removed) => change((dashboards) => dashboards.filter(({ id }) => id !== removed)),
    };
}
