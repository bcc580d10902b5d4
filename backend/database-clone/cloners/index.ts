import type { EngineId } from "../../../language/engines.ts";
import type { OpenCloner } from "./cloner.ts";

/** A process only loads the cloner of its own engine. */
export const cloners: Partial<Record<EngineId, () => Promise<OpenCloner>>> = {
    pgsql: async () => (await import("./pgsqlCloner.ts")).openPgsqlCloner,
    mssql: async () => (await import("./mssqlCloner.ts")).openMssqlCloner,
    mysql: async () => (await import("./mysqlCloner.ts")).openMysqlCloner,
    sqlite: async () => (await import("./sqliteCloner.ts")).openSqliteCloner,
};
