import type { EngineId } from "../../language/engines.ts";
import type { AskRows } from "../catalogQuery.ts";
import { readMssqlSchema } from "./mssqlSchemaReader.ts";
import { readMysqlSchema } from "./mysqlSchemaReader.ts";
import { readOracleSchema } from "./oracleSchemaReader.ts";
import { readPgsqlSchema } from "./pgsqlSchemaReader.ts";
import type { DatabaseSchema } from "./schemaModel.ts";
import { readSqliteSchema } from "./sqliteSchemaReader.ts";

/** The functions that read the structure of a session's database. */
export const schemaReaders = {
    mssql: readMssqlSchema,
    mysql: readMysqlSchema,
    oracle: readOracleSchema,
    pgsql: readPgsqlSchema,
    sqlite: readSqliteSchema,
} as const satisfies Record<EngineId, (ask: AskRows) => Promise<DatabaseSchema>>;
