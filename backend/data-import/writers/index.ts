import type { EngineId } from "../../../language/engines.ts";
import type { OpenRowWriter } from "./rowWriter.ts";

/** The writer for each engine. A process loads only the driver of its own engine. */
export const rowWriters = {
    mssql: async () => (await import("./mssqlWriter.ts")).openMssqlWriter,
    oracle: async () => (await import("./oracleWriter.ts")).openOracleWriter,
    mysql: async () => (await import("./mysqlWriter.ts")).openMysqlWriter,
    sqlite: async () => (await import("./sqliteWriter.ts")).openSqliteWriter,
    pgsql: async () => (await import("./pgsqlWriter.ts")).openPgsqlWriter,
} as const satisfies Record<EngineId, () => Promise<OpenRowWriter>>;
