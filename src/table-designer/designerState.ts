import type { TablePlace } from "../../backend/table-explorer/requests.ts";
import type { SectionId } from "./sections.ts";

/** The state of a designer tab: its table and the visible section. A new table has no name here until it is saved. */
export interface DesignerState extends TablePlace {
    section: SectionId;
}

const sectionIds: readonly unknown[] = ["columns", "keys", "indexes", "checks"] satisfies SectionId[];

export function restoreDesignerState(stored: unknown): DesignerState {
    const { connection, database, schema, name, section } = (stored ?? {}) as Partial<Record<keyof DesignerState, unknown>>;
    if (typeof connection !== "string" || typeof schema !== "string" || typeof name !== "string") {
        throw new Error("it doesn't say which table it designs.");
    }
    return {
        connection,
        ...(typeof database === "string" && { database }),
        schema,
        name,
        section: sectionIds.includes(section) ? (section as SectionId) : "columns",
    };
}

export const placeOf = ({ connection, database, schema, name }: DesignerState): TablePlace => ({
    connection,
    ...(database !== undefined && { database }),
    schema,
    name,
});
