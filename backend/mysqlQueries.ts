// Queries for the structure of the session's database, for MySQL and MariaDB. A login with few permissions gets fewer rows and empty texts,
// but no error. The complete text of views, routines, triggers and events is only available from `SHOW CREATE`.
import { catalogQuery } from "./catalogQuery.ts";

/**
 * By default, MySQL 8 refuses to compare a column with 0000-00-00, and to change a table that has it as a default. Many old tables contain such
 * dates.
 */
export const withZeroDates = "SET SESSION sql_mode = REPLACE(REPLACE(@@sql_mode, 'NO_ZERO_IN_DATE', ''), 'NO_ZERO_DATE', '')";

/** Otherwise, MySQL 8 returns sizes and numbers of rows that may be a day old. Other servers refuse this, but don't need it. */
export const freshStatistics = "set session information_schema_stats_expiry = 0";

/**
 * A name from the catalog that can be in one column with names of other kinds. If MySQL ignores the case of table names, as on Windows, they
 * have a collation of their own, and a UNION would fail.
 */
export const comparable = (column: string): string => `convert(${column} using utf8mb4)`;

/**
 * The checks of the session's database. Servers that don't list them return no rows. MySQL runs the first comment, and MariaDB the others, both
 * only from that version on. The first SELECT names the columns.
 */
const checks = `
    select '' as table_name, '' as constraint_name, '' as check_clause, '' as level from dual where false
    /*!80016 union all select t.table_name, c.constraint_name, c.check_clause, if(t.enforced = 'NO', 'Not enforced', 'Table')
        from information_schema.check_constraints c
        join information_schema.table_constraints t on t.constraint_schema = c.constraint_schema and t.constraint_name = c.constraint_name
        where c.constraint_schema = database() and t.constraint_type = 'CHECK' */
    /*M!100310 union all select table_name, constraint_name, check_clause, if(false */ /*M!100600 or level = 'Column' */ /*M!100310 , 'Column', 'Table')
        from information_schema.check_constraints where constraint_schema = database() */`;

/**
 * Queries for tables, their columns, indexes and constraints; `only` is an additional condition. Servers only run the comments with an
 * exclamation mark from that version on, because older ones don't have these columns.
 */
const tableQueries = (only: string) => {
    return {
        /** MySQL's options don't mention partitions by a key without columns. */
        tables: catalogQuery(
            "name type engine collation options comment",
            `select table_name, table_type, engine, table_collation, concat(create_options, if(false /*!80000 or table_name in
                (select table_name from information_schema.partitions where table_schema = database() and partition_name is not null) */,
                ' partitioned', '')), table_comment
            from information_schema.tables where table_schema = database()${only} order by table_name`,
        ),
        columns: catalogQuery(
            "table name type hasDefault default isNullable extra expression comment collation characterSet plainType srid",
            `select table_name, column_name, column_type, column_default is not null, column_default, is_nullable, extra, generation_expression,
                column_comment, collation_name, character_set_name, data_type, coalesce(null /*!80003 , srs_id */)
            from information_schema.columns where table_schema = database()${only} order by table_name, ordinal_position`,
        ),
        indexes: catalogQuery(
            "table name column isNotUnique order length method comment isIgnored expression",
            `select table_name, index_name, column_name, non_unique, collation, sub_part, index_type, index_comment,
                if(false /*!80000 or is_visible = 'NO' */ /*M!100600 or ignored = 'YES' */, 'YES', 'NO'), coalesce(null /*!80013 , expression */)
            from information_schema.statistics where table_schema = database()${only} order by table_name, index_name, seq_in_index`,
        ),
        foreignKeys: catalogQuery(
            "table name column otherDatabase target targetColumn",
            `select table_name, constraint_name, column_name, nullif(referenced_table_schema, database()), referenced_table_name, referenced_column_name
            from information_schema.key_column_usage where table_schema = database()${only} and referenced_table_name is not null
            order by table_name, constraint_name, ordinal_position`,
        ),
        /** The rules of the foreign keys. A login with few permissions sees the keys without them. */
        references: catalogQuery(
            "table name onDelete onUpdate",
            `select table_name, constraint_name, delete_rule, update_rule
            from information_schema.referential_constraints where constraint_schema = database()${only}`,
        ),
        checks: catalogQuery(
            "table name expression level",
            `select table_name, constraint_name, check_clause, level from (${checks}) c where true${only}`,
        ),
    } as const;
};

/** The queries of `mysqlQueries` for a single table, whose name is the parameter. */
export const mysqlPerTableQuery = tableQueries(" and table_name = ?");

export const mysqlQueries = {
    database: catalogQuery("name version collation", "select database(), version(), @@collation_database"),
    databases: catalogQuery(
        "name mayOpen",
        `select schema_name, 1 from information_schema.schemata
        where schema_name not in ('information_schema', 'performance_schema', 'mysql', 'sys') order by schema_name`,
    ),
    /** Enough to show the tree. */
    names: catalogQuery(
        "kind schema name",
        `select table_type, '', ${comparable("table_name")} from information_schema.tables where table_schema = database()
        union all select routine_type, '', ${comparable("routine_name")} from information_schema.routines where routine_schema = database() order by 3`,
    ),
    ...tableQueries(""),
    routines: catalogQuery(
        "name type comment",
        `select routine_name, routine_type, routine_comment from information_schema.routines
        where routine_schema = database() and routine_type in ('FUNCTION', 'PROCEDURE') order by routine_name`,
    ),
    /** A function's return value has the position 0. */
    parameters: catalogQuery(
        "routine routineType name mode type position",
        `select specific_name, routine_type, parameter_name, parameter_mode, dtd_identifier, ordinal_position
        from information_schema.parameters where specific_schema = database() order by specific_name, ordinal_position`,
    ),
    /**
     * Triggers of the same event fire in this order. With a condition on trigger_schema, MariaDB would open the tables of all databases, and
     * wait for each locked one.
     */
    triggers: catalogQuery(
        "name table",
        `select trigger_name, event_object_table from information_schema.triggers where event_object_schema = database()
        order by event_object_table, event_manipulation, action_timing, action_order`,
    ),
    events: catalogQuery("name", "select event_name from information_schema.events where event_schema = database() order by event_name"),
} as const;

/** The indexes of a table in the session's database, by its name. */
export const mysqlTableIndexesSql = `select index_name, non_unique = 0 as is_unique, index_type,
    group_concat(coalesce(column_name /*!80013 , expression */) order by seq_in_index separator ', ') as columns, max(cardinality) as cardinality
from information_schema.statistics where table_schema = database() and table_name = ? group by index_name, non_unique, index_type order by index_name`;
