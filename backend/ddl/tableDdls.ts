import type { EngineId } from "../../language/engines.ts";
import { pgsqlTableDdl } from "./pgsqlTableDdl.ts";
import type { TableDdl } from "./tableDdl.ts";

export const tableDdl = { pgsql: pgsqlTableDdl } as Record<EngineId, TableDdl>;
