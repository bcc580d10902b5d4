import type { EngineId } from "../../language/engines.ts";
import { mysqlTableDdl } from "./mysqlTableDdl.ts";
import { pgsqlTableDdl } from "./pgsqlTableDdl.ts";
import { sqliteTableDdl } from "./sqliteTableDdl.ts";
import type { TableDdl } from "./tableDdl.ts";

export const tableDdl = { mysql: mysqlTableDdl, pgsql: pgsqlTableDdl, sqlite: sqliteTableDdl } as Record<EngineId, TableDdl>;
