/*
 * Renders a button that tells how many tables the assistant sees in a place and opens the page for
 * choosing them.
 */
import type { ReactNode } from "react";
import { counted } from "../pieces/shownTimes.ts";
import { openSeenSchema } from "./openSeenSchema.ts";
import { useSeenCount, type SeenPlace } from "./seenSchemas.ts";
import "./seenSchema.css";

/** Shows a line such as "Sees the schema of 27 tables", which opens the choice. */
export function SeenSchemaLine({ place, name }: { place: SeenPlace; name?: string }): ReactNode {
    // Only undefined reads as "every table". A count of 0 is a number and is shown as one.
    const count = useSeenCount(place);
    return (
        <button
            type="button"
            className="seen-schema-line"
            data-hint="Choose which tables the assistant sees"
            onClick={() => openSeenSchema(place, name)}
        >
            {count === undefined ? "Sees the schema of every table" : `Sees the schema of ${counted(count, "table")}`}
        </button>
    );
}
