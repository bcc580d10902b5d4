import type { EngineId } from "../../language/engines.ts";
import type { Cell } from "../sessions/engineSession.ts";

export interface Named {
    schema: string;
    name: string;
}

/** Engines that may store the same table's name in different letter case. */
const foldsNames: ReadonlySet<EngineId> = new Set(["mysql", "sqlite"]);

/**
 * Finds the rows of a catalog query that are about a table, and returns their other columns. The first two columns are the table's schema, or
 * NULL if only one schema is queried, and its name.
 */
export function aboutTable(engine: EngineId, found: readonly Cell[][], { schema, name }: Named): Cell[][] {
    const written = (text: string): string => (foldsNames.has(engine) ? text.toLowerCase() : text);
    return found
        .filter(([ofSchema, ofName]) => (ofSchema === null || ofSchema === schema) && written(String(ofName)) === written(name))
        .map(([, , ...others]) => others);
}
