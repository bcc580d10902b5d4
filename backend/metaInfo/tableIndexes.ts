import type { EngineId } from "../../language/engines.ts";
import { quotedName } from "../../language/sqlNames.ts";
import { perTableQuery } from "../mssqlQueries.ts";
import { mysqlTableIndexesSql } from "../mysqlQueries.ts";
import { oracleTableIndexesSql } from "../oracleQueries.ts";
import { pgsqlTableIndexesSql } from "../pgsqlQueries.ts";
import type { Statement } from "../sessions/engineSession.ts";
import type { ObjectName } from "./schemaModel.ts";

/** Asks for a table's indexes as they are just now, with what each engine tells of their use and size. */
export const tableIndexesQuestions = {
    mssql: ({ schema, name }) => ({
        text: perTableQuery.indexes.text,
        parameters: [`${quotedName("mssql", schema)}.${quotedName("mssql", name)}`],
    }),
    mysql: ({ name }) => ({ text: mysqlTableIndexesSql, parameters: [name] }),
    oracle: ({ name }) => ({ text: oracleTableIndexesSql, parameters: [name] }),
    pgsql: ({ schema, name }) => ({ text: pgsqlTableIndexesSql, parameters: [schema, name] }),
    sqlite: ({ name }) => ({ text: 'select name, "unique", origin, partial from pragma_index_list(?)', parameters: [name] }),
} as const satisfies Record<EngineId, (table: ObjectName) => Statement>;
