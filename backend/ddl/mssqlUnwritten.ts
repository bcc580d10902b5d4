import { mssqlColumnsView } from "../mssqlQueries.ts";
import { hasDatabaseRight } from "../mssqlStateRights.ts";

/** Asks for the kinds of objects that a database can contain but the schema model can't: the kind, their number, and the first names. */
export const mssqlUnwritten = `
    SELECT what, COUNT(*), MAX(CASE place WHEN 1 THEN name END)
        + COALESCE(N', ' + MAX(CASE place WHEN 2 THEN name END), N'') + COALESCE(N', ' + MAX(CASE place WHEN 3 THEN name END), N'')
    FROM (SELECT what, name, ROW_NUMBER() OVER (PARTITION BY what ORDER BY name) AS place FROM (
        SELECT CASE type WHEN 'R' THEN N'Rules' WHEN 'SP' THEN N'Security policies, and the rows that they hide from your login,'
                ELSE N'Defaults created with CREATE DEFAULT' END AS what, name FROM sys.objects
            WHERE is_ms_shipped = 0 AND (type IN ('R', 'SP') OR (type = 'D' AND parent_object_id = 0))
        UNION ALL SELECT N'Triggers of the database itself', name FROM sys.triggers WHERE parent_class = 0
        UNION ALL SELECT N'Full-text indexes', t.name FROM sys.fulltext_indexes AS f JOIN sys.objects AS t ON t.object_id = f.object_id
        UNION ALL SELECT N'XML schema collections', name FROM sys.xml_schema_collections WHERE xml_collection_id > 1
        UNION ALL SELECT N'The real values of masked or encrypted columns', OBJECT_NAME(c.object_id) + N'.' + c.name FROM ${mssqlColumnsView} AS c
            WHERE c.newer_encryption_type > 0 OR (c.newer_is_masked = 1 AND ${hasDatabaseRight("UNMASK")} = 0)
        UNION ALL SELECT N'Assemblies', name FROM sys.assemblies WHERE is_user_defined = 1
    ) AS found) AS numbered GROUP BY what ORDER BY what`;
