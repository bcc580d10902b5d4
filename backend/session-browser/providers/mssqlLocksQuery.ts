import { quotedName } from "../../../language/sqlNames.ts";
import { textInSql } from "../../../language/sqlTexts.ts";
import { catalogQuery, type CatalogQuery } from "../../catalogQuery.ts";

type Column = "session" | "kind" | "mode" | "isWaiting" | "schema" | "object" | "count";

/**
 * The locks within a database by object: either those of one session, or all on objects that someone is waiting for. Locks on rows and
 * pages only name a part of a table's storage, and only the database itself can tell which table that belongs to. Temporary tables have negative
 * ids, which may arrive as unsigned numbers, so only their bytes count.
 */
export function buildLocksQuery(database: string, of: { session: number } | "waiting"): CatalogQuery<Column> {
    const condition = of === "waiting" ? "l.request_status NOT LIKE N'GRANT%'" : `l.request_session_id = ${of.session}`;
    const id = `DB_ID(${textInSql("mssql", database)})`;
    return catalogQuery(
        "session kind mode isWaiting schema object count",
        `SELECT x.session_id, x.kind, x.mode, x.is_waiting, OBJECT_SCHEMA_NAME(x.object_id, ${id}), OBJECT_NAME(x.object_id, ${id}), COUNT(*)
        FROM (SELECT l.request_session_id AS session_id, l.resource_type AS kind, l.request_mode AS mode,
                CASE WHEN l.request_status LIKE N'GRANT%' THEN 0 ELSE 1 END AS is_waiting,
                COALESCE(CONVERT(int, CONVERT(binary(4), CASE WHEN l.resource_type = N'OBJECT' THEN l.resource_associated_entity_id END)), p.object_id) AS object_id
            FROM sys.dm_tran_locks AS l LEFT JOIN ${quotedName("mssql", database)}.sys.partitions AS p
                ON p.hobt_id = l.resource_associated_entity_id AND l.resource_type IN (N'KEY', N'PAGE', N'RID', N'HOBT')
            WHERE l.resource_database_id = ${id} AND l.resource_type <> N'DATABASE' AND ${condition}) AS x
        GROUP BY x.session_id, x.kind, x.mode, x.is_waiting, x.object_id ORDER BY x.session_id, x.kind, x.mode`,
    );
}
