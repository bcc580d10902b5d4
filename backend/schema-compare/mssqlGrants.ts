import { askCatalog, catalogQuery, type AskRows } from "../catalogQuery.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";

/** The rights on objects and their columns, each as the statement that gives or denies it. */
export const mssqlRightsOnObjects = catalogQuery(
    "schema name statement",
    `SELECT SCHEMA_NAME(o.schema_id), o.name, CASE p.state WHEN 'D' THEN N'DENY ' ELSE N'GRANT ' END + p.permission_name COLLATE DATABASE_DEFAULT
        + N' ON OBJECT::' + QUOTENAME(SCHEMA_NAME(o.schema_id)) + N'.' + QUOTENAME(o.name)
        + COALESCE(N' (' + QUOTENAME(COL_NAME(p.major_id, NULLIF(p.minor_id, 0))) + N')', N'') + N' TO ' + QUOTENAME(u.name)
        + CASE p.state WHEN 'W' THEN N' WITH GRANT OPTION' ELSE N'' END
    FROM sys.database_permissions AS p JOIN sys.objects AS o ON o.object_id = p.major_id
    JOIN sys.database_principals AS u ON u.principal_id = p.grantee_principal_id
    WHERE p.class = 1 AND p.state IN ('D', 'G', 'W') AND o.is_ms_shipped = 0 ORDER BY p.major_id, p.minor_id, u.name, p.type`,
);

/** Returns the statements that restore the rights on objects that are dropped and recreated. */
export async function mssqlGrants(ask: AskRows, objects: readonly SchemaObject[]): Promise<string[]> {
    const rights = objects.length === 0 ? [] : await askCatalog(ask, mssqlRightsOnObjects);
    return rights
        .filter(({ schema, name }) => objects.some((object) => object.schema === schema && object.name === name))
        .map(({ statement }) => statement);
}
