import type { EngineId } from "../../../language/engines.ts";
import type { OpenRowWriter } from "./rowWriter.ts";

const missing = (name: string) => async (): Promise<OpenRowWriter> => {
    throw new Error(`Rows can't be written into ${name} yet.`);
};

/** What writes into each engine's tables. A process loads the driver of its own engine only. */
export const rowWriters = {
    mssql: missing("SQL Server"),
    oracle: missing("Oracle"),
    mysql: async () => (await import("./mysqlWriter.ts")).openMysqlWriter,
    sqlite: async () => (await import("./sqliteWriter.ts")).openSqliteWriter,
    pgsql: async () => (await import("./pgsqlWriter.ts")).openPgsqlWriter,
} as const satisfies Record<EngineId, () => Promise<OpenRowWriter>>;
