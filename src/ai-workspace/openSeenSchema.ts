/*
 * Opens the tab in which the user picks the tables the assistant may look up, reusing a tab that
 * already shows the same place. seenSchemaEntry turns a database into a menu item, whose click
 * calls openSeenSchema with the place and a name for the tab.
 */
import { startDatabase, type SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { MenuItem } from "../pieces/menus.tsx";
import { activateTab, openTab, setTabSubject, useWorkspaceStore } from "../stores/workspaceStore.ts";
import type { SeenPlace } from "./seenSchemas.ts";

export interface SeenSchemaState {
    place?: SeenPlace;
}

/** Shows what the assistant may know about a database's schema. */
export function openSeenSchema(place?: SeenPlace, name?: string): void {
    // Places are compared as JSON text, so connection must come before database in the object, as
    // seenSchemaEntry builds it. Without a place both sides are undefined, which matches a tab
    // that has none.
    const key = JSON.stringify(place);
    const open = useWorkspaceStore
        .getState()
        .tabs.find(({ kind, state }) => kind === "seenSchema" && JSON.stringify((state as SeenSchemaState).place) === key);
    if (open) {
        activateTab(open.id);
        return;
    }
    const id = openTab("seenSchema", "Seen by the assistant", { ...(place && { place }) });
    if (name !== undefined) {
        setTabSubject(id, `Seen: ${name}`);
    }
}

export const seenSchemaEntry = (connection: SavedConnection, database: string | undefined): MenuItem => ({
    label: "Choose what the assistant sees",
    icon: "view",
    run: () =>
        openSeenSchema(
            { connection: connection.id, ...(database !== undefined && { database }) },
            database ?? startDatabase(connection) ?? connection.name,
        ),
});
