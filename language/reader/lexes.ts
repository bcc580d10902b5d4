/*
 * Tells the functions that skip strings and comments how each engine writes them; a flag left out
 * counts as false.
 */
import type { EngineId } from "../engines.ts";
import type { Lexis } from "./quietStretches.ts";

export const lexisOf: Record<EngineId, Lexis> = {
    mssql: { quotes: "'\"[", nestedComments: true },
    oracle: { quotes: "'\"", qQuotes: true },
    pgsql: { quotes: "'\"", isPostgres: true, nestedComments: true },
    mysql: { quotes: "'\"`", escapes: "'\"", isMySql: true },
    sqlite: { quotes: "'\"`[" },
};
