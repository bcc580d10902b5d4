/*
 * Gives a database's menu two commands. One opens a structure comparison tab with that database as
 * the side to change and the source still to be chosen, the other starts saving its structure as a
 * snapshot.
 */
import { normalizeCompareOptions } from "../../backend/schema-compare/compareOptions.ts";
import type { DatabasePlace } from "../connections/databasePlace.ts";
import type { MenuEntries } from "../pieces/menus.tsx";
import { openTab } from "../stores/workspaceStore.ts";
import { saveStructure } from "./snapshotStore.ts";
import type { StructureState } from "./structureState.ts";

/** Asks what to compare the database's structure with. */
export function compareStructureOf(place: DatabasePlace | undefined): void {
    // Absent values are left out instead of being set to undefined. Without a place there is no
    // `target` key at all, and without a database the target holds the connection alone.
    const state: StructureState = {
        ...(place && { target: { connection: place.connection.id, ...(place.database !== undefined && { database: place.database }) } }),
        options: normalizeCompareOptions(),
    };
    openTab("schemaCompare", "Structure", state);
}

/** The commands in a database's menu. */
export const structureEntries = (place: DatabasePlace): MenuEntries => [
    { label: "Compare its structure", icon: "structures", run: () => compareStructureOf(place) },
    { label: "Save its structure", icon: "save", run: () => void saveStructure(place.connection, place.database) },
];
