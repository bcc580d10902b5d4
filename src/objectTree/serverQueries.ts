import type { EngineId } from "../../language/engines.ts";

/** What a server has besides user-created objects. Each list is only read when its group is opened. */
export type ServerList = "users" | "property graphs" | "system objects";

/** Whether a list belongs to the server, not to each of its databases. */
export const isOfServer = (engine: EngineId, list: ServerList): boolean =>
    engine === "mysql" || engine === "oracle" || (engine === "pgsql" && list === "users");

/**
 * Each query returns kind, schema and name. If there are several, the first one that the server answers is used. A login with few rights
 * gets few rows.
 */
export const serverQueries: Record<ServerList, Partial<Record<EngineId, string | readonly string[]>>> = {
    users: {
        mssql: `SELECT LOWER(REPLACE(type_desc, '_', ' ')), '', name FROM sys.database_principals
            WHERE type IN ('S', 'U', 'G', 'E', 'X', 'C', 'K') ORDER BY name`,
        mysql: [
            // Only MariaDB distinguishes roles from users, and only in this table.
            `select if(is_role = 'Y', 'role', ''), '', if(is_role = 'Y', concat('\\'', user, '\\''), concat('\\'', user, '\\'@\\'', host, '\\''))
            from mysql.user order by user, host`,
            "select distinct '', '', grantee from information_schema.user_privileges order by grantee",
        ],
        oracle: "select '', '', username from all_users where oracle_maintained = 'N' order by username",
        pgsql: `select case when rolcanlogin then 'login' else 'group' end, '', rolname from pg_roles where rolname !~ '^pg_' order by rolname`,
    },
    // Before version 23ai, there are no property graphs and no views that list them.
    "property graphs": {
        oracle: "select 'graph', owner, object_name from all_objects where object_type = 'PROPERTY GRAPH' order by owner, object_name",
    },
    "system objects": {
        mssql: "SELECT 'view', SCHEMA_NAME(schema_id), name FROM sys.all_views WHERE is_ms_shipped = 1 ORDER BY SCHEMA_NAME(schema_id), name",
        mysql: `select if(table_type = 'BASE TABLE', 'table', 'view'), table_schema, table_name from information_schema.tables
            where table_schema in ('information_schema', 'performance_schema', 'mysql', 'sys') order by table_schema, table_name`,
        // These are the public synonyms; the views themselves have other names.
        oracle: "select 'view', '', table_name from dictionary order by table_name",
        // The tables of extensions come first, since users change the rows of some.
        pgsql: `select case c.relkind when 'r' then 'table' else 'view' end, n.nspname, c.relname
            from pg_class c join pg_namespace n on n.oid = c.relnamespace
            left join pg_depend e on e.classid = 'pg_class'::regclass and e.objid = c.oid and e.deptype = 'e'
            where (n.nspname in ('pg_catalog', 'information_schema') or e.objid is not null) and c.relkind in ('r', 'v')
            order by e.objid is null, n.nspname, c.relname`,
        sqlite: String.raw`select 'table', '', name from pragma_table_list where schema = 'main' and name like 'sqlite\_%' escape '\' order by name`,
    },
};
