import type { EngineId } from "../../language/engines.ts";
import { pathInSql, quotedName } from "../../language/sqlNames.ts";
import type { Statement } from "../sessions/engineSession.ts";
import type { TablePlace } from "./requests.ts";

/** Queries for the columns that the login may read, for tables that it may not read as a whole. In Oracle, there are no such rights. */
export const readableColumns: Partial<Record<EngineId, (table: Pick<TablePlace, "schema" | "name">) => Statement>> = {
    pgsql: ({ schema, name }) => ({
        text: `select attname from pg_attribute where attrelid = $1::regclass and attnum > 0 and not attisdropped
            and has_column_privilege(attrelid, attnum, 'select') order by attnum`,
        parameters: [pathInSql("pgsql", schema, name)],
    }),
    mysql: ({ name }) => ({
        text: `select column_name from information_schema.columns where table_schema = database() and table_name = ?
            and find_in_set('select', privileges) > 0 order by ordinal_position`,
        parameters: [name],
    }),
    mssql: ({ schema, name }) => ({
        text: `SELECT c.name FROM sys.columns AS c
            WHERE c.object_id = OBJECT_ID(@p1) AND HAS_PERMS_BY_NAME(@p1, 'OBJECT', 'SELECT', c.name, 'COLUMN') = 1 ORDER BY c.column_id`,
        parameters: [`${quotedName("mssql", schema)}.${quotedName("mssql", name)}`],
    }),
};
