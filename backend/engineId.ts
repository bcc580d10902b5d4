/**
 * Limits an engine's identifier to one of five database systems.
 */
export type EngineId = "mssql" | "mysql" | "oracle" | "pgsql" | "sqlite";
