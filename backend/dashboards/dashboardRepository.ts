import { join } from "node:path";
import { createSavedItems, type SavedItems } from "../savedItems.ts";
import type { Dashboard } from "./dashboardTile.ts";

/** Stores the user's dashboards in one file of the user data. */
export const createDashboardRepository = (userData: string): SavedItems<Dashboard> =>
    createSavedItems(join(userData, "dashboards.json"), "dashboards");
