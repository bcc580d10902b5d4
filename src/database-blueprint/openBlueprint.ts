/*
 * Opens the tabs for writing a blueprint and for creating a database from one, and supplies the
 * menu entries that lead there. Both ways build the initial state first, then open a tab with it
 * and give the tab a subject. Only creating asks for a file beforehand, so a cancelled dialog
 * opens no tab.
 */
import { startDatabase, type SavedConnection } from "../../backend/connections/savedConnection.ts";
import type { DatabasePlace } from "../connections/databasePlace.ts";
import { chooseFile } from "../files/chooseFile.ts";
import type { MenuItem } from "../pieces/menus.tsx";
import { openTab, setTabSubject } from "../stores/workspaceStore.ts";
import { blueprintName, type BlueprintState, type BuildState } from "./blueprintState.ts";

/** Opens a tab for writing a database as a blueprint. */
export function newBlueprint(place: DatabasePlace | undefined): void {
    // Without a place both values are undefined, and the tab opens with no source.
    const { connection, database } = place ?? {};
    const state: BlueprintState = {
        ...(connection && { source: { connection: connection.id, ...(database !== undefined && { database }) } }),
        withRows: [],
    };
    const tab = openTab("blueprint", "Blueprint", state);
    // The most specific name known becomes the subject: the given database, then the one the
    // connection starts with, then the connection's own name.
    if (connection) {
        setTabSubject(tab, database ?? startDatabase(connection) ?? connection.name);
    }
}

/** Asks for a blueprint, and opens a tab for creating a database from it. */
export async function buildFromBlueprint(server?: SavedConnection): Promise<void> {
    const chosen = await chooseFile({ title: "Choose a blueprint: its blueprint.json, or its archive", verb: "Open" });
    if (chosen) {
        // The server is only a first suggestion, which the page drops if it is read-only or of
        // another engine than the blueprint.
        const state: BuildState = { path: chosen.path, ...(server && { server: server.id }) };
        setTabSubject(openTab("build", "Blueprint", state), blueprintName(chosen.path));
    }
}

export const blueprintEntry = (connection: SavedConnection, database: string | undefined): MenuItem => ({
    label: "Write a blueprint",
    icon: "blueprint",
    run: () => newBlueprint({ connection, database }),
});

/**
 * On a read-only connection the entry carries a reason, because a new database can't be created
 * there.
 */
export const buildEntry = (connection: SavedConnection): MenuItem => ({
    label: "Create a database from a blueprint…",
    icon: "blueprint",
    ...(connection.readOnly && { why: "read only" }),
    run: () => void buildFromBlueprint(connection),
});
