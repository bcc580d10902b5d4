/*
 * Maps each engine id to the judge that finds reasons to ask before a query runs.
 */
import type { EngineId } from "../../../language/engines.ts";
import type { Judge } from "./judge.ts";
import { judgeMssql, judgeOracle } from "./loginJudge.ts";
import { judgeMysql } from "./mysqlJudge.ts";
import { judgePgsql } from "./pgsqlJudge.ts";
import { judgeSqlite } from "./sqliteJudge.ts";

/**
 * An engine id without a judge fails type checking.
 */
export const judges: Record<EngineId, Judge> = {
    pgsql: judgePgsql,
    mysql: judgeMysql,
    sqlite: judgeSqlite,
    mssql: judgeMssql,
    oracle: judgeOracle,
};
