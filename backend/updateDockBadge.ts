/*
 * Sets or removes the dock badge for a ready update.
 */
import type { DockAdapter } from "./updaterAdapter.ts";

export const setUpdateReadyDockBadge = (dock: DockAdapter): void => dock.setBadge("updateReady");
export const clearUpdateReadyDockBadge = (dock: DockAdapter): void => dock.setBadge(null);
