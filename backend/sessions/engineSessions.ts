import type { EngineId } from "../../language/engines.ts";
import type { OpenSession } from "./engineSession.ts";

/** What opens a session of each engine. A process loads the driver of its own engine only. */
export const engineSessions = {
    pgsql: async () => (await import("./pgsqlSession.ts")).openPgsqlSession,
    sqlite: async () => (await import("./sqliteSession.ts")).openSqliteSession,
} as const satisfies Partial<Record<EngineId, () => Promise<OpenSession>>>;
