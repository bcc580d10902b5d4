import { askCatalog, catalogQuery, type AskRows } from "../catalogQuery.ts";
import type { SchemaObject } from "../metaInfo/schemaModel.ts";
import { hasDatabaseRight } from "../mssqlStateRights.ts";

/** The rights on objects, their columns and types, each as the statement that gives or denies it. */
export const mssqlRightsOnObjects = catalogQuery(
    "schema name statement",
    `SELECT SCHEMA_NAME(o.schema_id), o.name, CASE p.state WHEN 'D' THEN N'DENY ' ELSE N'GRANT ' END + p.permission_name COLLATE DATABASE_DEFAULT
        + CASE p.class WHEN 6 THEN N' ON TYPE::' ELSE N' ON OBJECT::' END + QUOTENAME(SCHEMA_NAME(o.schema_id)) + N'.' + QUOTENAME(o.name)
        + COALESCE(N' (' + QUOTENAME(COL_NAME(p.major_id, NULLIF(p.minor_id, 0))) + N')', N'') + N' TO ' + QUOTENAME(u.name)
        + CASE p.state WHEN 'W' THEN N' WITH GRANT OPTION' ELSE N'' END
    FROM sys.database_permissions AS p JOIN (SELECT 1 AS class, object_id AS id, schema_id, name FROM sys.objects WHERE is_ms_shipped = 0
        UNION ALL SELECT 6, user_type_id, schema_id, name FROM sys.types WHERE is_user_defined = 1) AS o ON o.class = p.class AND o.id = p.major_id
    JOIN sys.database_principals AS u ON u.principal_id = p.grantee_principal_id
    WHERE p.state IN ('D', 'G', 'W') ORDER BY p.class, p.major_id, p.minor_id, u.name, p.type`,
);

/** Whether the login only sees its own rights. */
export async function mssqlHidesRights(ask: AskRows): Promise<boolean> {
    const [[seesAll] = []] = await ask({ text: `SELECT ${hasDatabaseRight("VIEW DEFINITION")}` });
    return seesAll === "0";
}

/** Returns the statements that restore the rights on objects that are dropped and recreated. */
export async function mssqlGrants(ask: AskRows, objects: readonly SchemaObject[]): Promise<string[]> {
    // Such a login may not grant anything either.
    const rights = objects.length === 0 || (await mssqlHidesRights(ask)) ? [] : await askCatalog(ask, mssqlRightsOnObjects);
    return rights
        .filter(({ schema, name }) => objects.some((object) => object.schema === schema && object.name === name))
        .map(({ statement }) => statement);
}
