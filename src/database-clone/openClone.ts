/*
 * Opens the tab for a clone, with a database as its source where one is given, and provides the
 * menu entry that does so.
 */
import type { SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { DatabasePlace } from "../connections/databasePlace.ts";
import type { MenuItem } from "../pieces/menus.tsx";
import { openTab, setTabSubject } from "../stores/workspaceStore.ts";
import { copyName } from "./clonePlan.ts";
import { clonedEngines, type CloneState } from "./cloneState.ts";
import { nameOfPath } from "../files/paths.ts";

/** Opens a tab with the choices for a clone. */
export function newClone(place: DatabasePlace | undefined): void {
    const { connection, database } = place ?? {};
    // For an engine that can't be cloned, the source is left out and the tab opens without one.
    const state: CloneState = {
        ...(connection
            && clonedEngines.has(connection.engine) && {
                source: { connection: connection.id, ...(database !== undefined && { database }) },
            }),
        takes: {},
        withRights: false,
    };
    const tab = openTab("clone", "Clone", state);
    const name = copyName(state);
    // Without a source there is no suggested name, and the tab keeps its plain title. For a SQLite
    // file, only the last part of the path is shown.
    if (name !== "") {
        setTabSubject(tab, nameOfPath(name));
    }
}

export const cloneEntry = (connection: SavedConnection, database: string | undefined): MenuItem => ({
    label: "Clone it",
    icon: "clone",
    ...(!clonedEngines.has(connection.engine) && { why: "not for this engine" }),
    run: () => newClone({ connection, database }),
});
