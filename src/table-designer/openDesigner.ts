import type { ObjectName } from "../../backend/metaInfo/schemaModel.ts";
import { usualSchema, type DatabasePlace } from "../connections/databasePlace.ts";
import { databaseOf } from "../metaInfo/metaInfoStore.ts";
import { activateTab, openTab, setTabSubject, useWorkspaceStore } from "../stores/workspaceStore.ts";
import type { DesignerState } from "./designerState.ts";

function open({ connection, database }: DatabasePlace, schema: string, name: string): void {
    const state: DesignerState = {
        connection: connection.id,
        ...(database !== undefined && { database }),
        schema,
        name,
        section: "columns",
    };
    setTabSubject(openTab("design", "Table", state), name || "New table");
}

/** Opens the design of a table, or shows the tab that already has it. */
export function openDesigner(place: DatabasePlace, { schema, name }: Pick<ObjectName, "schema" | "name">): void {
    const known = useWorkspaceStore.getState().tabs.find(({ kind, state }) => {
        const other = (state ?? {}) as Partial<DesignerState>;
        const isThere = other.connection === place.connection.id && other.database === place.database;
        return kind === "design" && isThere && other.schema === schema && other.name === name;
    });
    if (known) {
        activateTab(known.id);
    } else {
        open(place, schema, name);
    }
}

/** Opens the design of a new table, in the default schema or, if that has no tables yet, in the one with the most. */
export function openNewTable(place: DatabasePlace): void {
    const { names } = databaseOf(place.connection.id, place.database);
    const counts = new Map<string, number>();
    names.filter(({ kind }) => kind === "table").forEach(({ schema }) => counts.set(schema, (counts.get(schema) ?? 0) + 1));
    const usual = usualSchema(place) ?? "";
    const [[most] = [usual]] = [...counts].toSorted(([, one], [, other]) => other - one);
    open(place, counts.size === 0 || counts.has(usual) ? usual : most, "");
}
