import type { EngineId } from "../../language/engines.ts";
import type { OpenSession } from "./engineSession.ts";

/** Loads the function that opens a session of each engine. A process loads only the driver of its own engine. */
export const engineSessions = {
    mssql: async () => (await import("../query-engine-adapters/mssqlSession.ts")).openMssqlSession,
    mysql: async () => (await import("../query-engine-adapters/mysqlSession.ts")).openMysqlSession,
    oracle: async () => (await import("../query-engine-adapters/oracleSession.ts")).openOracleSession,
    pgsql: async () => (await import("../query-engine-adapters/pgsqlSession.ts")).openPgsqlSession,
    sqlite: async () => (await import("../query-engine-adapters/sqliteSession.ts")).openSqliteSession,
} as const satisfies Record<EngineId, () => Promise<OpenSession>>;
