import type { EngineId } from "../../language/engines.ts";
import type { Cell } from "../sessions/engineSession.ts";

/**
 * Returns how many rows the statement itself has changed. The server's own count may include rows changed by triggers, or triggers may have
 * turned counting off.
 */
export const ownCounts: Partial<Record<EngineId, { asked: string; count: (rows: Cell[][]) => number }>> = {
    mssql: { asked: "; SELECT @@ROWCOUNT", count: (rows) => Number(rows[0]?.[0]) },
    sqlite: { asked: " RETURNING 1", count: (rows) => rows.length },
};
